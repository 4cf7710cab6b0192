/** Reads a model's answer and files its lessons. Whatever is malformed or unproven is dropped, never repaired. */

import {
  type Fields,
  fieldsOf,
  listOf,
  parseJson,
  recordsOf,
  textOf,
} from "../../../common/rules/loose-json.ts";
import { oneLine } from "../../../common/rules/one-line.ts";
import { lengthInLetters } from "../recall/words.ts";
import { type Lesson, normalizeEntry } from "../store/lesson.ts";
import { addEntry, confirmEntry, disproveEntry, supersedeEntry } from "../store/lessons.ts";
import type { Source } from "../store/lessons-table.ts";
import type { MemoryPlace } from "../store/place.ts";
import { normalizeTask, type Task } from "../store/task.ts";

const MAX_PER_PASS = 12;
const MIN_CONFIDENCE = 0.6;
/** A shorter quote proves nothing: "it failed" occurs in any chat. */
const MIN_PROOF_CHARS = 15;

export interface ExtractedLesson extends Lesson {
  action: string;
  /** The id of the stored lesson that the action is about. */
  id: string;
}

/** A model may wrap its JSON in words or in a fence. */
export function jsonIn(output: string): Fields {
  return fieldsOf(parseJson(output.slice(output.indexOf("{"), output.lastIndexOf("}") + 1)));
}

export function provenLessons(answer: Fields, transcript: string): ExtractedLesson[] {
  const session = squashed(transcript);
  const lessons = new Map<string, ExtractedLesson>();
  for (const raw of recordsOf(answer.lessons)) {
    const lesson = normalizeEntry(raw);
    const confidence = Number(textOf(raw.confidence));
    if (
      !lesson ||
      !(confidence >= MIN_CONFIDENCE && confidence <= 1) ||
      !isQuoted(textOf(raw.proof), session)
    )
      continue;
    const key = lesson.text.toLowerCase();
    if (!lessons.has(key))
      lessons.set(key, {
        ...lesson,
        action: textOf(raw.action).trim().toLowerCase(),
        id: textOf(raw.id).trim(),
      });
  }
  return [...lessons.values()].slice(0, MAX_PER_PASS);
}

export function tasksIn(answer: Fields): Task[] {
  return listOf(answer.tasks)
    .flatMap((raw) => normalizeTask(raw) ?? [])
    .slice(0, MAX_PER_PASS);
}

/** `target` is empty unless the lesson names a stored one that the model was shown. */
export async function fileLesson(
  place: MemoryPlace,
  lesson: ExtractedLesson,
  target: string,
  from: Source,
): Promise<unknown> {
  if (target && lesson.action === "confirms") return confirmEntry(place, target, from.now);
  if (target && lesson.action === "replaces") return supersedeEntry(place, target, lesson, from);
  const added = await addEntry(place, lesson, from);
  const disproves = target && lesson.action === "disproves" && added && added.outcome !== "blocked";
  if (!disproves) return added;
  // A correction by one word, such as a name, counts as a repetition of the note that it corrects.
  if (added.id === target) return supersedeEntry(place, target, lesson, from);
  return disproveEntry(place, target, `see ${added.id}`, from.now);
}

/** A quote may leave parts out. Its longest piece must stand in the session. */
function isQuoted(proof: string, session: string): boolean {
  const pieces = squashed(proof)
    .replaceAll(/^["']+|["']+$/g, "")
    .split(/\.\.\.|…/)
    .map((piece) => piece.trim());
  const [longest = ""] = pieces.sort((a, b) => b.length - a.length);
  return lengthInLetters(longest) >= MIN_PROOF_CHARS && session.includes(longest);
}

function squashed(text: string): string {
  return oneLine(text.toLowerCase().replaceAll(/[‘’]/g, "'").replaceAll(/[“”]/g, '"'));
}
