/** What one press may answer for the user. */
import { type ChoiceOption, withoutChoices } from "./agent-choices.ts";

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
