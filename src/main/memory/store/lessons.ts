/** What is asked of a project's lessons. Nothing here rejects: without a usable database the answer is empty. */
import { likeness } from "../recall/words.ts";
import type { Database } from "./database.ts";
import {
  type Candidate,
  embeddingText,
  type Lesson,
  type MemoryEntry,
  type Status,
  textHash,
} from "./lesson.ts";
import {
  activeStamp,
  confirmRow,
  insertRow,
  lessonsDb,
  type Source,
  searchableStamp,
  selectActive,
  selectEntries,
  setRowStatus,
} from "./lessons-table.ts";
import type { MemoryPlace } from "./place.ts";
import { uniqueList } from "./texts.ts";

const DUPLICATE_OVERLAP = 0.8;
const MAX_CANDIDATES = 1000;
const DISPROVED = "disproved";
const MAX_USES_AT_ONCE = 50;

export interface Added {
  id: string;
  /**
   * "confirmed" if the new lesson repeats one in force, and "blocked" if it repeats one that was shown wrong
   * or replaced. `id` is then the id of that one.
   */
  outcome: "added" | "confirmed" | "blocked";
}

export function addEntry(place: MemoryPlace, lesson: Lesson, from: Source): Promise<Added | null> {
  return lessonsDb.add<Added | null>(place, null, (db) => {
    const twin = findTwin(db, lesson, "status IN ('active', 'needs_check') AND kind = ?", lesson.kind);
    if (twin && confirmRow(db, twin.id, from.now)) return { id: twin.id, outcome: "confirmed" };
    const retired = findTwin(db, lesson, "status IN ('archived', 'superseded')");
    const isWrong = retired?.status === "superseded" || retired?.statusNote.startsWith(DISPROVED);
    if (retired && isWrong) return { id: retired.id, outcome: "blocked" };
    return { id: insertRow(db, lesson, from), outcome: "added" };
  });
}

/**
 * Changes the lessons as the user has changed the lines of the notes: all at once, or none. A typed line
 * becomes a lesson in the user's own words, even if an agent once concluded otherwise.
 */
export function followNotes(
  place: MemoryPlace,
  { deleted, typed }: { deleted: string[]; typed: Lesson[] },
  now: number,
): Promise<boolean> {
  return lessonsDb.add(place, false, (db) => {
    const standing = selectEntries(db, "status IN ('active', 'needs_check', 'legacy')");
    const isDeleted = ({ text }: Lesson) => deleted.includes(text);
    for (const { id } of standing.filter(isDeleted))
      setRowStatus(db, id, "archived", "removed by the user", now);
    // After a save that failed half-way, the same lines come again. They must not become lessons twice.
    const told = standing.filter((entry) => entry.source === "user" && !isDeleted(entry));
    for (const lesson of typed)
      if (!told.some(({ text }) => text === lesson.text)) insertRow(db, lesson, { source: "user", now });
    return true;
  });
}

/** Answers the new lesson's id, or an empty text. */
export function supersedeEntry(
  place: MemoryPlace,
  oldId: string,
  lesson: Lesson,
  from: Source,
): Promise<string> {
  return lessonsDb.add(place, "", (db) => {
    const id = insertRow(db, lesson, from);
    db.prepare(
      "UPDATE entries SET status = 'superseded', superseded_by = ?, updated_at = ? WHERE id = ?",
    ).run(id, from.now, oldId);
    return id;
  });
}

export function confirmEntry(place: MemoryPlace, id: string, now: number): Promise<boolean> {
  return lessonsDb.change(place, false, (db) => confirmRow(db, id, now));
}

export function setStatus(
  place: MemoryPlace,
  id: string,
  status: Status,
  note: string,
  now: number,
): Promise<boolean> {
  return lessonsDb.change(place, false, (db) => setRowStatus(db, id, status, note, now));
}

export function disproveEntry(place: MemoryPlace, id: string, note: string, now: number): Promise<boolean> {
  return setStatus(place, id, "archived", `${DISPROVED}: ${note}`, now);
}

export function pinEntry(place: MemoryPlace, id: string, pinned: boolean): Promise<boolean> {
  return lessonsDb.change(
    place,
    false,
    (db) => db.prepare("UPDATE entries SET pinned = ? WHERE id = ?").run(Number(pinned), id).changes > 0,
  );
}

export function getEntry(place: MemoryPlace, id: string): Promise<MemoryEntry | undefined> {
  return lessonsDb.read(place, undefined, (db) => selectEntries(db, "id = ?", id)[0]);
}

/** Pinned ones first, then the newest. */
export function listEntries(
  place: MemoryPlace,
  statuses: readonly Status[],
  limit: number,
): Promise<MemoryEntry[]> {
  const chosen = `status IN (${statuses.map(() => "?")}) ORDER BY pinned DESC, updated_at DESC LIMIT ?`;
  return lessonsDb.read(place, [], (db) => selectEntries(db, chosen, ...statuses, limit));
}

/** The lessons that were last found active, by memory folder. */
const lastActive = new Map<string, { stamp: string; entries: readonly Candidate[] }>();

/** The lessons that may be sent unasked, in the same order. While none changes, it is the very same list. */
export function activeEntries(place: MemoryPlace): Promise<readonly Candidate[]> {
  return lessonsDb.read(place, [], (db) => {
    const stamp = activeStamp(db);
    const last = lastActive.get(place.folder);
    const entries = last?.stamp === stamp ? last.entries : selectActive(db, MAX_CANDIDATES);
    lastActive.set(place.folder, { stamp, entries });
    return entries;
  });
}

export function counts(place: MemoryPlace): Promise<Partial<Record<Status, number>>> {
  return lessonsDb.read(place, {}, (db) => {
    const rows = db.prepare("SELECT status, count(*) AS count FROM entries GROUP BY status").all();
    return Object.fromEntries(rows.map(({ status, count }) => [status, count]));
  });
}

/** Notes that an agent was told these lessons. Unused ones are archived after a while. */
export async function recordUse(place: MemoryPlace, ids: string[], now: number): Promise<void> {
  if (ids.length === 0) return;
  await lessonsDb.change(place, undefined, (db) => {
    const use = db.prepare("UPDATE entries SET uses = uses + 1, used_at = ? WHERE id = ?");
    for (const id of uniqueList(ids, MAX_USES_AT_ONCE)) use.run(now, id);
  });
}

export interface Passage {
  id: string;
  text: string;
}

/** The lessons that were last found to have all their vectors, by memory folder and model. */
const lastComplete = new Map<string, string>();

/**
 * The lessons without a vector of their present text, those that are sent soonest first. This is asked after
 * each turn, so the lessons are read only if one has changed since all had their vectors.
 */
export function missingVectors(place: MemoryPlace, model: string, limit: number): Promise<Passage[]> {
  return lessonsDb.read(place, [], (db) => {
    const key = JSON.stringify([place.folder, model]);
    const stamp = searchableStamp(db);
    if (lastComplete.get(key) === stamp) return [];
    const rows = db.prepare("SELECT entry_id, text_hash FROM vectors WHERE model = ?").all(model);
    const hashes = new Map(rows.map((row) => [row.entry_id, row.text_hash]));
    const searchable = `status IN ('active', 'needs_check', 'legacy')
      ORDER BY status = 'active' DESC, status = 'needs_check' DESC, updated_at DESC`;
    const missing = selectEntries(db, searchable)
      .map((entry) => ({ id: entry.id, text: embeddingText(entry) }))
      .filter(({ id, text }) => hashes.get(id) !== textHash(text));
    if (missing.length === 0) lastComplete.set(key, stamp);
    return missing.slice(0, limit);
  });
}

export function setVectors(
  place: MemoryPlace,
  model: string,
  made: (Passage & { vector: Float32Array })[],
): Promise<boolean> {
  return lessonsDb.change(place, false, (db) => {
    const put = db.prepare(
      "INSERT OR REPLACE INTO vectors (entry_id, model, text_hash, vector) VALUES (?, ?, ?, ?)",
    );
    for (const { id, text, vector } of made) put.run(id, model, textHash(text), vector);
    return true;
  });
}

export function vectorsFor(place: MemoryPlace, model: string): Promise<Map<string, Float32Array>> {
  return lessonsDb.read(place, new Map(), (db) => {
    const vectors = new Map<string, Float32Array>();
    for (const { entry_id, vector } of db
      .prepare("SELECT entry_id, vector FROM vectors WHERE model = ?")
      .all(model))
      if (vector instanceof Uint8Array && vector.length % 4 === 0)
        vectors.set(String(entry_id), new Float32Array(vector.buffer, vector.byteOffset, vector.length / 4));
    return vectors;
  });
}

function findTwin(
  db: Database,
  { text }: Lesson,
  condition: string,
  ...values: string[]
): MemoryEntry | undefined {
  const scored = selectEntries(db, condition, ...values).map((entry) => ({
    entry,
    score: likeness(entry.text, text),
  }));
  return scored.filter(({ score }) => score >= DUPLICATE_OVERLAP).sort((a, b) => b.score - a.score)[0]?.entry;
}
