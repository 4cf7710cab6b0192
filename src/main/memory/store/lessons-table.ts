/** The database of a project's lessons, and the steps that are taken inside one transaction of it. No row is ever deleted. */
import { randomBytes } from "node:crypto";
import type { SQLInputValue } from "node:sqlite";
import { parseJson } from "../../../common/rules/loose-json.ts";
import { type Database, databaseOf } from "./database.ts";
import type { Candidate, Lesson, MemoryEntry, Status } from "./lesson.ts";
import { shortLine, uniqueList } from "./texts.ts";

const MAX_NOTE = 300;
const SHORT_ID_TRIES = 20;

export const lessonsDb = databaseOf({
  name: "memory.db",
  schema: `
    CREATE TABLE IF NOT EXISTS entries (
      id TEXT PRIMARY KEY, kind TEXT NOT NULL, text TEXT NOT NULL,
      why TEXT NOT NULL DEFAULT '', proof TEXT NOT NULL DEFAULT '', guard TEXT NOT NULL DEFAULT '',
      files TEXT NOT NULL DEFAULT '[]', area TEXT NOT NULL DEFAULT '',
      status TEXT NOT NULL DEFAULT 'active', status_note TEXT NOT NULL DEFAULT '',
      source TEXT NOT NULL DEFAULT '', source_chat TEXT NOT NULL DEFAULT '', source_agent TEXT NOT NULL DEFAULT '',
      created_at INTEGER NOT NULL, updated_at INTEGER NOT NULL,
      confirmed_at INTEGER NOT NULL DEFAULT 0, confirmations INTEGER NOT NULL DEFAULT 0,
      uses INTEGER NOT NULL DEFAULT 0, used_at INTEGER NOT NULL DEFAULT 0, pinned INTEGER NOT NULL DEFAULT 0,
      superseded_by TEXT NOT NULL DEFAULT '', legacy_ref TEXT NOT NULL DEFAULT ''
    );
    CREATE INDEX IF NOT EXISTS entries_status ON entries(status, updated_at DESC);
    CREATE TABLE IF NOT EXISTS vectors (
      entry_id TEXT NOT NULL, model TEXT NOT NULL, text_hash TEXT NOT NULL, vector BLOB NOT NULL,
      PRIMARY KEY (entry_id, model)
    );
    CREATE TABLE IF NOT EXISTS meta (key TEXT PRIMARY KEY, value TEXT NOT NULL)`,
});

/** Who stores a lesson, and when. */
export interface Source {
  source: "agent" | "extractor" | "review" | "legacy" | "user";
  now: number;
  chatId?: string;
  agentName?: string;
}

/** `condition` is the code's own text. Whatever comes from outside goes into `values`. */
export function selectEntries(db: Database, condition: string, ...values: SQLInputValue[]): MemoryEntry[] {
  const select =
    db.prepare(`SELECT id, kind, text, why, proof, guard, files, area, status, status_note AS statusNote,
    source, source_chat AS sourceChat, source_agent AS sourceAgent, created_at AS createdAt, updated_at AS updatedAt,
    confirmed_at AS confirmedAt, confirmations, uses, used_at AS usedAt, pinned, superseded_by AS supersededBy,
    legacy_ref AS legacyRef FROM entries WHERE ${condition}`);
  return select.all(...values).map((row) => decoded(row) as MemoryEntry);
}

/** A send may read a thousand of these, so it takes only the columns that a pick needs. */
export function selectActive(db: Database, limit: number): Candidate[] {
  const select = db.prepare(`SELECT id, kind, status, text, why, guard, files, area, pinned FROM entries
    WHERE status = 'active' ORDER BY pinned DESC, updated_at DESC LIMIT ?`);
  return select.all(limit).map((row) => decoded(row) as Candidate);
}

/** Changes whenever `selectActive` would answer otherwise: every change but a pin or a use moves a lesson's time. */
export function activeStamp(db: Database): string {
  const stamp = db.prepare(
    `SELECT group_concat(id || pinned || updated_at) AS stamp FROM entries WHERE status = 'active'`,
  );
  return String(stamp.get()?.stamp);
}

/** Changes whenever a lesson that a search may find is added, or has another text. */
export function searchableStamp(db: Database): string {
  const stamp = db.prepare(`SELECT count(*) || ' ' || max(updated_at) AS stamp FROM entries
    WHERE status IN ('active', 'needs_check', 'legacy')`);
  return String(stamp.get()?.stamp);
}

function decoded(row: Record<string, unknown>): object {
  const files = row.files === "[]" ? [] : uniqueList(parseJson(String(row.files)));
  return Object.assign(row, { files, pinned: Boolean(row.pinned) });
}

/** Answers the new id. A lesson with a `legacyRef` is stored as old and unchecked. */
export function insertRow(db: Database, lesson: Lesson, from: Source, legacyRef = ""): string {
  const { kind, text, why, proof, guard, files, area } = lesson;
  const { source, now, chatId = "", agentName = "" } = from;
  const id = newId(db);
  const [status, confirmedAt, confirmations] = legacyRef ? ["legacy", 0, 0] : ["active", now, 1];
  db.prepare(
    `INSERT INTO entries (id, kind, text, why, proof, guard, files, area, status, source, source_chat, source_agent,
       created_at, updated_at, confirmed_at, confirmations, legacy_ref)
     VALUES (:id, :kind, :text, :why, :proof, :guard, :files, :area, :status, :source, :chatId, :agentName,
       :now, :now, :confirmedAt, :confirmations, :legacyRef)`,
  ).run({
    id,
    kind,
    text,
    why,
    proof,
    guard,
    files: JSON.stringify(files),
    area,
    status,
    source,
    chatId,
    agentName,
    now,
    confirmedAt,
    confirmations,
    legacyRef,
  });
  return id;
}

/** Confirms a lesson. A doubted one is in force again; one that was archived or replaced stays out. */
export function confirmRow(db: Database, id: string, now: number): boolean {
  const confirm = db.prepare(`UPDATE entries
    SET confirmations = confirmations + 1, confirmed_at = :now, updated_at = :now,
      status_note = iif(status = 'needs_check', '', status_note), status = iif(status = 'needs_check', 'active', status)
    WHERE id = :id`);
  return confirm.run({ id, now }).changes > 0;
}

export function setRowStatus(db: Database, id: string, status: Status, note: string, now: number): boolean {
  const update = db.prepare("UPDATE entries SET status = ?, status_note = ?, updated_at = ? WHERE id = ?");
  return update.run(status, shortLine(note, MAX_NOTE), now, id).changes > 0;
}

/** Makes the last need of each lesson later by `ms`, but not later than now. */
export function putOffUse(db: Database, ms: number, now: number): void {
  const later = "UPDATE entries SET used_at = min(?, max(used_at, confirmed_at, created_at) + ?)";
  db.prepare(later).run(now, ms);
}

export function getMeta(db: Database, key: string): unknown {
  return db.prepare("SELECT value FROM meta WHERE key = ?").get(key)?.value;
}

export const hasMeta = (db: Database, key: string) => getMeta(db, key) !== undefined;

export function setMeta(db: Database, key: string, value: string): void {
  db.prepare("INSERT OR REPLACE INTO meta (key, value) VALUES (?, ?)").run(key, value);
}

/** Short enough for an agent to type. */
function newId(db: Database): string {
  const taken = db.prepare("SELECT 1 FROM entries WHERE id = ?");
  for (let tries = 0; tries < SHORT_ID_TRIES; tries++) {
    const id = `m-${randomBytes(3).toString("hex").slice(0, 5)}`;
    if (!taken.get(id)) return id;
  }
  return `m-${randomBytes(6).toString("hex")}`;
}
