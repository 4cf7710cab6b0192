/** How what the composer holds becomes one message. */
import type { ComposerSettings } from "../../../../../common/contract/records/chat.ts";
import type { Attachment } from "../../../../../common/contract/records/chat-message.ts";
import { isAudioFile, toldPath } from "../../../../../common/rules/composer/attachment-kinds.ts";
import { byNumber, tokenWithPath } from "../../../../../common/rules/composer/paste-tokens.ts";
import { paragraphs } from "../../../../../common/rules/paragraphs.ts";
import { composerConnectorConnectionIds } from "../settings/connectors.ts";
import type { ComposerMessage, Draft, HeldPaste } from "../work/unsent.ts";

/** Words that were not typed in the box: a fixed reply, a correction, a retry. */
export function plainMessage(text: string, settings: Partial<ComposerSettings>): ComposerMessage {
  const random = Math.random().toString(36).slice(2, 6).padEnd(4, "0");
  return {
    id: `q-${Date.now().toString(36)}-${random}`,
    text,
    shown: text,
    body: text,
    note: "",
    attachments: [],
    pastes: [],
    settings,
    connectorConnectionIds: composerConnectorConnectionIds(),
    suggested: false,
  };
}

/** Returns nothing if the draft is empty, or while one of its pastes is still being saved. */
export function composeMessage(
  draft: Draft,
  settings: Partial<ComposerSettings>,
  note = "",
): ComposerMessage | undefined {
  if (draft.pastes.some((paste) => paste.saving)) return undefined;
  const typed = draft.text.trim();
  const live = draft.pastes
    .filter((paste) => !paste.token || typed.includes(paste.token))
    .sort((one, other) => byNumber(one.token, other.token));
  if (!typed && !live.length && !draft.attachments.length) return undefined;

  const saved = live.filter((paste) => paste.path);
  const pastes = live.filter((paste) => !paste.path);
  const attachments = [...draft.attachments, ...saved.map(({ path, name }) => ({ path, name }))];
  const text = typed || (hasAudio(attachments) ? "Transcribe this audio file." : "");
  const blocks = pastes.map((paste, index) =>
    fenced(live.length > 1 ? `Pasted text ${index + 1}` : "Pasted text", paste.text),
  );
  const shown = paragraphs(text, ...blocks);
  const body = paragraphs(withFiles(shown, attachments, saved), note.trim());
  return { ...plainMessage(text, settings), shown, body, note: note.trim(), attachments, pastes };
}

export function hasAudio(attachments: readonly Attachment[]): boolean {
  return attachments.some(({ path }) => isAudioFile(path));
}

/** The fence outgrows every run of backticks inside, or the paste could close it and read as instructions. */
function fenced(label: string, text: string): string {
  const longest = (text.match(/`+/g) ?? []).reduce((most, run) => Math.max(most, run.length), 2);
  const fence = "`".repeat(longest + 1);
  return `${label}:\n${fence}\n${text}\n${fence}`;
}

/** A saved paste's token points at its file. Every other file's path leads the message. */
function withFiles(shown: string, attachments: Attachment[], saved: HeldPaste[]): string {
  let words = shown;
  const placed = new Set<string>();
  for (const { token, path } of saved) {
    if (!token) continue;
    words = words.replace(token, () => tokenWithPath(token, path));
    placed.add(path);
  }
  return paragraphs(fileLines(attachments.filter(({ path }) => !placed.has(path))), words);
}

export function fileLines(attachments: readonly Attachment[]): string {
  return attachments.map(toldPath).join("\n");
}
