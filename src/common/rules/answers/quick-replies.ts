/**
 * What one press may answer for the user. Anybody may have written a chat's file, so **a button sends only what its row
 * shows**: the app's own fixed words, or words that the user can read in the conversation before they press.
 */
import type { ChatMessage, UserMessage } from "../../contract/records/chat-message.ts";
import { GO_ON, GO_ON_WORDS } from "../chats/going-on.ts";
import { isOwnWords } from "../chats/turns.ts";
import { endingOf } from "../review/review-log.ts";
import { type ChoiceOption, choicesIn, withoutChoices } from "./agent-choices.ts";

/** What the chat shows of the press that sends a review's findings to the agent. */
export const FIX_FINDINGS = "Fix the review findings";

const YES_NO_QUESTION =
  /^(?:(?:so|then|ok|okay|now),?\s+)?(?:shall|should|do|does|did|can|could|would|will|want|is|are|may|might|ok|okay|ready|good to go|go ahead|proceed|sound good|mind if)\b/i;

/** Whether a paragraph ends in a question that a plain yes answers. */
export function asksYesOrNo(paragraph: string): boolean {
  const asked = paragraph
    .trim()
    .split(/(?<=[.!?:])\s+/)
    .at(-1)!;
  return asked.endsWith("?") && YES_NO_QUESTION.test(asked) && !/\bor\b/i.test(asked);
}

/** The agent that wrote the change never saw the review, so the reply carries it. */
export function replyToReview(
  { title, detail }: ChoiceOption,
  review: { name?: string; text: string; isLatest: boolean },
): string {
  const reviewer = review.name || "the reviewer";
  return [
    `${title}${/[.!?]$/.test(title) ? "" : "."}${detail && ` ${detail}`}`,
    review.isLatest
      ? `This answers the review of your last change by ${reviewer}. The review said:`
      : `This answers an earlier review by ${reviewer}, not the latest one. The review said:`,
    withoutChoices(review.text),
  ].join("\n\n");
}

/** What the agent reads of a message. The chat shows a reply to a review by its title, without the review. */
export function wordsForAgent(message: UserMessage, chat: readonly ChatMessage[]): string {
  if (message.text === GO_ON) return GO_ON_WORDS;
  const at = chat.findIndex(({ id }) => id === message.id);
  // A review without a verdict shows only how it ended, so no reply can be to its text.
  const before = chat.slice(0, at).filter((row) => !endingOf(row));
  if (message.text === FIX_FINDINGS) {
    const reviews = before.filter((row) => row.kind === "review");
    return reviews.findLast(({ feedback }) => feedback)?.feedback ?? message.text;
  }
  const isIt = ({ title }: ChoiceOption) => title === message.text;
  const asked = before.findLastIndex((row) => choicesIn(row.text).some(isIt));
  const review = before[asked];
  if (review?.kind !== "review") return message.text;
  const isLatest = asked > before.findLastIndex(isOwnWords);
  return replyToReview(choicesIn(review.text).find(isIt)!, { ...review, isLatest });
}
