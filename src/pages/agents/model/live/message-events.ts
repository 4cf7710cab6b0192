/** Keeps a loaded chat the same as its file while messages are saved and changed. */
import type { ChatMessage } from "../../../../contract/records/chat-message.ts";
import { nextDraw } from "../../conversation/scrolling/draw-scrolling.ts";
import { holdForSteer, steerLanded } from "../../conversation/scrolling/scroll-holds.ts";
import { entrances } from "../../turns/entrances.ts";
import { unfolded } from "../../turns/render-turn.ts";
import { helpers } from "../../turns/rows/helper-row.ts";
import { findChat } from "../chats/listed-chats.ts";
import { loaded } from "../chats/loaded-chats.ts";
import { redraw } from "../redraw.ts";
import { outbox } from "../sending/outbox.ts";
import { takeJoined } from "../sending/queue.ts";
import { REPLY_ARRIVAL, REVIEW_ARRIVAL, type ShownMessage } from "./live-turn.ts";
import { takeIntoStream } from "./live-turn-text.ts";
import { stillAlive } from "./turn-events.ts";

/** `joinId` names the queued message that the agent has just read. */
export function addMessage(chatId: string, message: ShownMessage, joinId?: string): void {
  if (joinId) takeJoined(chatId, joinId);
  // Also for a chat that isn't loaded: opened in the middle of its turn, it would show the saved words twice.
  const live = stillAlive(chatId);
  if (live) takeIntoStream(live, message);

  const body = loaded.chatById.get(chatId);
  // A read that crossed this event has the message already.
  if (!body || body.messages.findLast(({ id }) => id === message.id)) return;
  prepareEntrance(chatId, message);
  body.messages.push(message);
  redraw.chatLive(chatId);
  if (changesPlaceholder(message)) redraw.composer();
}

export function updateMessage(chatId: string, message: ChatMessage): void {
  if (message.kind === "agent" && message.done) helpers.doing.delete(message.id);
  const messages = loaded.chatById.get(chatId)?.messages ?? [];
  const index = messages.findLastIndex(({ id }) => id === message.id);
  if (index < 0) return;
  countChanges(chatId, messages[index]!, message);
  messages[index] = message;
  redraw.chatLive(chatId);
  if (changesPlaceholder(message)) redraw.composer();
}

function prepareEntrance(chatId: string, message: ShownMessage): void {
  if (message.role === "user") {
    entrances.arriving.add(message.id);
    nextDraw.glideFor = chatId;
    if (!message.joined) steerLanded(chatId);
  } else if (message.kind === "text") {
    message[REPLY_ARRIVAL] ??= {};
  } else if (message.kind === "tool") {
    entrances.arriving.add(message.id);
  } else if (message.kind === "review") {
    message[REVIEW_ARRIVAL] = performance.now();
  } else if (message.kind === "meta" && (outbox.steering.has(chatId) || outbox.jobSending.has(chatId))) {
    unfolded.closingIds.add(message.id);
    holdForSteer(chatId);
  }
}

/** By the difference: the body holds only the latest exchanges, so its sum is not the chat's. */
function countChanges(chatId: string, before: ChatMessage, after: ChatMessage): void {
  const row = findChat(chatId);
  if (!row || before.kind !== "meta" || after.kind !== "meta" || !after.changes) return;
  row.changes = {
    added: row.changes.added + after.changes.added - (before.changes?.added ?? 0),
    removed: row.changes.removed + after.changes.removed - (before.changes?.removed ?? 0),
  };
  redraw.lists();
}

function changesPlaceholder({ kind }: ChatMessage): boolean {
  return kind === "plan" || kind === "approval";
}
