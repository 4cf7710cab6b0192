/**
 * The SQLite files of a project's memory, which the app and the agents' commands open at the same time. Each piece of
 * work is one transaction on a connection of its own. SQLite's own wait for a lock would stop the main process, so a
 * piece that meets a lock is undone and tried again a moment later.
 */
import { existsSync, mkdirSync } from "node:fs";
import type { DatabaseSync } from "node:sqlite";
import { setTimeout as pause } from "node:timers/promises";
import { fieldsOf, numberOf } from "../../rules/loose-json.ts";
import { fileIn, type MemoryPlace } from "./place.ts";

const BUSY_TIMEOUT_MS = 4000;
const RETRY_MS = 20;
/** SQLITE_BUSY, SQLITE_LOCKED and SQLITE_PROTOCOL. */
const LOCK_CODES = [5, 6, 15];
/** SQLITE_FULL, whose own words blame the database too. */
const FULL_CODE = 13;
const SIDE_FILES = ["-wal", "-shm", "-journal"];

export type Database = DatabaseSync;
type Work<Value> = (db: Database) => Value;

export interface DatabaseKind {
  name: string;
  /** Makes whatever is missing. Empty for a file that serves only as a lock. */
  schema: string;
}

/** None of the three rejects: a database that is missing, damaged or locked for too long answers the fallback. */
export function databaseOf(kind: DatabaseKind) {
  const opening =
    (begin: string, creates: boolean) =>
    async <Value>(place: MemoryPlace, fallback: Value, work: Work<Value>): Promise<Value> => {
      try {
        if (!creates && !existsSync(fileIn(place, kind.name))) return fallback;
        return await transact(place, kind, work, begin);
      } catch {
        return fallback;
      }
    };
  return {
    read: opening("BEGIN", false),
    change: opening("BEGIN IMMEDIATE", false),
    /** The only one that makes the file. */
    add: opening("BEGIN IMMEDIATE", true),
  };
}

/** Holds the file's write lock during the work. The system lets go of it when a process dies. */
export async function transact<Value>(
  place: MemoryPlace,
  kind: DatabaseKind,
  work: Work<Value>,
  begin = "BEGIN IMMEDIATE",
): Promise<Value> {
  const { DatabaseSync } = process.getBuiltinModule("node:sqlite");
  const file = fileIn(place, kind.name);
  for (const ending of SIDE_FILES) fileIn(place, kind.name + ending);
  mkdirSync(place.folder, { recursive: true });

  const deadline = performance.now() + BUSY_TIMEOUT_MS;
  for (;;) {
    const db = new DatabaseSync(file);
    try {
      if (kind.schema) prepare(db, kind.schema);
      db.exec(begin);
      const value = work(db);
      db.exec(kind.schema ? "COMMIT" : "ROLLBACK");
      return value;
    } catch (error) {
      const code = numberOf(fieldsOf(error).errcode) & 0xff;
      if (code === FULL_CODE) throw new Error("The disk is full.", { cause: error });
      const isLocked = LOCK_CODES.includes(code);
      if (!isLocked || performance.now() > deadline) throw error;
    } finally {
      db.close();
    }
    await pause(Math.random() * RETRY_MS);
  }
}

function prepare(db: Database, schema: string): void {
  // A stranger's view or trigger would run inside our statements, and need never end.
  const own = schema.replaceAll(" IF NOT EXISTS", "");
  const programs = db.prepare("SELECT sql FROM sqlite_schema WHERE type IN ('view', 'trigger')").all();
  if (programs.some(({ sql }) => !own.includes(String(sql))))
    throw new Error("This is not Tamsel's database.");
  db.exec("PRAGMA trusted_schema = OFF; PRAGMA journal_mode = WAL; PRAGMA synchronous = NORMAL");
  if (db.prepare("PRAGMA user_version").get()?.user_version === 0)
    db.exec(`BEGIN IMMEDIATE; ${schema}; PRAGMA user_version = 1; COMMIT`);
}
