import type { AnswerMessage } from "../../contract/records/chat-message.ts";
import { fenceAfter, fenceRun } from "../answers/code-fences.ts";
import { routineProgress } from "./routine-progress.ts";

/** A piece of an agent's text. The same text always gives the same ids, so keys made from them outlast a redraw. */
export interface ResponsePart extends AnswerMessage {
  /** Narration, which belongs with the work and not with the answer. */
  activity?: boolean;
}

const SYSTEM_TAG = /<(\/?)SYSTEM_MESSAGE>/gi;
const LEAKED_ID = ":sys:";

/** Splits a text into what answers the user and what only narrates the work. */
export function responseParts(message: AnswerMessage): ResponsePart[] {
  const whole = message.phase === "final_answer";
  const id = message.id || "text";
  const part = (name: string, text: string, activity: boolean) => ({ ...message, id: name, text, activity });
  const split = (text: string, first: number) =>
    paragraphsOf(text).map((found) => part(`${id}:${first + found.position}`, found.text, found.activity));

  const chunks = aroundLeakedBlocks(message.text);
  if (!chunks.length) return whole ? [message] : split(message.text, 0);
  return chunks.flatMap(({ text, leaked }, index) => {
    if (leaked) return part(`${id}${LEAKED_ID}${index}`, text, true);
    return whole ? part(`${id}:${index * 100}`, text, false) : split(text, index * 100);
  });
}

/** Older chats of agy hold notices of its own runtime, which leaked into the agent's words. */
export function mayHoldLeakedBlock(text: string): boolean {
  return text.search(SYSTEM_TAG) >= 0;
}

export function isLeakedBlock(part: { id: string }): boolean {
  return part.id.includes(LEAKED_ID);
}

/** The leaked blocks and the text between them; empty when there is no such block outside a fence. */
function aroundLeakedBlocks(text: string): { text: string; leaked: boolean }[] {
  const chunks: { text: string; leaked: boolean }[] = [];
  let taken = 0;
  let counted = 0;
  let fenceLines = 0;
  let opening: RegExpExecArray | undefined;
  for (const tag of text.matchAll(SYSTEM_TAG)) {
    if (!tag[1]) opening ??= tag;
    if (!tag[1] || !opening) continue;
    fenceLines += text.slice(counted, opening.index).split("\n").filter(fenceRun).length;
    counted = opening.index;
    if (fenceLines % 2 === 0) {
      chunks.push({ text: text.slice(taken, opening.index).trim(), leaked: false });
      chunks.push({ text: text.slice(opening.index + opening[0].length, tag.index).trim(), leaked: true });
      taken = tag.index + tag[0].length;
    }
    opening = undefined;
  }
  if (taken) chunks.push({ text: text.slice(taken).trim(), leaked: false });
  return chunks.filter((chunk) => chunk.text);
}

/** Neighbouring paragraphs of one sort stay together, with the blank lines between them. */
function paragraphsOf(text: string): { position: number; text: string; activity: boolean }[] {
  const found: { position: number; text: string; activity: boolean }[] = [];
  let fence = "";
  for (const [position, piece] of text.split(/(\n\s*\n)/).entries()) {
    const previous = found.at(-1);
    if (!piece.trim()) {
      if (previous) previous.text += piece;
      continue;
    }
    const lines = piece.split("\n").filter((line) => line.trim());
    const activity = !fence && lines.every(isNarration);
    fence = lines.reduce(fenceAfter, fence);
    if (previous?.activity === activity) previous.text += piece;
    else found.push({ position, text: piece, activity });
  }
  return found;
}

function isNarration(line: string): boolean {
  return !fenceRun(line) && !/^\s{4}/.test(line) && routineProgress(line);
}
