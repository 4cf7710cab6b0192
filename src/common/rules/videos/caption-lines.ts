/** Turns the captions that a player shows from moment to moment into the lines that were said. */

export interface CaptionLine {
  text: string;
  /** Seconds into the video. */
  start: number;
}

export interface LineLog {
  /** What the player shows at this time of the video. */
  update(shown: readonly string[], time: number): void;
  /** The lines of the last seconds before this time, and the one that is current at it, in the video's order. */
  recent(time: number, seconds?: number): CaptionLine[];
  reset(): void;
}

const RECENT_SECONDS = 5;

const MAX_LINES = 400;
/** Within this time the same words are the same line, as when the user has gone back a little. */
const SAME_SECONDS = 15;
/** Live captions grow word by word. Within this time, the longer text is still the same line. */
const GROWING_SECONDS = 3;
const CURRENT_SECONDS = 0.5;

interface Row extends CaptionLine {
  /** When it was last seen. */
  last: number;
}

export function createLineLog({ max = MAX_LINES }: { max?: number } = {}): LineLog {
  let rows: Row[] = [];

  const isAround = ({ start, last }: Row, time: number, seconds: number) =>
    time >= start - seconds && time <= last + seconds;

  function take(text: string, time: number): void {
    const known =
      rows.find((row) => row.text === text && isAround(row, time, SAME_SECONDS)) ??
      rows.find(
        (row) =>
          (row.text.startsWith(text) || text.startsWith(row.text)) && isAround(row, time, GROWING_SECONDS),
      );
    if (!known) {
      rows.push({ text, start: time, last: time });
      if (rows.length > max) rows.shift();
      return;
    }
    if (text.length > known.text.length) known.text = text;
    known.start = Math.min(known.start, time);
    known.last = Math.max(known.last, time);
  }

  return {
    update(shown, time) {
      for (const text of shown.map(spokenPart)) if (/[a-z]{2}/i.test(text)) take(text, time);
    },
    recent(time, seconds = RECENT_SECONDS) {
      const near = rows
        .filter(({ start, last }) => last >= time - seconds && start <= time + CURRENT_SECONDS)
        .sort((a, b) => a.start - b.start);
      return withoutRepeats(near).map(({ text, start }) => ({ text, start }));
    },
    reset() {
      rows = [];
    },
  };
}

/** Without sounds such as "[Music]", which nobody says. */
function spokenPart(text: string): string {
  return text
    .replaceAll(/\[[^\]]*\]|\([^)]*\)|[\u266a-\u266c]/g, " ")
    .replaceAll(/\s+/g, " ")
    .trim();
}

/** Drops the earlier stages of a line that grew, and the same line said again. */
function withoutRepeats(rows: Row[]): Row[] {
  const lower = rows.map(({ text }) => text.toLowerCase());
  return rows.filter(
    ({ text }, at) =>
      !lower.some((other) => other.length > lower[at]!.length && other.includes(lower[at]!)) &&
      rows.findIndex((row) => row.text === text) === at,
  );
}
