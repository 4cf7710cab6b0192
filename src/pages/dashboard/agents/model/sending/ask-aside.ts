/**
 * A question about running work gets a side answer, from a short run of its own. The message stays in the
 * queue until that has come.
 */
import type { OpenedChat, SideAnswer } from "../../../../../common/contract/records/chat.ts";
import type { ProjectSpace } from "../../../../../common/contract/records/project.ts";
import { opensTurn } from "../../../../../common/rules/chats/turns.ts";
import { answerOf } from "../../../../shared/main-answers.ts";
import { chatBodyOf } from "../chats/selection.ts";
import { flashNote } from "../notes.ts";
import { ownState } from "../own-state.ts";
import { redraw } from "../redraw.ts";
import { asking, leaveQueue } from "../work/chat-work.ts";
import { isAnswering, isJobWaiting, isStopping } from "../work/send-state.ts";
import type { ComposerMessage } from "../work/unsent.ts";
import { canJoinLive, joinRunning } from "./join-turn.ts";

const SIDE_QUESTION_MAX = 20_000;
const WORK_WORDS = /\b(?:make|change|fix|add|remove|run|build|test|check|write|review|look\s+up)\b/i;
/** Not every "do": "Do the other page too" is no question. */
const QUESTION_START =
  /^(?:what|which|who|whose|when|where|why|how|is|are|was|were|do\s+(?:you|we|i|they)|does|did|can|could|would|will|has|have|had)\b/i;

/** By chat id, the answers that came to this page. A chat that was read before they were saved lacks them. */
const received = ownState(() => ({ byChat: new Map<string, SideAnswer[]>() }));

/** Whether the words in the bubble are the whole message, since a side run gets nothing else. */
export function canAskAside({ note, attachments, shown }: ComposerMessage): boolean {
  return !note && attachments.length === 0 && shown !== "" && shown.length <= SIDE_QUESTION_MAX;
}

export function isPlainQuestion({ shown }: ComposerMessage): boolean {
  return !WORK_WORDS.test(shown) && (shown.endsWith("?") || QUESTION_START.test(shown));
}

export async function askAside(
  space: ProjectSpace,
  chat: { id: string; coderChoiceId: string },
  message: ComposerMessage,
): Promise<void> {
  const address = { repoPath: space.path, chatId: chat.id };
  const { id, shown: question } = message;
  const at = Date.now();
  asking(message, true);
  const reply = await window.zpAgent
    .chatSideAsk({ ...address, askId: id, text: question })
    .catch(() => undefined);
  if (!message.asking) return;
  asking(message, false);
  if (reply?.route !== "answer") {
    if (canJoinLive(chat) && isAnswering(chat.id) && !isJobWaiting(chat.id) && !isStopping(chat.id))
      await joinRunning(space, chat, message);
    return;
  }

  const turnId = chatBodyOf(chat.id)?.messages.findLast(opensTurn)?.id ?? "";
  const entry = { id, question, answer: reply.text, model: reply.model, turnId, at, answeredAt: Date.now() };
  leaveQueue(chat.id, id);
  show(chat.id, entry);
  const saved = await answerOf(window.zpAgent.chatSideSave({ ...address, entry }));
  // Shown again as it was saved, with secrets masked.
  if (saved.ok) show(chat.id, saved.sideAnswers.find((kept) => kept.id === id) ?? entry);
  else flashNote("That answer could not be saved. It stays on screen until Tamsel is closed.", "error");
}

/** A chat's side answers, the oldest first. */
export function sideAnswersOf({ id, sideAnswers = [] }: OpenedChat): SideAnswer[] {
  const all = [...sideAnswers, ...(received.byChat.get(id) ?? [])];
  return [...new Map(all.map((entry) => [entry.id, entry])).values()];
}

function show(chatId: string, entry: SideAnswer): void {
  received.byChat.set(chatId, [...(received.byChat.get(chatId) ?? []), entry]);
  redraw.chatLive(chatId);
}
