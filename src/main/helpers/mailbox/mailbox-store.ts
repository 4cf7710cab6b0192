/**
 * The notes for helpers, and how far each has got. A note is on disk before anything is sent, and is marked before each
 * try. One whose try was cut short may have arrived, so only the user has it sent again.
 */
import { chmodSync, mkdirSync } from "node:fs";
import { dirname } from "node:path";
import type { DatabaseSync, SQLInputValue } from "node:sqlite";
import type { MessageAddress } from "../../../common/contract/chats.ts";
import type { MailboxMessage, RelayLine } from "../../../common/contract/records/chat-work.ts";
import type { Clock } from "../../base/clock.ts";
import { setAside } from "../../base/files/whole-file.ts";

export interface MailboxTarget extends MessageAddress {
  /** The id under which lists show the helper. */
  key: string;
  taskId: string;
  cli: string;
  name: string;
  /** The main agent's session and login when the helper was first seen. */
  parentSession: string;
  accountId: string;
}

/** `messageId` is the helper's row, not the note. */
export type ClaimedNote = Omit<MailboxMessage, "messageId"> & Omit<MailboxTarget, "key">;

export interface Outcome {
  /** `waiting`: the chat is busy. `retry`: it turned the note away, which is tried only so often. */
  status: "delivered" | "waiting" | "retry" | "failed" | "uncertain";
  error?: string;
  receipt?: string;
}

export const UNCONFIRMED = "Tamsel closed before delivery was confirmed. Resending could repeat the work.";

const NOTE_CHARS = 32_000;
const RETRY_AFTER_MS = [5000, 30_000, 120_000];
const BUSY_RETRY_MS = 2000;
const LONGEST_RETRY_MS = Math.max(...RETRY_AFTER_MS);

const SETTINGS = `
  PRAGMA foreign_keys = ON;
  PRAGMA journal_mode = WAL;
  PRAGMA synchronous = FULL;
  PRAGMA busy_timeout = 4000;
  PRAGMA secure_delete = ON;
`;
const TABLES = `
  CREATE TABLE IF NOT EXISTS targets (
    key TEXT PRIMARY KEY, repoPath TEXT NOT NULL, chatId TEXT NOT NULL, messageId TEXT NOT NULL,
    taskId TEXT NOT NULL, cli TEXT NOT NULL, name TEXT NOT NULL,
    UNIQUE (repoPath, chatId, messageId)
  );
  CREATE TABLE IF NOT EXISTS messages (
    seq INTEGER PRIMARY KEY AUTOINCREMENT, id TEXT UNIQUE NOT NULL,
    target TEXT NOT NULL REFERENCES targets (key), text TEXT NOT NULL,
    status TEXT NOT NULL DEFAULT 'waiting', attempts INTEGER NOT NULL DEFAULT 0, nextAt INTEGER NOT NULL DEFAULT 0,
    createdAt INTEGER NOT NULL, updatedAt INTEGER NOT NULL,
    error TEXT NOT NULL DEFAULT '', receipt TEXT NOT NULL DEFAULT ''
  );
  CREATE INDEX IF NOT EXISTS mailbox_order ON messages (target, seq);
`;
/** Columns that came later. An older file gains those that it lacks. */
const LATER_COLUMNS = [
  ["targets", "parentSession", "TEXT NOT NULL DEFAULT ''"],
  ["targets", "accountId", "TEXT NOT NULL DEFAULT ''"],
  ["messages", "origin", "TEXT NOT NULL DEFAULT 'panel'"],
  ["messages", "turnMessageId", "TEXT NOT NULL DEFAULT ''"],
] as const;

export type MailboxStore = ReturnType<typeof createMailboxStore>;

export function createMailboxStore(
  file: string,
  { clock, onChange }: { clock: Clock; onChange(address: MessageAddress): void },
) {
  const db = open(file);
  const all = <Row>(sql: string, ...values: SQLInputValue[]) =>
    db
      .prepare(sql)
      .all(...values)
      .map((row) => ({ ...row }) as Row);
  const one = <Row>(sql: string, ...values: SQLInputValue[]) => all<Row>(sql, ...values)[0];
  const change = (sql: string, ...values: SQLInputValue[]) => db.prepare(sql).run(...values).changes;

  const get = (id: string) => one<MailboxMessage>("SELECT * FROM messages WHERE id = ?", id);
  const hasTarget = (key: string) => one("SELECT key FROM targets WHERE key = ?", key) !== undefined;

  function tell(key: string): void {
    const address = one<MessageAddress>("SELECT repoPath, chatId, messageId FROM targets WHERE key = ?", key);
    if (address) onChange(address);
  }

  function checkedId(id: string): string {
    if (!/^[\da-z-]{8,80}$/i.test(id)) throw new Error("A message ID is required.");
    return id;
  }

  function checkTarget(key: string): void {
    if (!hasTarget(key)) throw new Error("This helper has no delivery address yet.");
  }

  return {
    get,
    list: (key: string) => all<MailboxMessage>("SELECT * FROM messages WHERE target = ? ORDER BY seq", key),
    target: ({ repoPath, chatId, messageId }: MessageAddress) =>
      one<MailboxTarget>(
        "SELECT * FROM targets WHERE repoPath = ? AND chatId = ? AND messageId = ?",
        repoPath,
        chatId,
        messageId,
      ),
    targetByTask: (chatId: string, taskId: string) =>
      one<MailboxTarget>(
        "SELECT * FROM targets WHERE chatId = ? AND taskId = ? ORDER BY rowid LIMIT 1",
        chatId,
        taskId,
      ),

    /** Marks the notes that were being sent when the app closed. They may have arrived. */
    recover(): void {
      const cut = all<{ target: string }>("SELECT DISTINCT target FROM messages WHERE status = 'sending'");
      change(
        "UPDATE messages SET status = 'uncertain', error = ?, updatedAt = ? WHERE status = 'sending'",
        UNCONFIRMED,
        clock.now(),
      );
      for (const { target } of cut) tell(target);
    },

    /** Saves a helper's address. Of one that is known, only the name and the row are updated. */
    register(target: MailboxTarget): void {
      const { key, repoPath, chatId, messageId, taskId, cli, name, parentSession, accountId } = target;
      if (!key || !messageId || !taskId) return;
      const changed = hasTarget(key)
        ? change(
            "UPDATE OR IGNORE targets SET name = ?1, messageId = ?2 WHERE key = ?3 AND (name <> ?1 OR messageId <> ?2)",
            name,
            messageId,
            key,
          )
        : change(
            "INSERT OR IGNORE INTO targets (key, repoPath, chatId, messageId, taskId, cli, name, parentSession, accountId) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)",
            key,
            repoPath,
            chatId,
            messageId,
            taskId,
            cli,
            name,
            parentSession,
            accountId,
          );
      if (changed) tell(key);
    },

    /** Adds a note. The same id with the same words is the same note again, whose first answer was lost. */
    enqueue(key: string, id: string, given: string): void {
      const text = given.trim();
      checkedId(id);
      if (!text || text.length > NOTE_CHARS) throw new Error("Write a message of up to 32,000 characters.");
      checkTarget(key);
      const known = get(id);
      if (known && (known.target !== key || known.text !== text))
        throw new Error("This message ID was already used.");
      if (known) return;
      const now = clock.now();
      change(
        "INSERT INTO messages (id, target, text, createdAt, updatedAt) VALUES (?, ?, ?, ?, ?)",
        id,
        key,
        text,
        now,
        now,
      );
      tell(key);
    },

    /** A note that the main agent has sent by itself. */
    recordMain(
      key: string,
      id: string,
      note: { text: string; turnMessageId: string } & Outcome & { status: "delivered" | "uncertain" },
    ): void {
      checkTarget(key);
      if (get(checkedId(id))) return;
      const { text, status, error = "", receipt = "", turnMessageId } = note;
      const now = clock.now();
      change(
        "INSERT INTO messages (id, target, text, status, error, receipt, origin, turnMessageId, createdAt, updatedAt) VALUES (?, ?, ?, ?, ?, ?, 'main', ?, ?, ?)",
        id,
        key,
        text.trim().slice(0, NOTE_CHARS),
        status,
        error,
        receipt,
        turnMessageId,
        now,
        now,
      );
      tell(key);
    },

    relayLines({ repoPath, chatId }: { repoPath: string; chatId: string }): RelayLine[] {
      const notes = all<MailboxMessage & { name: string; messageId: string }>(
        "SELECT messages.*, name, messageId FROM messages JOIN targets ON key = target WHERE repoPath = ? AND chatId = ? AND origin = 'main' AND status <> 'dismissed' ORDER BY seq",
        repoPath,
        chatId,
      );
      return notes.map(({ id, turnMessageId, name, messageId, status, text, createdAt }) => ({
        id,
        messageId: turnMessageId,
        helperName: name,
        helperMessageId: messageId,
        text,
        state: status === "delivered" ? "delivered" : "unknown",
        textKnown: text !== "",
        at: createdAt,
      }));
    },

    /** Whether any note of the user's still waits to be sent. */
    isAnyWaiting: () =>
      one("SELECT id FROM messages WHERE status = 'waiting' AND origin = 'panel' LIMIT 1") !== undefined,

    /** The next note that may go, marked as on its way. A helper's notes go one at a time, in their order. */
    claim(): ClaimedNote | undefined {
      const now = clock.now();
      db.exec("BEGIN IMMEDIATE");
      try {
        // A wait that seems longer than the longest means that the clock was set back.
        const note = one<ClaimedNote>(
          `SELECT messages.*, repoPath, chatId, messageId, taskId, cli, name, parentSession, accountId
           FROM messages JOIN targets ON key = target
           WHERE status = 'waiting' AND origin = 'panel' AND (nextAt <= ? OR nextAt > ?) AND NOT EXISTS (
             SELECT 1 FROM messages AS older WHERE older.target = messages.target AND older.seq < messages.seq
             AND older.origin <> 'main' AND older.status NOT IN ('delivered', 'dismissed'))
           ORDER BY seq LIMIT 1`,
          now,
          now + LONGEST_RETRY_MS,
        );
        if (note) change("UPDATE messages SET status = 'sending', updatedAt = ? WHERE id = ?", now, note.id);
        db.exec("COMMIT");
        if (note) tell(note.target);
        return note;
      } catch (error) {
        db.exec("ROLLBACK");
        throw error;
      }
    },

    /** Changes nothing about a note whose fate is settled. */
    settle(id: string, { status: given, error = "", receipt = "" }: Outcome): void {
      const note = get(id);
      if (note?.status !== "sending" && note?.status !== "uncertain") return;
      if (given === "delivered" && !receipt) throw new Error("Delivery needs a receipt.");
      const attempts = note.attempts + (given === "retry" ? 1 : 0);
      const again = RETRY_AFTER_MS[attempts - 1];
      const status = given === "retry" ? (again ? "waiting" : "failed") : given;
      const pause = given === "waiting" ? BUSY_RETRY_MS : (again ?? 0);
      const nextAt = status === "waiting" ? clock.now() + pause : 0;
      change(
        "UPDATE messages SET status = ?, attempts = ?, nextAt = ?, error = ?, receipt = ?, updatedAt = ? WHERE id = ?",
        status,
        attempts,
        nextAt,
        error,
        receipt,
        clock.now(),
        id,
      );
      tell(note.target);
    },

    /** The user's decision. `confirm` allows a note to go again that may have arrived. */
    act(key: string, id: string, action: "retry" | "dismiss", confirm: boolean): void {
      const note = get(id);
      if (note?.target !== key) throw new Error("That message is not in this mailbox.");
      const { status, origin } = note;
      const isOpen = status === "failed" || status === "uncertain";
      if (action === "retry") {
        if (origin === "main")
          throw new Error("The main agent sent this note. It cannot be resent from here.");
        if (!isOpen) throw new Error("That message cannot be retried.");
        if (status === "uncertain" && !confirm)
          throw new Error("Confirm that resending may repeat the work.");
        change(
          "UPDATE messages SET status = 'waiting', attempts = 0, nextAt = 0, error = '', updatedAt = ? WHERE id = ?",
          clock.now(),
          id,
        );
      } else if (action === "dismiss") {
        if (!isOpen && status !== "waiting") throw new Error("That message cannot be dismissed.");
        change("UPDATE messages SET status = 'dismissed', updatedAt = ? WHERE id = ?", clock.now(), id);
      } else throw new Error("Unknown message action.");
      tell(key);
    },

    /** Marks every waiting note as failed, so that it is sent only when the user asks again. */
    holdAll(error: string): void {
      change(
        "UPDATE messages SET status = 'failed', error = ?, updatedAt = ? WHERE status = 'waiting'",
        error,
        clock.now(),
      );
    },

    /** Deletes a chat's notes. Nothing of them is left in the file, nor in the journal beside it. */
    forgetChat(chatId: string): void {
      change("DELETE FROM messages WHERE target IN (SELECT key FROM targets WHERE chatId = ?)", chatId);
      if (change("DELETE FROM targets WHERE chatId = ?", chatId)) db.exec("PRAGMA wal_checkpoint(TRUNCATE)");
    },

    /** The projects' folders have moved. Their notes are found by the new paths. */
    moveProjects(newPathOf: (repoPath: string) => string): void {
      for (const { repoPath } of all<MailboxTarget>("SELECT DISTINCT repoPath FROM targets")) {
        const moved = newPathOf(repoPath);
        if (moved !== repoPath)
          change("UPDATE OR IGNORE targets SET repoPath = ? WHERE repoPath = ?", moved, repoPath);
      }
    },

    close: () => void (db.isOpen && db.close()),
  };
}

/** Only the user may read what they wrote. A damaged file is set aside. */
function open(file: string): DatabaseSync {
  mkdirSync(dirname(file), { recursive: true, mode: 0o700 });
  try {
    return prepared(file);
  } catch (error) {
    if (!/not a database|malformed/.test(String(error))) throw error;
    setAside(file);
    return prepared(file);
  }
}

function prepared(file: string): DatabaseSync {
  const { DatabaseSync } = process.getBuiltinModule("node:sqlite");
  const db = new DatabaseSync(file);
  try {
    chmodSync(file, 0o600);
    db.exec(SETTINGS);
    db.exec(TABLES);
    for (const [table, column, type] of LATER_COLUMNS) {
      const known = db.prepare(`PRAGMA table_info(${table})`).all();
      if (!known.some(({ name }) => name === column))
        db.exec(`ALTER TABLE ${table} ADD COLUMN ${column} ${type}`);
    }
    return db;
  } catch (error) {
    db.close();
    throw error;
  }
}
