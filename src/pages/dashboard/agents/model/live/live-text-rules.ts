export const LIVE_THINKING_CHARS = 1200;

const THOUGHT_LINE_CHARS = 120;

/** When a cut falls into a word, the rest of the word is dropped too, if it is no longer than this. */
const BROKEN_WORD_CHARS = 80;

const LEAST_REVEAL = 18;
const REVEAL_SHARE = 0.3;

/** The last `max` characters, from a whole word on. */
export function tailOf(text: string, max: number): string {
  if (text.length <= max) return text;
  const tail = text.slice(-max);
  const space = tail.indexOf(" ");
  return space > 0 && space < BROKEN_WORD_CHARS ? tail.slice(space + 1) : tail;
}

/** The one line that stands for live thinking while its fold is shut. */
export function thoughtLine(text: string): string {
  const line = text.trim().split("\n").at(-1)?.trim() || "Thinking…";
  return line.length > THOUGHT_LINE_CHARS ? `…${line.slice(-THOUGHT_LINE_CHARS)}` : line;
}

/** How many characters of a note to show in the next frame. Words arrive in bursts, and are shown evenly. */
export function revealMore(note: string, revealed: number): number {
  const step = Math.max(LEAST_REVEAL, Math.ceil((note.length - revealed) * REVEAL_SHARE));
  const end = Math.min(note.length, revealed + step);
  const splitsCharacter = (note.codePointAt(end - 1) ?? 0) > 0xffff;
  return splitsCharacter ? end + 1 : end;
}
