/** How a file gets onto a pane's composer. What was slow to arrive is added only to the chat that it was meant for. */
import type { Attachment } from "../../../../../common/contract/records/chat-message.ts";
import { pathBase } from "../../../../../common/rules/projects/folder-path.ts";
import { answerOf } from "../../../../shared/main-answers.ts";
import { typingAhead } from "../../model/actions/typing-ahead.ts";
import { editDraft } from "../../model/chats/draft-edits.ts";
import { draftIdOf, draftOf, messageBox, readComposer, setDraft } from "../../model/chats/message-box.ts";
import { answerWithin } from "../../model/late-answers.ts";
import { flashNote } from "../../model/notes.ts";
import { ownState } from "../../model/own-state.ts";
import type { Pane } from "../../model/panes.ts";

/** A model writes a path out again in its tool calls, and gets letters other than these wrong. */
const SURVIVES_RETYPING = /^[\x20-\x7e]+$/;
const LONGEST_WAIT_MS = 15_000;

/** The draft that something is meant for. */
interface Target {
  draftId: string;
  /** For a chat that is still being made. When this resolves, `draftId` has become that chat's. */
  made?: Promise<void> | undefined;
}

const saves = ownState(() => ({
  /** The files being saved. */
  arriving: new Map<Promise<boolean>, Target>(),
  /** The drafts on which Enter was pressed meanwhile. */
  awaited: new Set<string>(),
}));

function targetIn(pane: Pane): Target {
  const target: Target = { draftId: draftIdOf(pane) };
  if (pane.isFocused && !typingAhead.isElsewhere())
    target.made = typingAhead.chat?.then((chat) => {
      if (chat) target.draftId = chat.id;
    });
  return target;
}

/** Notes which chat the pane shows, made or not. The returned function tells whether it still does. */
export function sameChatIn(pane: Pane, target = targetIn(pane)): () => boolean {
  return () => draftIdOf(pane) === target.draftId && !pane.closed.aborted;
}

export function addAttachments(pane: Pane, files: Attachment[]): void {
  const { attachments } = readComposer(pane);
  const added = new Map(files.map((file) => [file.path, file]));
  for (const { path } of attachments) added.delete(path);
  if (added.size === 0) return;
  editDraft(pane, { attachments: [...attachments, ...added.values()] });
  if (pane.isFocused) messageBox(pane).focus();
}

export async function attachFile(pane: Pane): Promise<void> {
  const isSameChat = sameChatIn(pane);
  const asked = { title: "Attach files", properties: ["openFile", "multiSelections"] };
  const picked = await answerOf(window.zpAgent.pickFile(asked));
  if (!picked.ok) return flashNote(picked.error ?? "", "error");
  const files = await Promise.all(picked.paths.map(attachmentAt));
  if (isSameChat()) addAttachments(pane, files);
  else flashNote("The chat changed while you were choosing, so nothing was added.");
}

/** Resolves to whether any of the files had a path or got one. */
export function acceptFiles(pane: Pane, files: File[], how: "paste" | "drop"): Promise<boolean> {
  const target = targetIn(pane);
  const accepted = addWhenSaved(pane, target, files, how).finally(() => saves.arriving.delete(accepted));
  saves.arriving.set(accepted, target);
  return accepted;
}

/** Whether a picture or a file that was pasted or dropped is still being saved. */
export function filesAreDue(chatId: string): boolean {
  return [...saves.arriving.values()].some(({ draftId }) => draftId === chatId);
}

/**
 * A message that is sent right after a picture or a long text was pasted waits for that, or would go without it, or not
 * at all. Resolves to false if the text could not be saved: then it is back in the box, and the user has been told.
 */
export async function filesArrived(draftId: string): Promise<boolean> {
  const files = [...saves.arriving]
    .filter(([, target]) => target.draftId === draftId)
    .map(([accepted]) => accepted);
  const pastes = draftOf(draftId).pastes.filter(({ saving }) => saving);
  const due = [...files, ...pastes.map(({ saving }) => saving)];
  saves.awaited.add(draftId);
  if (due.length > 0) await answerWithin(LONGEST_WAIT_MS, Promise.allSettled(due));
  saves.awaited.delete(draftId);
  return pastes.every(({ path }) => path);
}

async function addWhenSaved(
  pane: Pane,
  target: Target,
  files: File[],
  how: "paste" | "drop",
): Promise<boolean> {
  const isSameChat = sameChatIn(pane, target);
  const { chat: askedBefore } = typingAhead;
  const attached: Attachment[] = [];
  for (const file of files) {
    const path = window.zpAgent.filePath(file) || (await savedPath(file));
    if (path) attached.push(await attachmentAt(path));
  }
  if (attached.length === 0) return false;

  // A new chat comes on screen before it counts as made. Its files stand in the old box only as long as the user waits.
  const isAhead = typingAhead.chat === askedBefore && !typingAhead.isElsewhere();
  if (!isSameChat() || !isAhead) await target.made;
  const { draftId } = target;
  if (typingAhead.chat !== askedBefore) typingAhead.keepFiles(attached);
  if (isSameChat()) {
    addAttachments(pane, attached);
    // A note of success would take the place of the one that says what was left out.
    const count = attached.length;
    if (count === files.length)
      flashNote(count === 1 ? "Added to the prompt." : `Added ${count} files to the prompt.`);
  } else if (saves.awaited.has(draftId)) {
    // The message goes though the user has left its chat, and needs them.
    const draft = draftOf(draftId);
    setDraft(draftId, { ...draft, attachments: [...draft.attachments, ...attached] });
  } else flashNote(`The chat changed before the ${how} finished, so nothing was added.`);
  return true;
}

/**
 * An attachment has the file's own path, so that the user sees, opens and edits the file itself. If a model
 * might get that wrong, `plainPath` leads to the file too.
 */
export async function attachmentAt(path: string): Promise<Attachment> {
  const file = { path, name: pathBase(path) || path };
  if (SURVIVES_RETYPING.test(path)) return file;
  const staged = await answerOf(window.zpAgent.stageDroppedPath({ path }));
  return staged.ok ? { ...file, plainPath: staged.path } : file;
}

/** Empty when it could not be saved, which the user is told. */
async function savedPath(file: File): Promise<string> {
  try {
    const bytes = new Uint8Array(await file.arrayBuffer());
    const saved = await window.zpAgent.saveDroppedFile({ name: file.name, bytes });
    if (saved.ok) return saved.path;
    flashNote(saved.error, "error");
  } catch (error) {
    flashNote(`Could not read that file: ${(error as Error).message}`, "error");
  }
  return "";
}
