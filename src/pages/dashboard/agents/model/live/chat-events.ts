/** Turns what the main process says about a chat into changes of the view's state. Nothing is read from disk again. */

import type { ChatEvent } from "../../../../../common/contract/records/chat-event.ts";
import type { WaitItem } from "../../../../../common/contract/records/chat-work.ts";
import { samePath } from "../../../../../common/rules/projects/folder-path.ts";
import { wakeMotion } from "../../../../design/resting-motion.ts";
import { bringBackDefaultFor } from "../actions/default-project.ts";
import { refreshChats, refreshChatsBeside, viewHasStarted } from "../chats/chat-list-loading.ts";
import { writeChatSettings } from "../chats/chat-settings.ts";
import { patchChat } from "../chats/listed-chats.ts";
import { loaded } from "../chats/loaded-chats.ts";
import { flashNote } from "../notes.ts";
import { redraw } from "../redraw.ts";
import { noteArrival } from "../sending/hand-over.ts";
import { sendNextPastJob } from "../sending/stop-answering.ts";
import { state } from "../state.ts";
import { announce } from "../view-events.ts";
import {
  agentAsks,
  backgroundWaits,
  jobRuns,
  jobWaits,
  returnJoined,
  reviewRuns,
  workOf,
} from "../work/chat-work.ts";
import { isAnswering } from "../work/send-state.ts";
import { addMessage, updateMessage } from "./message-events.ts";
import {
  noteActivity,
  noteAgentAlive,
  noteDelta,
  noteStatus,
  noteStreamed,
  noteToolRuns,
  noteTurnEnd,
  noteUsage,
} from "./turn-events.ts";

export function applyChatEvent(event: ChatEvent): void {
  if (!event.chatId) return;
  wakeMotion();
  noteArrival(event);
  updateModel(event);
  announce(event);
}

/** The kinds that are not named here concern only the parts that hear them. */
function updateModel(event: ChatEvent): void {
  const { chatId } = event;
  switch (event.kind) {
    case "delta":
      noteDelta(chatId, event.channel, event.text);
      break;
    case "streamed":
      noteStreamed(chatId, event);
      break;
    case "message":
      if (event.message) addMessage(chatId, event.message, event.joinId);
      break;
    case "message-update":
      updateMessage(chatId, event.message);
      break;
    case "activity":
      noteActivity(chatId, event.startedAt);
      break;
    case "turn-end":
      noteTurnEnd(chatId, event.ok && !event.waitingForUser);
      break;
    case "working":
      noteStatus(chatId, event.text);
      break;
    case "tool-runs":
      noteToolRuns(chatId, event.messageId, event.running);
      break;
    case "usage-live":
      noteUsage(chatId, event);
      break;
    case "agent-delta":
      noteAgentAlive(chatId);
      break;
    case "titled":
      patchChat(chatId, { title: event.title });
      redraw.lists();
      break;
    case "renamed":
      patchChat(chatId, { agentName: event.agentName });
      redraw.lists();
      break;
    case "settings-chosen":
      writeChatSettings(chatId, event.settings);
      break;
    case "context":
      noteContext(chatId, event);
      break;
    case "notes-sent":
      noteNotesSent(chatId, event.messageId);
      break;
    case "join-returned":
      returnJoined(chatId, event.id);
      break;
    case "job-wait":
      jobWaits(chatId, event.waiting);
      redraw.chatLive(chatId);
      sendNextPastJob(chatId);
      break;
    case "asks-user":
      agentAsks(chatId, event.waiting);
      break;
    case "job-running":
      jobRuns(chatId, event.running);
      // The chat's row may still say that the app has ended during its turn. Reading the list corrects that.
      if (viewHasStarted()) void refreshChatsBeside(chatId);
      break;
    case "background-wait":
      noteBackgroundWait(chatId, event.items);
      break;
    case "review-progress":
      noteReview(chatId, event);
      break;
    case "schedule-chat":
      if (state.spaces.some((space) => samePath(space.path, event.repoPath))) void refreshChats();
      else void bringBackDefaultFor(event.repoPath);
      break;
    case "unsaved":
      noteUnsaved(chatId, event.text);
      break;
    case "save-error":
      flashNote(event.text, "error");
      break;
  }
}

function noteReview(chatId: string, event: Extract<ChatEvent, { kind: "review-progress" }>): void {
  const goesOn = !event.done && workOf(chatId).review !== undefined;
  reviewRuns(chatId, event.done ? undefined : event);
  if (goesOn) redraw.workingLine(chatId);
  else redraw.chatLive(chatId);
  // The tab's mark and the clocks show the review too.
  redraw.composer();
}

/**
 * Set on the chat's row too. Codex tells the size only after a turn, when the lists have already been read.
 */
function noteContext(chatId: string, { tokens, window }: { tokens: number; window: number }): void {
  if (tokens >= 0) patchChat(chatId, { contextTokens: tokens });
  if (window > 0) patchChat(chatId, { contextWindow: window });
}

function noteUnsaved(chatId: string, text: string): void {
  const body = loaded.chatById.get(chatId);
  if (!body || (body.unsaved ?? "") === text) return;
  body.unsaved = text;
  redraw.chatLive(chatId);
}

function noteNotesSent(chatId: string, messageId: string): void {
  const message = loaded.chatById.get(chatId)?.messages.find(({ id }) => id === messageId);
  if (message?.role === "user") updateMessage(chatId, { ...message, notesSent: true });
}

function noteBackgroundWait(chatId: string, items: WaitItem[]): void {
  // During a turn, nothing is drawn: the end of the turn draws it.
  if (!backgroundWaits(chatId, items) || isAnswering(chatId)) return;
  redraw.lists();
  redraw.chat(chatId);
  redraw.composer();
}
