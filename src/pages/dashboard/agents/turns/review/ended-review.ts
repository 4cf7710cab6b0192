/** A review that reached no verdict. It is set apart, so that an unreviewed change never reads as a reviewed one. */
import type { OpenedChat } from "../../../../../common/contract/records/chat.ts";
import type { ReviewMessage } from "../../../../../common/contract/records/chat-message.ts";
import { type AgentCli, cliOf } from "../../../../../common/rules/clis/agent-clis.ts";
import { busy } from "../../../../design/busy.ts";
import { h } from "../../../../design/elements.ts";
import { inlineResult } from "../../../../design/hud.ts";
import { type IconName, iconElement } from "../../../../design/icons.ts";
import { spaceOfChat } from "../../model/chats/listed-chats.ts";
import { chatRecordOf } from "../../model/chats/selection.ts";
import { signInAgain } from "../../model/settings/agent-settings.ts";
import { workOf } from "../../model/work/chat-work.ts";
import { isAnswering } from "../../model/work/send-state.ts";
import { hasReviewWork, reviewWorkFold } from "./working-box.ts";

type Ending = NonNullable<ReviewMessage["ending"]>;

interface Look {
  title: string;
  detail: string;
  icon: IconName;
}

export function reviewEndedNode(message: ReviewMessage, ending: Ending, chat: OpenedChat): HTMLElement {
  // The review was run again, and that one's row now speaks for the turn.
  if (message.retried) return h("div", { hidden: true });
  const name = message.name || "The reviewer";
  const { title, detail, icon } = lookOf(ending, name, message);
  return h(
    "div",
    { class: "agent-review-ended", role: "group", "aria-label": title, "data-ending": ending },
    h(
      "div",
      { class: "agent-review-head" },
      iconElement(icon, 16),
      h("div", { class: "agent-review-lines" }, h("strong", {}, title), h("span", {}, detail)),
      canRunAgain(message, chat) && message.signedOut && signInButton(message.signedOut, chat.id),
      canRunAgain(message, chat) && runAgainButton(chat.id),
    ),
    h("div", { class: "agent-review-result" }),
    hasReviewWork(message) && reviewWorkFold(message, chat.id, `What ${name} got through`),
  );
}

/** A review can be run again while it is the chat's newest row and nothing else has begun. */
export function canRunAgain(message: ReviewMessage, chat: OpenedChat): boolean {
  const isNewest = message === chat.messages.at(-1) && !chat.isForeign;
  return isNewest && !isAnswering(chat.id) && !workOf(chat.id).review;
}

function lookOf(ending: Ending, name: string, { text, changeFrom }: ReviewMessage): Look {
  const reason = text.split("\n\n").slice(1).join(" ").trim();
  const unreviewed = `The change ${changeFrom ? `from ${changeFrom}` : "above"} was not reviewed.`;
  const stoppedBy = /^(?!You )[^.]+\./.exec(reason)?.[0] ?? "You stopped it.";
  if (ending === "stopped")
    return {
      title: "Review stopped",
      detail: `${stoppedBy} ${unreviewed}`,
      icon: "stop",
    };
  if (ending === "timeout")
    return {
      title: "Review did not finish",
      detail: `${name} took longer than 30 minutes, so it was stopped. ${unreviewed}`,
      icon: "clock",
    };
  return {
    title: "Review could not run",
    detail: [reason || "The reviewer produced nothing.", changeFrom && unreviewed].filter(Boolean).join(" "),
    icon: "warning",
  };
}

/** A reviewer of the chat's own CLI works with the chat's login. */
function signInButton(cli: AgentCli, chatId: string): HTMLElement {
  async function signIn(): Promise<void> {
    const { coderChoiceId = "", accountId = "" } = chatRecordOf(chatId) ?? {};
    await signInAgain(cli, cliOf(coderChoiceId) === cli ? accountId : "");
  }
  return h("button", { type: "button", class: "t-btn t-btn--sm t-btn--primary", click: signIn }, "Sign in");
}

function runAgainButton(chatId: string): HTMLElement {
  const button = h("button", { type: "button", class: "t-btn t-btn--sm", click: runAgain }, "Review again");
  return button;

  /** When it begins, the main process marks this row, and a live row takes over. */
  async function runAgain(): Promise<void> {
    const result = button.closest(".agent-review-ended")!.querySelector(".agent-review-result")!;
    const repoPath = spaceOfChat(chatId)?.path ?? "";
    const answer = await busy(button, () =>
      window.zpAgent.reviewAgain({ repoPath, chatId }).catch(() => undefined),
    );
    if (!answer?.ok) inlineResult(result, answer?.error || "The review could not start.", { error: true });
  }
}
