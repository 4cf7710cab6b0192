/** Which of many lines are about what the user names: notes, reminders. */
import { wordsOf } from "./normal-form.ts";

/** Words that any line may have, so they name no topic. */
const FILLERS = new Set(
  "the a an my your our i me it is was be are has have to of in on at for with about and or that this one note reminder remind".split(
    " ",
  ),
);

export interface RankedLine {
  line: string;
  /** Its place among all lines. */
  at: number;
  score: number;
}

/** Empty when nothing was named. */
export function topicWords(about: unknown): string[] {
  return wordsOf(about).filter((word) => !FILLERS.has(word));
}

/** The lines that share words with the topic, those with the most of them first. */
export function linesAbout(lines: readonly string[], about: unknown): RankedLine[] {
  const asked = new Set(topicWords(about));
  return lines
    .map((line, at) => {
      const words = new Set(wordsOf(line));
      return { line, at, score: [...asked].filter((word) => words.has(word)).length };
    })
    .filter(({ score }) => score > 0)
    .sort((one, other) => other.score - one.score);
}

/** Those that fit best. The user is asked when they are several. */
export function bestLinesAbout(lines: readonly string[], about: unknown): RankedLine[] {
  const ranked = linesAbout(lines, about);
  return ranked.filter(({ score }) => score === ranked[0]!.score);
}
