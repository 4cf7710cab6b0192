/**
 * A list of records in one file, for every account of this computer. A change is on disk before anybody sees it, so
 * whatever is sent afterwards can't be sent again by the next start.
 */
import { statSync } from "node:fs";
import { type Fields, fieldsOf, isFields } from "../../common/rules/loose-json.ts";
import { PlainError } from "../../common/rules/plain-error.ts";
import type { ReportError } from "../base/reporting.ts";
import { readJsonFile, writeWhole } from "../base/whole-file.ts";

/** For all accounts together. */
const MAX_ROWS = 100;
/** Room that only runs may use, so that a full file stops nobody's schedule. */
const SPARE_BYTES = 128 * 1024;

export interface OwnedRow {
  id: string;
  ownerId: string;
}

interface RowsFileOptions<Row> {
  file: string;
  /** What the sentences call the rows. */
  noun: "schedules" | "repeats";
  maxBytes: number;
  /** Null for a record that makes no sense. It stays in the file as it is, and no other row suffers from it. */
  revive(stored: Fields): Row | null;
  /** Makes the rows shorter, to about this share of what can go. False when nothing is left that can. */
  shorten?(rows: Row[], share: number): boolean;
  /** The sentence for when they are too long all the same. */
  full: string;
  report: ReportError;
}

interface RowsFile<Row> {
  /** Throws a sentence when the file can't be read. Nothing is then written over it. */
  rows(): readonly Row[];
  isFull(): boolean;
  /** What the work changes in its copy is saved before it is seen. When either fails, nothing has changed. */
  change<Answer>(work: (rows: Row[]) => Answer, how?: { grows: boolean }): Answer;
  /** Changes those that are meant, or takes them out with null. False when there are none. */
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
  let held: Held<Row> | PlainError | undefined;

  function read(): Held<Row> {
    held ??= load();
    if (held instanceof PlainError) throw held;
    return held;
  }

  function load(): Held<Row> | PlainError {
    const size = statSync(file, { throwIfNoEntry: false })?.size ?? 0;
    const found = size > maxBytes ? undefined : readJsonFile(file);
    if (found?.state === "missing") return { rows: [], unread: [] };
    if (found?.state !== "read") return broken("could not be read");
    const { version, rows } = fieldsOf(found.value);
    if (version !== 1 || !Array.isArray(rows) || rows.length > MAX_ROWS) return broken("are invalid");
    return sorted(rows);
  }

  function broken(how: string): PlainError {
    const error = new PlainError(`Saved ${noun} ${how}. No ${noun} will run.`);
    report(noun, error);
    return error;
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
      const { rows, unread } = read();
      const isOther = (row: unknown) => fieldsOf(row).ownerId !== ownerId;
      if (![...rows, ...unread].every(isOther))
        write({ rows: rows.filter(isOther), unread: unread.filter(isOther) });
    },
  };
}
