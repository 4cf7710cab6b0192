/** What the dictation store holds, and how much of a damaged file can still be used. */
import type { DictationRow } from "../../../../common/contract/records/backend.ts";
import type { DictionaryEntry, Expansion } from "../../../../common/contract/records/dictation-lists.ts";
import { fieldsOf, isFields, listOf, recordsOf } from "../../../../common/rules/loose-json.ts";
import { type GlobalEntry, globalEntries } from "./global-dictionary.ts";

export interface StoredDictation extends DictationRow {
  app_name: string;
  bundle_id: string;
}

export interface Totals {
  dictations: number;
  words: number;
  durationSec: number;
}

export interface DayTotals extends Totals {
  lastDictationAt: string | null;
}

/** Totals by their day, which is written YYYY-MM-DD. */
export type DayMap = Record<string, DayTotals>;

export interface StoreState {
  version: number;
  /** Past every id that was ever given. */
  nextId: { dictation: number; dictionary: number; expansion: number };
  settings: Record<string, string>;
  globalDictionary: GlobalEntry[];
  /** Like the dictionary and the expansions by ascending id, so the newest is last. */
  dictations: StoredDictation[];
  /** What the dictations that have left the history added to the statistics. */
  archive: { total: Totals; utc: DayMap; local: DayMap };
  dictionary: DictionaryEntry[];
  expansions: Expansion[];
}

const STORE_VERSION = 1;

export function emptyState(): StoreState {
  return {
    version: STORE_VERSION,
    nextId: { dictation: 1, dictionary: 1, expansion: 1 },
    settings: { continuous_dictation: "1" },
    globalDictionary: [],
    dictations: [],
    archive: { total: { dictations: 0, words: 0, durationSec: 0 }, utc: {}, local: {} },
    dictionary: [],
    expansions: [],
  };
}

/** Every row, setting and total that can be read survives, and no id is given a second time. */
export function sanitize(found: Record<string, unknown>): StoreState {
  const fresh = emptyState();
  const texts = Object.entries(fieldsOf(found.settings)).filter(
    (entry): entry is [string, string] => typeof entry[1] === "string",
  );
  const dictations = rowsOf(found.dictations, storedDictation);
  const dictionary = rowsOf(found.dictionary, storedEntry);
  const expansions = rowsOf(found.expansions, storedExpansion);
  const counters = fieldsOf(found.nextId);
  const past = (counter: unknown, rows: { id: number }[]) =>
    Math.max(isId(counter) ? counter : 1, (rows.at(-1)?.id ?? 0) + 1);
  const archive = fieldsOf(found.archive);

  return {
    ...fresh,
    settings: { ...fresh.settings, ...Object.fromEntries(texts) },
    globalDictionary: globalEntries(listOf(found.globalDictionary)),
    dictations,
    archive: {
      total: totalsOf(archive.total),
      utc: cleanDayMap(archive.utc),
      local: cleanDayMap(archive.local),
    },
    dictionary,
    expansions,
    nextId: {
      dictation: past(counters.dictation, dictations),
      dictionary: past(counters.dictionary, dictionary),
      expansion: past(counters.expansion, expansions),
    },
  };
}

/** A number, or the text of one. Anything else counts as 0, so that it can't spoil a total. */
export function looseNumber(value: unknown): number {
  const number = typeof value === "number" || typeof value === "string" ? Number(value) : 0;
  return Number.isFinite(number) ? number : 0;
}

const looseCount = (value: unknown) => Math.max(0, Math.trunc(looseNumber(value)));
const textOr = (value: unknown, other = "") => (typeof value === "string" ? value : other);

function isId(value: unknown): value is number {
  return Number.isSafeInteger(value) && Number(value) > 0;
}

/** The rows that can be read. When two have one id, the first in the file survives. */
function rowsOf<Row extends { id: number }>(
  list: unknown,
  read: (row: Record<string, unknown>, id: number) => Row | null,
): Row[] {
  const rows = new Map<number, Row>();
  for (const record of recordsOf(list)) {
    const row = isId(record.id) && !rows.has(record.id) ? read(record, record.id) : null;
    if (row) rows.set(row.id, row);
  }
  return [...rows.values()].sort((one, other) => one.id - other.id);
}

function storedDictation(row: Record<string, unknown>): StoredDictation | null {
  if (typeof row.created_at !== "string") return null;
  return {
    ...(row as unknown as StoredDictation),
    raw: textOr(row.raw),
    formatted: textOr(row.formatted),
    duration_sec: looseNumber(row.duration_sec),
    words: looseCount(row.words),
  };
}

function storedEntry(row: Record<string, unknown>, id: number): DictionaryEntry | null {
  if (!textOr(row.phrase).trim()) return null;
  return {
    id,
    phrase: textOr(row.phrase),
    replacement: textOr(row.replacement),
    enabled: row.enabled ? 1 : 0,
    created_at: textOr(row.created_at),
    source: textOr(row.source) || "manual",
    pronunciation_aliases: listOf(row.pronunciation_aliases).filter((alias) => typeof alias === "string"),
  };
}

function storedExpansion(row: Record<string, unknown>, id: number): Expansion | null {
  if (!textOr(row.trigger).trim() || !textOr(row.expanded_text)) return null;
  return {
    id,
    trigger: textOr(row.trigger),
    expanded_text: textOr(row.expanded_text),
    enabled: row.enabled ? 1 : 0,
    created_at: textOr(row.created_at),
    source: textOr(row.source) || "manual",
  };
}

function totalsOf(value: unknown): Totals {
  const { dictations, words, durationSec } = fieldsOf(value);
  return {
    dictations: looseCount(dictations),
    words: looseCount(words),
    durationSec: looseNumber(durationSec),
  };
}

function cleanDayMap(map: unknown): DayMap {
  const days = Object.entries(fieldsOf(map)).filter(
    ([day, totals]) => /^\d{4}-\d{2}-\d{2}$/.test(day) && isFields(totals),
  );
  return Object.fromEntries(
    days.map(([day, totals]) => {
      const { lastDictationAt } = fieldsOf(totals);
      return [day, { ...totalsOf(totals), lastDictationAt: textOr(lastDictationAt) || null }];
    }),
  );
}
