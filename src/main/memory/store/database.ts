/**
 * The SQLite files of a project's memory, which the app and the agents' commands open at the same time. Each piece of
 * work is one transaction on a connection of its own. SQLite's own wait for a lock would stop the main process, so a
 * piece that meets a lock is undone and tried again a moment later.
 */

import { existsSync, statSync } from "node:fs";
import { dirname } from "node:path";
import type { DatabaseSync } from "node:sqlite";
import { setTimeout as pause } from "node:timers/promises";
import { pathToFileURL } from "node:url";
import { fieldsOf, numberOf } from "../../../common/rules/loose-json.ts";
import { hideStateFolder } from "../../base/files/hide-folder.ts";
import { makeFolderWithin, setAside } from "../../base/files/whole-file.ts";
import { fileIn, type MemoryPlace } from "./place.ts";

const BUSY_TIMEOUT_MS = 4000;
const RETRY_MS = 20;
/** SQLITE_BUSY, SQLITE_LOCKED and SQLITE_PROTOCOL. */
const LOCK_CODES = [5, 6, 15];
/** SQLITE_FULL. SQLite's own message says that the database may be full as well as the disk. */
const FULL_CODE = 13;
/** SQLITE_CORRUPT and SQLITE_NOTADB. A file that is locked, or that the disk refuses, gives others. */
const DAMAGE_CODES = [11, 26];
/**
 * SQLITE_READONLY, SQLITE_IOERR and SQLITE_CANTOPEN. Even a read fails with these when SQLite can't write
 * beside the file.
 */
const UNWRITABLE_CODES = [8, 10, 14];
const SIDE_FILES = ["-wal", "-shm", "-journal"];

export type Database = DatabaseSync;
type Work<Value> = (db: Database) => Value;

export interface DatabaseKind {
  name: string;
  /** Makes whatever is missing. Empty for a file that serves only as a lock. */
  schema: string;
}

/**
 * The lock for changes of the folder's other files. SQLite's locks end with the process that holds them, and
 * they work inside an agent's sandbox.
 */
export const FOLDER_LOCK: DatabaseKind = { name: "notes.lock", schema: "" };

/** None of the three rejects: a database that is missing, damaged or locked for too long answers the fallback. */
export function databaseOf(kind: DatabaseKind) {
  const opening =
    (attempt: <Value>(place: MemoryPlace, work: Work<Value>) => Promise<Value>, creates = false) =>
    async <Value>(place: MemoryPlace, fallback: Value, work: Work<Value>): Promise<Value> => {
      try {
        if (!creates && !existsSync(fileIn(place, kind.name))) return fallback;
        return await attempt(place, work);
      } catch {
        return fallback;
      }
    };
  return {
    read: opening(async (place, work) => {
      try {
        return await transact(place, kind, work, "BEGIN");
      } catch (error) {
        if (!UNWRITABLE_CODES.includes(sqliteCode(error))) throw error;
        return readAlone(place, kind, work);
      }
    }),
    change: opening((place, work) => transact(place, kind, work)),
    /** The only one that makes the file, also in place of a damaged one. */
    add: opening(async (place, work) => {
      const opened = inodeOf(place, kind);
      try {
        return await transact(place, kind, work);
      } catch (error) {
        if (!DAMAGE_CODES.includes(sqliteCode(error))) throw error;
        await setDamagedAside(place, kind, opened);
        return transact(place, kind, work);
      }
    }, true),
  };
}

/** Moves a damaged database aside. If another process has done so already, the file is new, and stays. */
async function setDamagedAside(place: MemoryPlace, kind: DatabaseKind, damaged: number): Promise<void> {
  await transact(place, FOLDER_LOCK, () => {
    if (inodeOf(place, kind) !== damaged) return;
    const now = Date.now();
    // The files beside the old database go too, or SQLite would take them for the new one's.
    for (const ending of [...SIDE_FILES, ""]) {
      const file = fileIn(place, kind.name + ending);
      if (existsSync(file)) setAside(file, now);
    }
  });
}

const inodeOf = (place: MemoryPlace, { name }: DatabaseKind) =>
  statSync(fileIn(place, name), { throwIfNoEntry: false })?.ino ?? 0;

/**
 * Reads a database where nothing can be written, as on a full disk. A usual read makes files beside the
 * database. This one makes none and takes no lock, so it refuses a database that still has changes in such
 * files.
 */
function readAlone<Value>(place: MemoryPlace, kind: DatabaseKind, work: Work<Value>): Value {
  const sizeOf = (ending: string) =>
    statSync(fileIn(place, kind.name + ending), { throwIfNoEntry: false })?.size ?? 0;
  if (sizeOf("-wal") + sizeOf("-journal") > 0) throw new Error("Somebody else is writing.");
  const { DatabaseSync } = process.getBuiltinModule("node:sqlite");
  const address = pathToFileURL(fileIn(place, kind.name));
  address.search = "immutable=1";
  const db = new DatabaseSync(address, { readOnly: true });
  try {
    refuseForeign(db, kind.schema);
    return work(db);
  } finally {
    db.close();
  }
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
  makeFolderWithin(place.repoPath, place.folder);
  hideStateFolder(dirname(place.folder));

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
      const code = sqliteCode(error);
      if (code === FULL_CODE) throw new Error("The disk is full.", { cause: error });
      const isLocked = LOCK_CODES.includes(code);
      if (!isLocked || performance.now() > deadline) throw error;
    } finally {
      db.close();
    }
    await pause(Math.random() * RETRY_MS);
  }
}

/** SQLite's code for a failure, without the bits that tell its finer kind. 0 for any other failure. */
const sqliteCode = (error: unknown) => numberOf(fieldsOf(error).errcode) & 0xff;

/**
 * Refuses a database with views or triggers that aren't ours. They would run inside our statements, and need
 * never end.
 */
function refuseForeign(db: Database, schema: string): void {
  const own = schema.replaceAll(" IF NOT EXISTS", "");
  const programs = db.prepare("SELECT sql FROM sqlite_schema WHERE type IN ('view', 'trigger')").all();
  if (programs.some(({ sql }) => !own.includes(String(sql))))
    throw new Error("This is not Tamsel's database.");
  db.exec("PRAGMA trusted_schema = OFF");
}

function prepare(db: Database, schema: string): void {
  refuseForeign(db, schema);
  db.exec("PRAGMA journal_mode = WAL; PRAGMA synchronous = NORMAL");
  if (db.prepare("PRAGMA user_version").get()?.user_version === 0)
    db.exec(`BEGIN IMMEDIATE; ${schema}; PRAGMA user_version = 1; COMMIT`);
}
