/** What Wren does to chats, each as the matching click does it. */
import type { Answer } from "../../../../common/contract/answers.ts";
import type { Attachment } from "../../../../common/contract/records/chat-message.ts";
import { shownName } from "../../../../common/rules/chats/agent-chat-name.ts";
import { copyText } from "../../../shared/clipboard.ts";
import { copyWholeChat, forkChat as fork } from "../model/actions/fork-and-copy.ts";
import { createUntitledAgent } from "../model/actions/new-chat.ts";
import { agentIsBusy } from "../model/chats/chat-activity.ts";
import { removeChat } from "../model/chats/chat-changes.ts";
import { refreshChats } from "../model/chats/chat-list-loading.ts";
import {
  closeTab,
  closeTabs,
  lastClosedChat,
  NO_CLOSED_TABS,
  tabsToClose,
} from "../model/chats/close-tabs.ts";
import { findChat, spaceOfChat } from "../model/chats/listed-chats.ts";
import { bringBackTab, openPlace } from "../model/chats/open-chat.ts";
import { closePane } from "../model/chats/pane-focus.ts";
import { activeChatRecord, activeSpace, chatRecordOf } from "../model/chats/selection.ts";
import { openInSplit } from "../model/chats/split.ts";
import { tabMemory } from "../model/chats/tab-memory.ts";
import { flashNote } from "../model/notes.ts";
import { showScreen } from "../model/other-screens.ts";
import { focusedPane, paneForChat, paneSlots } from "../model/panes.ts";
import { findSpace } from "../model/projects/project-tree.ts";
import { composeMessage } from "../model/sending/composer-message.ts";
import { runTurns } from "../model/sending/run-turns.ts";
import { sendTaken } from "../model/sending/send-taken.ts";
import { stopAnswering } from "../model/sending/stop-answering.ts";
import { composerSettings } from "../model/settings/composer-settings.ts";
import { connectorContext, TamselConnectors } from "../model/settings/connectors.ts";
import { noAgentInstalled } from "../model/settings/model-choices.ts";
import { state } from "../model/state.ts";
import { enqueue, workOf } from "../model/work/chat-work.ts";
import { isAnswering, isWriting, nextQueued } from "../model/work/send-state.ts";
import { chatName, NO_CHAT, readChat } from "./reading-chats.ts";

export type Sent = Answer<{ queued: boolean }>;

const refusal = (error: string) => ({ ok: false, error }) as const;
const NO_AGENT = refusal("No agent is installed. The user can add one in Settings, Agents.");

export async function openChat(chatId: string): Promise<Answer> {
  if (!findChat(chatId)) await refreshChats();
  if (!findChat(chatId)) return NO_CHAT;
  await window.tamselOpenAgentChat(chatId);
  return state.activeChatId === chatId ? { ok: true } : refusal("Could not open that chat.");
}

/** The words go round the message box, so whatever the user has half written stays as it is. */
export async function sendToChat(chatId: string, text: string): Promise<Sent> {
  if (!text.trim()) return refusal("Nothing to send.");
  const opened = await openChat(chatId);
  if (!opened.ok) return opened;
  await TamselConnectors.settled();
  const [space, chat] = [activeSpace(), activeChatRecord()];
  // The user may have gone elsewhere meanwhile.
  if (!space || chat?.id !== chatId) return refusal("Could not open that chat.");
  if (noAgentInstalled()) return NO_AGENT;
  const queued = isAnswering(chatId);
  const message = composeMessage({ text, attachments: [], pastes: [] }, composerSettings())!;
  // Not awaited, since it ends only when the turn is over.
  void sendTaken(space, chat, message);
  return { ok: true, queued };
}

/**
 * To a chat that the user need not see: neither their screen nor their caret moves, and no turn is cut short for it.
 */
export async function sendBehind(
  chatId: string,
  text: string,
  attachments: Attachment[] = [],
  note = "",
): Promise<Sent> {
  if (!text.trim()) return refusal("Nothing to send.");
  const context = connectorContext(chatId);
  TamselConnectors.setContext(context);
  await TamselConnectors.settled();
  const [space, chat] = [spaceOfChat(chatId), chatRecordOf(chatId)];
  if (!space || !chat) return NO_CHAT;
  if (noAgentInstalled()) return NO_AGENT;
  bringBackTab(chatId);
  const composed = composeMessage({ text, attachments, pastes: [] }, composerSettings(chat), note)!;
  const message = { ...composed, connectorConnectionIds: TamselConnectors.snapshot(context) };
  const queued = isAnswering(chatId) || nextQueued(chatId) !== undefined;
  if (queued) enqueue(chatId, message);
  else void runTurns(space, chat, message);
  return { ok: true, queued };
}

export async function stopChat(chatId: string): Promise<Answer<{ note?: string }>> {
  const chat = findChat(chatId);
  if (!chat) return NO_CHAT;
  if (!agentIsBusy(chat)) return { ok: true, note: "It was not working." };
  const keepsJob = isWriting(chatId) && workOf(chatId).jobRunning;
  if (!(await stopAnswering(chatId, "all"))) return refusal("Could not stop it.");
  const note = "Only its answer was stopped. Its job goes on until the next stop_chat.";
  return keepsJob ? { ok: true, note } : { ok: true };
}

export async function closeChat(chatId: string): Promise<Answer<{ note?: string }>> {
  if (!findChat(chatId)) return NO_CHAT;
  if (tabMemory.closedChatIds.has(chatId)) return { ok: true, note: "It was already closed." };
  await closeTab(chatId);
  return isClosed(chatId) ? { ok: true } : refusal("Could not close it.");
}

export async function closeOtherChats(chatId: string) {
  if (!findChat(chatId)) return NO_CHAT;
  const others = tabsToClose(chatId, "others").map((id) => ({ id, name: chatName(id) }));
  if (others.length > 0) await closeTabs(chatId, "others");
  const namesOf = (closed: boolean) =>
    others.filter(({ id }) => isClosed(id) === closed).map(({ name }) => name);
  const notClosed = namesOf(false);
  if (notClosed.length === 0) return { ok: true, closed: namesOf(true) };
  return { ...refusal("Some tabs could not be closed."), closed: namesOf(true), notClosed };
}

/** Deletes a chat for good, and without asking: whoever calls has the user's yes. */
export async function deleteChat(chatId: string): Promise<Answer> {
  if (!findChat(chatId)) return NO_CHAT;
  if (!spaceOfChat(chatId)?.path) return refusal("Could not find this chat's project.");
  await removeChat(chatId);
  return findChat(chatId) ? refusal("Could not delete it.") : { ok: true };
}

export async function reopenChat(): Promise<Answer<{ chatId: string; name: string }>> {
  const chat = lastClosedChat();
  if (!chat) return refusal(NO_CLOSED_TABS);
  const opened = await openChat(chat.id);
  return opened.ok ? { ok: true, chatId: chat.id, name: shownName(chat) } : opened;
}

/** Without a project, in the one on screen. Words are sent as its first message. */
export async function newChat(
  spaceId: string,
  text = "",
): Promise<Answer<{ chatId: string; queued?: boolean }>> {
  const space = findSpace(spaceId || state.activeSpaceId);
  if (!space?.path) return refusal("No project with that name.");
  void showScreen("agents");
  if (space.id !== state.activeSpaceId) openPlace(space.id, null);
  const chat = await createUntitledAgent();
  if (!chat) return refusal("Could not start a chat there.");
  const made = { ok: true, chatId: chat.id } as const;
  if (!text.trim()) return made;
  const sent = await sendToChat(chat.id, text);
  return sent.ok ? { ...made, ...sent } : sent;
}

export async function forkChat(chatId: string): Promise<Answer<{ chatId: string; name: string }>> {
  const opened = await openChat(chatId);
  if (!opened.ok) return opened;
  await fork(chatId);
  const forkId = state.activeChatId;
  if (!forkId || forkId === chatId) return refusal("The fork was not made.");
  return { ok: true, chatId: forkId, name: chatName(forkId) };
}

export async function sideBySide(firstId: string, secondId: string) {
  const opened = await openChat(firstId);
  if (!opened.ok) return opened;
  if (!findChat(secondId)) return NO_CHAT;
  await openInSplit(secondId);
  const panes = paneSlots.panes.length;
  if (paneForChat(firstId) && paneForChat(secondId)) return { ok: true, panes };
  return { ...refusal("The split view has no room for both."), panes };
}

export function closeSplit(): { ok: true; panes: number } {
  const kept = focusedPane();
  for (const pane of paneSlots.panes) if (pane !== kept) closePane(pane);
  return { ok: true, panes: paneSlots.panes.length };
}

export async function copyChat(chatId: string, what: string): Promise<Answer<{ copied: string }>> {
  if (!findChat(chatId)) return NO_CHAT;
  if (what !== "answer") {
    if (!(await copyWholeChat(chatId))) return refusal("Could not copy that chat.");
    return { ok: true, copied: "the whole chat" };
  }
  const read = await readChat(chatId);
  if (!read.ok) return read;
  if (!read.lastReply) return refusal("That chat has no answer yet.");
  if (!(await copyText(read.lastReply))) return refusal("Copying is not available.");
  flashNote("Answer copied.");
  return { ok: true, copied: "the last answer" };
}

function isClosed(chatId: string): boolean {
  return tabMemory.closedChatIds.has(chatId) || !findChat(chatId);
}
