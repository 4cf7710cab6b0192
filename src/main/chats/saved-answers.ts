/** Answers the user kept. Each is a copy, so rewinding or deleting its turn leaves it alone. */
import type { Answer } from "../../common/contract/answers.ts";
import type { SavedAnswerChange } from "../../common/contract/chats.ts";
import type { SavedAnswer } from "../../common/contract/records/chat.ts";
import {
  headingText,
  plainLine,
  shortened,
  spokenLines,
  withoutMarks,
} from "../../common/rules/chats/answer-lines.ts";
import { numberOf, textOf } from "../../common/rules/loose-json.ts";
import { oneLine } from "../../common/rules/one-line.ts";

const MAX_SAVED_TEXT = 400_000;
const MAX_NAME_CHARS = 120;
const MAX_MADE_TITLE_CHARS = 70;

type Saved = Answer<{ savedAnswers: SavedAnswer[] }>;

/** Returns the very same list when nothing changes. */
export function nextSavedAnswers(list: SavedAnswer[], change: SavedAnswerChange, now: number): Saved {
  const id = textOf(change.id).slice(0, MAX_NAME_CHARS);
  if (!id) return { ok: false, error: "That answer could not be found." };
  const at = list.findIndex((saved) => saved.id === id);

  switch (change.action) {
    case "save": {
      const text = textOf(change.text).trim();
      if (!text) return { ok: false, error: "That answer is empty." };
      if (text.length > MAX_SAVED_TEXT) return { ok: false, error: "That answer is too long to save." };
      const saved = {
        id,
        title: answerTitle(text),
        text,
        model: textOf(change.model).slice(0, 80),
        userId: textOf(change.userId).slice(0, MAX_NAME_CHARS),
        at: numberOf(change.at),
        savedAt: now,
      };
      return { ok: true, savedAnswers: at < 0 ? [...list, saved] : list };
    }
    case "remove":
      return { ok: true, savedAnswers: at < 0 ? list : list.toSpliced(at, 1) };
    case "rename": {
      const title = oneLine(textOf(change.title)).slice(0, MAX_NAME_CHARS);
      if (!title) return { ok: false, error: "Give it a name." };
      if (at < 0) return { ok: false, error: "That answer is no longer saved." };
      return { ok: true, savedAnswers: list.with(at, { ...list[at]!, title }) };
    }
    default:
      return { ok: false, error: "Unknown action." };
  }
}

/** A heading near the top, else the first sentence outside a table. */
function answerTitle(text: string): string {
  const lines = spokenLines(text);
  const words = (line = "") => withoutMarks(plainLine(line));
  const heading = lines.slice(0, 6).map(headingText).find(Boolean);
  const prose = words(lines.find((line) => !line.includes("|") && words(line)));
  const sentence = /^.*?[.!?](?=\s|$)/.exec(prose)?.[0] ?? prose;
  return shortened(heading ?? sentence, MAX_MADE_TITLE_CHARS) || "Saved answer";
}
