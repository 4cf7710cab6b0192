/** What Wren is told of the chats: what the lists show of them, and the last things said in one. */
import type { Answer } from "../../../../common/contract/answers.ts";
import type { ChatMessage } from "../../../../common/contract/records/chat-message.ts";
import { shownName } from "../../../../common/rules/chats/agent-chat-name.ts";
import { folderName } from "../../../../common/rules/projects/folder-path.ts";
import { answerOf } from "../../../shared/main-answers.ts";
import type { HostChat, ReadChat, SpokenMessage } from "../../voice/talk-tools.ts";
import { chatStatus } from "../model/chats/chat-activity.ts";
import { addressOf, findChat, spaceOfChat } from "../model/chats/listed-chats.ts";
import { chatBodyOf } from "../model/chats/selection.ts";
import { tabsForSpace } from "../model/chats/tab-memory.ts";
import { chatSubtitle } from "../model/settings/model-choices.ts";
import { type ChatRow, state } from "../model/state.ts";
import { isAnswering, streamingFor } from "../model/work/send-state.ts";
import { waitingApprovals } from "../turns/approval/approval-answer.ts";

const MOST_CHATS = 40;
const LINE_CHARS = 160;
const QUESTION_CHARS = 200;
const MOST_EXCHANGES = 3;

export const NO_CHAT = { ok: false, error: "No chat with that id." } as const;
export const NO_PROJECT_FOLDER = { ok: false, error: "That chat has no project folder." } as const;

export interface RunningChat {
  id: string;
  name: string;
  project: string;
  /** What it does now, in the words of the line under the chat. */
  activity: string;
  minutesRunning: number | null;
}

export function screenChatId(): string {
  return state.activeChatId ?? "";
}

export function chatName(chatId: string): string {
  const chat = findChat(chatId);
  return chat ? shownName(chat) : "";
}

/** The newest first. */
export function listChats(): HostChat[] {
  return state.chats
    .toSorted((one, other) => other.updatedAt - one.updatedAt)
    .slice(0, MOST_CHATS)
    .map((chat) => ({
      id: chat.id,
      name: shownName(chat),
      agent: chatSubtitle(chat),
      project: projectOf(chat),
      status: statusOf(chat),
      working: isAnswering(chat.id),
      onScreen: chat.id === state.activeChatId,
      lastLine: (chat.lastLine ?? "").slice(0, LINE_CHARS),
      question: (approvalAsked(chat) || (chat.question ?? "")).slice(0, QUESTION_CHARS),
      minutesSinceLast: minutesSince(chat.lastAt || chat.updatedAt),
    }));
}

/** On screen a card stands beside the working agent. Somebody who only listens would never learn that it waits. */
function statusOf(chat: ChatRow): string {
  return approvalAsked(chat) ? "waiting" : chatStatus(chat);
}

function approvalAsked({ id }: ChatRow): string {
  const [approval] = waitingApprovals(chatBodyOf(id));
  if (!approval) return "";
  return `It waits for the user's approval, on the card in the chat: ${approval.title}. ${approval.detail}`.trim();
}

/** All that work, in every project. */
export function runningChats(): RunningChat[] {
  return state.chats
    .filter((chat) => chatStatus(chat) === "working")
    .map((chat) => ({
      id: chat.id,
      name: shownName(chat),
      project: projectOf(chat),
      activity: (streamingFor(chat.id)?.status || chat.lastLine || "").slice(0, LINE_CHARS),
      minutesRunning: minutesSince(streamingFor(chat.id)?.startedAt ?? 0),
    }));
}

/** Whether it has a tab in the strip on screen. */
export function tabOpen(chatId: string): boolean {
  return tabsForSpace(state.activeSpaceId).some(({ id }) => id === chatId);
}

/** Names a chat in the way that connectors do. */
export function chatPlace(chatId: string): { projectId: string; chatId: string } | null {
  const repoPath = findChat(chatId) && addressOf(chatId)?.repoPath;
  return repoPath ? { projectId: repoPath, chatId } : null;
}

export async function readChat(chatId: string, exchanges = 1): Promise<ReadChat> {
  const chat = findChat(chatId);
  const address = addressOf(chatId);
  if (!chat || !address) return NO_CHAT;
  const exchangeLimit = Math.min(MOST_EXCHANGES, Math.max(1, Math.round(exchanges) || 1));
  const opened: Answer<{ chat: { messages: ChatMessage[] } }> = await answerOf(
    window.zpAgent.chatOpen({ ...address, exchangeLimit }),
  );
  if (!opened.ok) return { ok: false, error: opened.error || "Could not read that chat." };

  const messages = opened.chat.messages.flatMap(spokenPart);
  const lastOf = (wanted: string) => messages.findLast(({ role }) => role === wanted)?.text ?? "";
  return {
    ok: true,
    name: shownName(chat),
    status: statusOf(chat),
    working: isAnswering(chat.id),
    lastRequest: lastOf("user"),
    lastReply: lastOf("assistant"),
    messages,
  };
}

/** A job's or a helper's report opens a turn too, but nobody has asked for anything with it. */
function spokenPart(message: ChatMessage): SpokenMessage[] {
  const { at } = message;
  const text = message.text?.trim();
  if (!text || (message.kind === "error" && message.resolved)) return [];
  if (message.role === "user" && (message.origin === "job" || message.origin === "agents")) return [];
  if (message.kind === "error") return [{ role: "error", text, at }];
  if (message.kind !== "text" && message.kind) return [];
  const joined = message.role === "user" && message.joined;
  return [{ role: message.role, text, at, ...(joined && { joined }) }];
}

function projectOf(chat: ChatRow): string {
  const space = spaceOfChat(chat.id);
  return space ? space.name || folderName(space.path) : "";
}

function minutesSince(time: number): number | null {
  return time > 0 ? Math.round((Date.now() - time) / 60_000) : null;
}
