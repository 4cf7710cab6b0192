/** Finding what the user's own words name: a chat, a project, an option, a tab. */
import { normalise, wordsOf } from "./normal-form.ts";

export interface Named {
  /** Words that are exactly the id find it too. */
  id?: string;
  name: string;
  agent?: string;
  project?: string;
}

export type Match<T> = { ok: true; chat: T } | { ok: false; error: string; matches: string[] };

/** Words that say that something is named, but not what. */
const FILLERS = new Set("the a an chat one to in on about please open switch go that this my".split(" "));
const PREFIX_CHARS = 4;
const MOST_NAMES = 10;
const MOST_CANDIDATES = 6;

/** Neither place nor age decides between entries that fit equally well: the user is asked. */
export function findChat<T extends Named>(entries: readonly T[], said: string): Match<T> {
  const query = String(said ?? "").trim();
  if (!query) return { ok: false, error: "No chat was named.", matches: [] };
  const spoken = normalise(query);
  const exact =
    entries.find(({ id }) => id === query) ??
    only(entries, ({ name }) => name.trim() === query) ??
    (spoken && only(entries, ({ name }) => normalise(name) === spoken));
  if (exact) return { ok: true, chat: exact };

  const none = `No chat matches "${query}".`;
  const words = nameWords(query);
  if (words.length === 0) return { ok: false, error: none, matches: [] };
  const scores = entries.map((entry) => score(entry, words, spoken));
  const best = Math.max(0, ...scores);
  if (best === 0) return { ok: false, error: none, matches: namesOf(entries.slice(0, MOST_NAMES)) };
  const found = entries.filter((_, at) => scores[at] === best);
  if (found.length === 1) return { ok: true, chat: found[0]! };
  const error = `More than one chat matches "${query}". Ask the user which one.`;
  return { ok: false, error, matches: namesOf(found.slice(0, MOST_CANDIDATES)) };
}

function only<T>(entries: readonly T[], fits: (entry: T) => boolean): T | undefined {
  const found = entries.filter(fits);
  return found.length === 1 ? found[0] : undefined;
}

function namesOf(entries: readonly Named[]): string[] {
  return entries.map(({ name }) => name);
}

function nameWords(text: string): string[] {
  return wordsOf(text).filter((word) => !FILLERS.has(word));
}

/** A word of the name counts in full, one of the model or the project by half. The whole phrase decides a tie. */
function score({ name, agent = "", project = "" }: Named, words: string[], phrase: string): number {
  const own = nameWords(name);
  const around = nameWords(`${agent} ${project}`);
  const hits = words.map((word) => (isAmong(word, own) ? 1 : isAmong(word, around) ? 0.5 : 0));
  return hits.reduce((sum: number, hit) => sum + hit, normalise(name).includes(phrase) ? 0.25 : 0);
}

function isAmong(word: string, names: string[]): boolean {
  const isLong = (text: string) => [...text].length >= PREFIX_CHARS;
  return names.some(
    (name) =>
      name === word || (isLong(word) && isLong(name) && (name.startsWith(word) || word.startsWith(name))),
  );
}
