/** The words that a review leaves in the chat. Their heads are a format: older reviews are read back from them. */

import type { ReviewIssue, ReviewMessage } from "../../common/contract/records/chat-message.ts";
import { capitalised } from "../../common/rules/capitalised.ts";
import { paragraphs } from "../../common/rules/paragraphs.ts";
import { regionTime } from "../base/region-time.ts";
import type { ReviewDecision } from "./judge.ts";
import type { ReviewVerdict } from "./verdict.ts";

const ACTION_WORDS: Record<ReviewDecision["action"], string> = {
  PROCEED: "approved",
  REVISE_ACTOR: "changes requested",
  ESCALATE_TO_USER: "over to you",
  UNREADABLE: "no verdict",
};

export type Ending = NonNullable<ReviewMessage["ending"]>;

export function describeReviewDecision(decision: ReviewDecision, reviewerName: string): string {
  const { action, message, verdict, stuck } = decision;
  const head = `**Review by ${reviewerName}** · ${ACTION_WORDS[action]}`;
  if (action === "UNREADABLE") return paragraphs(head, message);
  if (action === "PROCEED") {
    const noted = verdict.issues.length > 0 && `**Still noted**\n${findingsList(verdict.issues)}`;
    return paragraphs(head, message, noted, otherWays(verdict));
  }
  return paragraphs(
    head,
    findingsList(stuck ?? verdict.issues),
    otherWays(verdict),
    verdict.approvedOverBlockers &&
      "The reviewer wrote APPROVED and then listed findings that block. The findings stand.",
    message,
  );
}

/** `error` says what has stopped the review, if that wasn't the user's Stop. */
export function reviewEndingText(ending: Ending, error: string, reviewerName: string): string {
  if (ending === "stopped")
    return paragraphs(
      "**Review** · stopped",
      `${error || "You stopped the review."} The change is unreviewed.`,
    );
  if (ending === "timeout")
    return paragraphs(
      "**Review** · stopped after 30 minutes",
      `${reviewerName} did not reach a verdict in thirty minutes, so the review was stopped. The change is unreviewed.`,
    );
  return paragraphs("**Review** · could not run", error.trim() || "the reviewer produced nothing");
}

/** As the user's locale writes it, such as "11:55 AM". */
export function clockOf(at: number): string {
  return regionTime(at);
}

function findingsList(issues: readonly ReviewIssue[]): string {
  return paragraphs(
    ...issues.map(({ severity, file, line, repeated, timesRaised, issue, title, suggestion }, index) => {
      const level = (severity || "note").toLowerCase();
      const place = file ? ` in \`${file}${line ? `:${line}` : ""}\`` : "";
      const raised = repeated ? ` (raised ${timesRaised} times)` : "";
      const fix = suggestion ? `\nFix: ${suggestion}` : "";
      const heading = `**${index + 1}. ${capitalised(level)}**`;
      return `${heading}${place}${raised}\n${issue || title || ""}${fix}`;
    }),
  );
}

function otherWays({ alternatives }: ReviewVerdict): string {
  if (alternatives.length === 0) return "";
  const lines = alternatives.map(({ approach, better, why, tradeoff }) => {
    const verdict = better ? "**better**." : "not better.";
    return `- ${approach}: ${verdict}${why && ` ${why}`}${tradeoff && ` Costs: ${tradeoff}`}`;
  });
  return ["**Other ways considered**", ...lines].join("\n");
}
