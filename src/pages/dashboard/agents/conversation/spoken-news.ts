/**
 * What a screen reader says when an agent on screen has answered, failed or asks, or was reviewed: others see it. Notices
 * tell of the chats that nobody looks at.
 */
import "./spoken-news.css";
import { nameOf } from "../../../../common/rules/approvals/agent-approvals.ts";
import { shownName } from "../../../../common/rules/chats/agent-chat-name.ts";
import { cliOf } from "../../../../common/rules/clis/agent-clis.ts";
import { reviewCard } from "../../../../common/rules/review/review-card.ts";
import { endingOf } from "../../../../common/rules/review/review-log.ts";
import { h } from "../../../design/elements.ts";
import { findChat } from "../model/chats/listed-chats.ts";
import { loaded } from "../model/chats/loaded-chats.ts";
import { chatIsWatched } from "../model/chats/read-marks.ts";
import { element } from "../model/frame.ts";
import { ownState } from "../model/own-state.ts";
import { visibleChatIds } from "../model/panes.ts";
import type { ViewPart } from "../model/view-part.ts";
import { isAnswering } from "../model/work/send-state.ts";
import { waitingApprovals } from "../turns/approval/approval-answer.ts";
import { approvalName } from "../turns/approval/approval-detail.ts";

/** Whoever writes hears their own keys. After a pause as long as this they have stopped. */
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
      const isStillNews = () => waitingApprovals(loaded.chatById.get(chatId) ?? null).includes(approval);
      tell(chatId, { text: approvalName(approval), isStillNews });
    },
    "turn-end"({ chatId, ok, stopped }) {
      const agent = nameOf(cliOf(findChat(chatId)?.coderChoiceId ?? "") ?? undefined);
      const last = loaded.chatById.get(chatId)?.messages.findLast(({ kind }) => kind !== "meta");
      const text = ok ? `${agent} has answered` : last?.kind === "error" && `${agent} failed: ${last.text}`;
      if (text && !stopped) tell(chatId, { text, isStillNews: () => !isAnswering(chatId) });
    },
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
    return h("p", {}, isOneOfMany ? `${shownName(findChat(chatId))}: ${text}` : text);
  });
  spoken.waiting.clear();
  // The same words are new ones when they come again, so the element is.
  if (lines.length > 0) element("agentNews")?.replaceChildren(...lines);
}
