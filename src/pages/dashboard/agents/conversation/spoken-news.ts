/**
 * What a screen reader says when an agent on screen has answered, stopped, failed or asks, or was reviewed, and when
 * another chat comes on screen: others see it. Notices tell of the chats that nobody looks at.
 */
import "./spoken-news.css";
import { nameOf } from "../../../../common/rules/approvals/agent-approvals.ts";
import { shownName } from "../../../../common/rules/chats/agent-chat-name.ts";
import { cliOf } from "../../../../common/rules/clis/agent-clis.ts";
import { reviewCard } from "../../../../common/rules/review/review-card.ts";
import { endingOf } from "../../../../common/rules/review/review-log.ts";
import { h } from "../../../design/elements.ts";
import { stripChatIds } from "../model/chats/close-tabs.ts";
import { findChat } from "../model/chats/listed-chats.ts";
import { loaded } from "../model/chats/loaded-chats.ts";
import { chatIsWatched } from "../model/chats/read-marks.ts";
import { viewIsShown } from "../model/frame.ts";
import { ownState } from "../model/own-state.ts";
import { visibleChatIds } from "../model/panes.ts";
import { say } from "../model/spoken-line.ts";
import { state } from "../model/state.ts";
import type { ViewPart } from "../model/view-part.ts";
import { isAnswering } from "../model/work/send-state.ts";
import { waitingApprovals } from "../turns/approval/approval-answer.ts";
import { approvalName } from "../turns/approval/approval-detail.ts";
import { answerWords } from "../turns/approval/approval-node.ts";

/** News waits until the user has typed nothing for this long, since they hear each of their own keys. */
const PAUSE_MS = 1500;

interface News {
  text: string;
  isStillNews(): boolean;
}

const spoken = ownState(() => ({
  lastKeyAt: 0,
  timer: 0,
  /** The latest of each chat. */
  waiting: new Map<string, News>(),
  /** The requests that stood on screen as cards, until they are answered. */
  asked: new Set<string>(),
  /** The chat that the user knows to be on screen. */
  chatId: null as string | null,
}));

export const spokenNews: ViewPart = {
  slot: "above-panes",
  build: () => [h("div", { id: "agentNews", role: "status" })],
  start() {
    const noteKey = () => {
      spoken.lastKeyAt = Date.now();
    };
    document.addEventListener("input", noteKey, { capture: true });
  },
  hears: {
    "message-added"({ chatId, message }) {
      if (message.kind === "review" && !endingOf(message)) {
        const { label, findings } = reviewCard(message);
        const verdict = label.startsWith("Review") ? label : `Review: ${label}`;
        const text = [verdict, ...findings.map(({ title }) => title)].join(". ");
        tell(chatId, { text, isStillNews: () => true });
      }
      if (message.kind !== "approval" || message.approval.state !== "waiting") return;
      const { approval } = message;
      spoken.asked.add(approval.requestId);
      const isStillNews = () => waitingApprovals(loaded.chatById.get(chatId) ?? null).includes(approval);
      tell(chatId, { text: approvalName(approval), isStillNews });
    },
    // Told here, since a request can also be denied by words from the message box.
    "message-update"({ chatId, message }) {
      if (message.kind !== "approval" || message.approval.state === "waiting") return;
      if (!spoken.asked.delete(message.approval.requestId)) return;
      tell(chatId, { text: answerWords(message.approval), isStillNews: () => true });
    },
    "turn-end"({ chatId, ok, stopped }) {
      const agent = nameOf(cliOf(findChat(chatId)?.coderChoiceId ?? "") ?? undefined);
      const last = loaded.chatById.get(chatId)?.messages.findLast(({ kind }) => kind !== "meta");
      const failure = last?.kind === "error" && `${agent} failed: ${last.text}`;
      const text = stopped ? `${agent} has stopped` : ok ? `${agent} has answered` : failure;
      if (text) tell(chatId, { text, isStillNews: () => !isAnswering(chatId) });
    },
  },
  /** Says which chat has come on screen. The focus stays in the message box, so nothing else tells it. */
  draw() {
    const { activeChatId } = state;
    if (activeChatId === spoken.chatId || !viewIsShown()) return;
    spoken.chatId = activeChatId;
    const chat = findChat(activeChatId);
    const strip = stripChatIds();
    if (chat) say(`${shownName(chat)}, chat ${strip.indexOf(chat.id) + 1} of ${strip.length}`);
  },
};

function tell(chatId: string, news: News): void {
  if (!chatIsWatched(chatId)) return;
  spoken.waiting.set(chatId, news);
  clearTimeout(spoken.timer);
  sayAfterPause();
}

function sayAfterPause(): void {
  const restMs = spoken.lastKeyAt + PAUSE_MS - Date.now();
  if (restMs > 0) {
    spoken.timer = window.setTimeout(sayAfterPause, restMs);
    return;
  }
  const isOneOfMany = visibleChatIds().length > 1;
  const lines = [...spoken.waiting].flatMap(([chatId, { text, isStillNews }]) => {
    if (!isStillNews()) return [];
    return isOneOfMany ? `${shownName(findChat(chatId))}: ${text}` : text;
  });
  spoken.waiting.clear();
  if (lines.length > 0) say(...lines);
}
