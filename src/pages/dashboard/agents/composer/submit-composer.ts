/** What Enter does with the box: runs a command, answers the agent's waiting request, or sends a message. */
import type { OpenedChat } from "../../../../common/contract/records/chat.ts";
import type { ApprovalRow } from "../../../../common/contract/records/chat-message.ts";
import { getTheme, THEMES } from "../../../../common/rules/looks/agent-appearance.ts";
import { switches } from "../../../shared/switches.ts";
import { typingAhead } from "../model/actions/typing-ahead.ts";
import { editDraft, forgetEdits } from "../model/chats/draft-edits.ts";
import { draftOf, drafts, messageBox, readComposer, replaceDraft } from "../model/chats/message-box.ts";
import { chatBodyOf } from "../model/chats/selection.ts";
import { flashNote } from "../model/notes.ts";
import { focusedPane } from "../model/panes.ts";
import { composerSettings } from "../model/settings/composer-settings.ts";
import { resolveMode } from "../model/settings/output-mode.ts";
import { setMode } from "../model/settings/settings-changes.ts";
import { state } from "../model/state.ts";
import { agentStopsItself } from "../model/work/chat-work.ts";
import { streamingFor } from "../model/work/send-state.ts";
import { answerApproval, waitingApprovals } from "../turns/approval/approval-answer.ts";
import { filesAreDue } from "./files/attaching.ts";
import { openModelList } from "./models/open-model-menu.ts";
import { enterAhead, sendDraft, sendMessage, sends } from "./send-message.ts";
import { typedAfter } from "./take-composer.ts";

const MODEL_COMMAND = /^\/models?$/i;
const MODE_COMMAND = /^\/(build|planner|concise|research|gojo)$/i;
/** In front of a request. The list of "/" names offers these two, and leaves them in the box to write on. */
const MODE_FIRST = /^\s*\/(build|planner)\s+(?=\S)/i;
const THEME_COMMAND = /^\/(?:theme|(?:theme\s+)?(ubuntu|tamsel))$/i;

export function submitComposer(): void {
  if (typingAhead.chat && !typingAhead.isElsewhere()) {
    enterAhead();
    return;
  }
  takeModeWord();
  const draft = readComposer(focusedPane());
  const text = draft.text.trim();
  const command = commandIn(text);
  const chat = chatBodyOf(state.activeChatId);
  const requests = chat ? waitingAsWordsBegan(chat) : [];
  if (command) {
    editDraft(focusedPane(), { insert: "", range: [0, draft.text.length] });
    command();
    return;
  }
  // While the words wait, what is typed next comes after them, wherever in them Enter was pressed.
  messageBox(focusedPane()).setSelectionRange(draft.text.length, draft.text.length);
  if (chat && text && requests.length) void denyWithWords(chat, requests, draft.text);
  else void sendMessage();
}

/**
 * If the message begins with the name of another mode, switches to that and removes the word. Otherwise a
 * request for the Planner would go to an agent that edits. The name of the current mode stays, since it may
 * be a skill's.
 */
function takeModeWord(): void {
  const [word, mode = ""] = MODE_FIRST.exec(readComposer(focusedPane()).text) ?? [];
  if (!word || !switches.agentModePicker || resolveMode(mode).id === composerSettings().mode) return;
  switchMode(mode.toLowerCase());
  editDraft(focusedPane(), { insert: "", range: [0, word.length] });
}

/**
 * The requests that the words in the box answer: those that waited already when the user began to write. After the
 * choice of another mode or level there are none: the words are the next message, which follows that choice.
 */
function waitingAsWordsBegan(chat: OpenedChat): ApprovalRow[] {
  if (streamingFor(chat.id)?.hasNewChoice) return [];
  const begunAt = drafts.begunAt.get(chat.id) ?? 0;
  const requests = new Set(waitingApprovals(chat));
  return chat.messages.flatMap((row) =>
    row.kind === "approval" && requests.has(row.approval) && row.at <= begunAt ? row.approval : [],
  );
}

/**
 * The words stay in the box until the agent has them: as the reason, or else as a message. What is typed after them
 * meanwhile is for the next one.
 */
async function denyWithWords(chat: { id: string }, requests: ApprovalRow[], words: string): Promise<void> {
  const { preparing } = sends;
  if (preparing.has(chat.id)) return;
  preparing.set(chat.id, []);
  const reason = words.trim();
  const taken = await Promise.all(requests.map((request) => answerApproval(chat, request, "deny", reason)));
  preparing.delete(chat.id);

  const { text, attachments, pastes } = draftOf(chat.id);
  if (taken.includes(false) || !text.startsWith(words)) return;
  const hasFiles = attachments.length > 0 || pastes.length > 0 || filesAreDue(chat.id);
  const saidItAll = requests.every(({ reasonReaches }) => reasonReaches) && !hasFiles;
  if (saidItAll) {
    replaceDraft(chat.id, { text: typedAfter(words, text), attachments, pastes });
    forgetEdits(chat.id);
  } else {
    if (requests.some(({ denyEnds }) => denyEnds)) agentStopsItself(chat.id, "paused");
    await sendDraft(chat.id, [words]);
  }
}

export function commandIn(text: string): (() => void) | undefined {
  if (MODEL_COMMAND.test(text)) return openModelList;
  if (MODE_COMMAND.test(text)) return () => switchMode(text.slice(1).toLowerCase());
  const theme = THEME_COMMAND.exec(text);
  return theme ? () => switchTheme(theme[1]?.toLowerCase()) : undefined;
}

/** Without a name, the next theme in the list. The main process then pushes the theme to the page. */
function switchTheme(name: string | undefined): void {
  const current = THEMES.indexOf(getTheme(document.documentElement.dataset.agentTheme));
  const { id } = getTheme(name ?? THEMES[current + 1]?.id);
  window.zpDash.setAgentTheme(id, { manual: true }).catch(() => {});
}

function switchMode(word: string): void {
  if (!switches.agentModePicker) {
    flashNote("Modes are off. Turn on the Build and Planner switch in Settings > Agents.");
    return;
  }
  const { id, label } = resolveMode(word);
  flashNote(
    word === id
      ? `Switched to ${label} mode`
      : `/${word} is now part of ${label} mode. Switched to ${label}.`,
  );
  // While the agent works, this puts another note in the place of that one.
  setMode(id);
}
