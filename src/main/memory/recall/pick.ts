/**
 * Which lessons an agent sees. Words find exact names and meaning finds a paraphrase, so the two rankings are
 * fused. With a message, only lessons that are close enough are sent, so that small talk gets none. A search,
 * which the agent chose to ask, has no such limit.
 */
import type { MemoryRetrieval } from "../../../common/contract/records/chat-message.ts";
import type { Candidate } from "../store/lesson.ts";
import { queryWords, rankerOf, tokenize, tokenMatch } from "./words.ts";

const RRF_K = 60;
const CANDIDATES = 10;
const STRONG_COSINE = 0.7;
const SUPPORTED_COSINE = 0.6;
const SUPPORT_BM25_RANK = 5;
const LEXICAL_MIN_WORDS = 3;
const LEXICAL_MIN_SHARE = 0.4;
const LEXICAL_ONLY_MAX = 3;
const PINNED_MAX = 3;

export interface Query {
  text: string;
  /** Vectors are of unit length. */
  vector?: Float32Array | null;
  /** The stored vectors, by the ids of their lessons. */
  vectors?: ReadonlyMap<string, Float32Array>;
}

export interface PickOptions {
  /** The files that the chat works in. */
  files?: readonly string[];
  limit?: number;
  fileMax?: number;
}

type Selected = MemoryRetrieval["selected"][number];
export type Picked = { entry: Candidate } & Pick<Selected, "reason" | "cosine" | "lexicalRank">;

export function pick(
  pool: readonly Candidate[],
  query: Query,
  { files = [], limit = 5, fileMax = 2 }: PickOptions = {},
): Picked[] {
  const byWords = rank(pool, query);
  const cosines = cosinesOf(pool, query);
  const pinned = pool.filter((entry) => entry.pinned).slice(0, PINNED_MAX);
  const taken = new Map<Candidate, Picked>();
  function take(entry: Candidate, reason: Picked["reason"]): void {
    if (pinned.includes(entry) || taken.has(entry)) return;
    taken.set(entry, {
      entry,
      reason,
      cosine: cosines.get(entry) ?? null,
      lexicalRank: byWords.indexOf(entry) + 1 || null,
    });
  }

  for (const entry of pool.filter(isAboutAny(files)).slice(0, fileMax)) take(entry, "file");
  if (cosines.size === 0) {
    for (const entry of byWords.slice(0, LEXICAL_ONLY_MAX))
      if (sharesEnough(query.text, entry)) take(entry, "words");
  } else {
    const supported = byWords.slice(0, SUPPORT_BM25_RANK);
    for (const entry of fuse([...cosines.keys()], byWords).slice(0, CANDIDATES)) {
      const cosine = cosines.get(entry) ?? 0;
      if (cosine >= STRONG_COSINE) take(entry, "meaning");
      else if (cosine >= SUPPORTED_COSINE && supported.includes(entry)) take(entry, "meaning+words");
    }
  }
  return [
    ...pinned.map((entry): Picked => ({ entry, reason: "pinned", cosine: null, lexicalRank: null })),
    ...[...taken.values()].slice(0, limit),
  ];
}

export function search(pool: readonly Candidate[], query: Query, limit: number): Candidate[] {
  if (!query.text.trim()) return [];
  return fuse(rank(pool, query), [...cosinesOf(pool, query).keys()]).slice(0, limit);
}

/** A lesson's path may be relative where a tool's is absolute, or the other way round, so their tails are compared. */
export function isAboutAny(files: readonly string[]): (entry: Pick<Candidate, "files">) => boolean {
  const touched = files
    .map(plainPath)
    .filter(Boolean)
    .map((path) => `/${path}`);
  return (entry) =>
    touched.length > 0 &&
    entry.files.some((file) => {
      const own = `/${plainPath(file).replace(/\/\*\*$/, "")}`;
      if (own === "/" || own.includes("*")) return false;
      if (/[/\\](?:\*\*)?$/.test(file.trim()))
        return touched.some((path) => path === own || path.includes(`${own}/`));
      return touched.some((path) => path.endsWith(own) || own.endsWith(path));
    });
}

function plainPath(path: string): string {
  return path
    .trim()
    .replaceAll("\\", "/")
    .replaceAll(/^\.?\/|\/+$/g, "");
}

/** The ranker of each list of lessons. One message after another is matched against the same list. */
const rankers = new WeakMap<readonly Candidate[], (query: string) => Candidate[]>();

function rank(pool: readonly Candidate[], { text }: Query): Candidate[] {
  const ranker = rankers.get(pool) ?? rankerOf(pool, lexicalText);
  rankers.set(pool, ranker);
  return ranker(text);
}

function lexicalText({ text, why, area, files }: Candidate): string {
  return `${text} ${why} ${area} ${files.join(" ")}`;
}

/**
 * Whether a lesson has enough of the query's words. Their share tells that, and not the lesson's score, which
 * depends on how many lessons a project has.
 */
function sharesEnough(query: string, entry: Candidate): boolean {
  const wanted = queryWords(query);
  const words = tokenize(lexicalText(entry));
  const shared = wanted.filter((asked) => words.some((word) => tokenMatch(asked, word) > 0)).length;
  const needed = Math.min(LEXICAL_MIN_WORDS, Math.max(2, wanted.length));
  return shared >= needed && shared / wanted.length >= LEXICAL_MIN_SHARE;
}

/** How close each lesson comes to the query in meaning, the closest first. */
function cosinesOf(pool: readonly Candidate[], { vector, vectors }: Query): Map<Candidate, number> {
  const known = pool.flatMap((entry) => {
    const stored = vectors?.get(entry.id);
    return vector && stored ? [[entry, dotProduct(vector, stored)] as const] : [];
  });
  return new Map(known.sort((a, b) => b[1] - a[1]));
}

function dotProduct(one: Float32Array, other: Float32Array): number {
  if (one.length !== other.length) return 0;
  let sum = 0;
  for (let at = 0; at < one.length; at++) sum += one[at]! * other[at]!;
  return sum;
}

/** Joins rankings by reciprocal rank. Among equals, the one of the earlier ranking comes first. */
function fuse(...rankings: Candidate[][]): Candidate[] {
  const scores = new Map<Candidate, number>();
  for (const ranking of rankings)
    for (const [at, entry] of ranking.entries())
      scores.set(entry, (scores.get(entry) ?? 0) + 1 / (RRF_K + at + 1));
  return [...scores].sort((a, b) => b[1] - a[1]).map(([entry]) => entry);
}
