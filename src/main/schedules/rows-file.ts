/**
 * A list of records in one file, for every account of this computer. A change is on disk before anybody sees it, so
 * whatever is sent afterwards can't be sent again by the next start.
 */
import { existsSync, readdirSync, readFileSync, renameSync, rmSync, statSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import { type Fields, fieldsOf, isFields, parseJson } from "../../common/rules/loose-json.ts";
import { PlainError } from "../../common/rules/plain-error.ts";
import type { Clock } from "../base/clock.ts";
import { setAside, writeWhole } from "../base/files/whole-file.ts";
import type { ReportError } from "../base/reporting.ts";

/** For all accounts together. */
export const MAX_ROWS = 100;
/** Room that only runs may use, so that a full file stops nobody's schedule. */
const SPARE_BYTES = 128 * 1024;
/** Nobody's list is so long, so a larger file is something else. */
const MAX_READ_BYTES = 16 * 1024 * 1024;

export interface OwnedRow {
  id: string;
  ownerId: string;
}

/** What both schedules and repeats need. */
export interface RowHooks {
  clock: Clock;
  file: string;
  report: ReportError;
  /** Told once, in a sentence for the user, when the file was damaged. */
  damaged(sentence: string): void;
  /** Empty when nobody is signed in, and nothing runs. */
  ownerId(): string;
  /** Whether the project's folder is missing, but may be on a disk that is still to come. */
  isAway(repoPath: string): boolean;
  isBusy(chatId: string): boolean;
  /** Whether the chat only waits: for the user, or for what was left at work in the background. */
  isWaiting(chatId: string): boolean;
}

interface RowsFileOptions<Row> extends Pick<RowHooks, "file" | "report" | "damaged"> {
  /** What the sentences call the rows. */
  noun: "schedules" | "repeats";
  maxBytes: number;
  /** The row of a stored record, or null for one that makes no sense. That one stays in the file as it is. */
  revive(stored: Fields): Row | null;
  /** Drops parts of the rows until about this share of them is left. False when there is nothing to drop. */
  shorten?(rows: Row[], share: number): boolean;
  /** The sentence for the user when the rows are too long all the same. */
  full: string;
}

interface RowsFile<Row> {
  /** Throws a sentence while the disk refuses the file. Nothing is then written over it. */
  rows(): readonly Row[];
  isFull(): boolean;
  /** `work` changes a copy, which is saved before anybody sees it. When either fails, nothing has changed. */
  change<Answer>(work: (rows: Row[]) => Answer, how?: { grows: boolean }): Answer;
  /** Changes the rows that are meant, or removes them if `work` answers null. False when there are none. */
  changeEach(isMeant: (row: Row) => boolean, work: (row: Row) => Row | null): boolean;
  /** Removes the account's rows, also those that can't be read. */
  forgetOwner(ownerId: string): void;
}

interface Held<Row> {
  rows: Row[];
  unread: unknown[];
}

export function openRowsFile<Row extends OwnedRow>(options: RowsFileOptions<Row>): RowsFile<Row> {
  const { file, noun, maxBytes, report } = options;
  let held: Held<Row> | undefined;
  let isRefused = false;

  function read(): Held<Row> {
    held ??= load();
    return held;
  }

  function load(): Held<Row> {
    try {
      if (!existsSync(file)) return { rows: [], unread: [] };
      const size = statSync(file).size;
      const text = size > MAX_READ_BYTES ? "" : readFileSync(file, "utf8");
      const { version, rows } = fieldsOf(parseJson(text));
      const isUsable = size <= maxBytes && version === 1 && Array.isArray(rows) && rows.length <= MAX_ROWS;
      return isUsable ? sorted(rows) : rescued(text);
    } catch (error) {
      // The next use tries again. The fault is reported only once.
      if (!isRefused) report(noun, error);
      isRefused = true;
      throw new PlainError(`Saved ${noun} could not be read. No ${noun} will run.`);
    }
  }

  /** Goes on with the readable rows of a damaged file, so that one bad letter doesn't end them all. */
  function rescued(text: string): Held<Row> {
    const { rows } = sorted(recordsIn(text).slice(0, MAX_ROWS));
    const aside = setAside(file);
    try {
      write({ rows, unread: [] });
    } catch (error) {
      renameSync(aside, file);
      throw error;
    }
    const count = `${rows.length} of the ${noun} in it could be read and go on.`;
    const sentence = `${basename(file)} was damaged. ${count} The damaged file is now ${basename(aside)}.`;
    report(noun, new Error(sentence));
    options.damaged(sentence);
    return { rows, unread: [] };
  }

  function sorted(stored: unknown[]): Held<Row> {
    const rows = new Map<string, Row>();
    const unread: unknown[] = [];
    for (const one of stored) {
      const row = isFields(one) ? options.revive(one) : null;
      if (row && !rows.has(row.id)) rows.set(row.id, row);
      else unread.push(one);
    }
    if (unread.length > 0) report(noun, new Error(`${unread.length} of the saved ${noun} make no sense.`));
    return { rows: [...rows.values()], unread };
  }

  function write(next: Held<Row>, limit = maxBytes): void {
    let text = textOf(next);
    for (let size = Buffer.byteLength(text); size > limit; size = Buffer.byteLength(text)) {
      if (!options.shorten?.(next.rows, limit / size)) throw new PlainError(options.full);
      text = textOf(next);
    }
    writeWhole(file, text, { ownerOnly: true, flush: true });
    held = next;
  }

  const textOf = ({ rows, unread }: Held<Row>) => JSON.stringify({ version: 1, rows: [...rows, ...unread] });

  function change<Answer>(work: (rows: Row[]) => Answer, { grows } = { grows: false }): Answer {
    const { rows, unread } = read();
    const next = structuredClone(rows);
    const answer = work(next);
    write({ rows: next, unread }, grows ? maxBytes - SPARE_BYTES : maxBytes);
    return answer;
  }

  return {
    rows: () => read().rows,
    isFull: () => read().rows.length + read().unread.length >= MAX_ROWS,
    change,
    changeEach(isMeant, work) {
      if (!read().rows.some(isMeant)) return false;
      change((rows) =>
        rows.splice(0, rows.length, ...rows.flatMap((row) => (isMeant(row) ? (work(row) ?? []) : row))),
      );
      return true;
    },
    forgetOwner(ownerId) {
      // Single rows can't be taken out of a damaged file, so one with the account's rows is deleted whole.
      const damaged = readdirSync(dirname(file)).filter((name) =>
        name.startsWith(`${basename(file)}.damaged-`),
      );
      for (const aside of damaged.map((name) => join(dirname(file), name)))
        if (readFileSync(aside, "utf8").includes(ownerId)) rmSync(aside);
      const { rows, unread } = read();
      const isOther = (row: unknown) => fieldsOf(row).ownerId !== ownerId;
      if (![...rows, ...unread].every(isOther))
        write({ rows: rows.filter(isOther), unread: unread.filter(isOther) });
    },
  };
}

/** The rows that stand whole in a text which broke off or is damaged elsewhere. Each begins with its id. */
function recordsIn(text: string): unknown[] {
  const records: unknown[] = [];
  const begins = /\{\s*"id"\s*:/g;
  for (let found = begins.exec(text); found; found = begins.exec(text)) {
    const end = endOfRecord(text, found.index);
    const record = end > 0 ? parseJson(text.slice(found.index, end)) : undefined;
    if (!isFields(record)) continue;
    records.push(record);
    begins.lastIndex = end;
  }
  return records;
}

/** Where the record ends that begins at `start`, or 0 when it is never closed. */
function endOfRecord(text: string, start: number): number {
  let depth = 0;
  const signs = /"(?:[^"\\]|\\.)*"|[{}]/gs;
  signs.lastIndex = start;
  for (let sign = signs.exec(text); sign; sign = signs.exec(text)) {
    if (sign[0] === "{") depth++;
    else if (sign[0] === "}" && --depth === 0) return signs.lastIndex;
  }
  return 0;
}
