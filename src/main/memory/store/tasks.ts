/** The task log, from which a question about earlier work is answered. Only the memory pass writes it. */
import { randomBytes } from "node:crypto";
import type { SQLInputValue } from "node:sqlite";
import { isUntitled } from "../../../common/rules/chats/agent-chat-name.ts";
import { fieldsOf, parseJson, recordsOf, textOf } from "../../../common/rules/loose-json.ts";
import { readJsonFile } from "../../base/files/whole-file.ts";
import { stateFolder } from "../../projects/index.ts";
import { hasUnspacedWords, rankerOf, similarity, tokenize } from "../recall/words.ts";
import { type Database, databaseOf } from "./database.ts";
import type { MemoryPlace } from "./place.ts";
import { MAX_TASK_FILES, mergeDetails, type Task, type TaskRecord, type TaskSource } from "./task.ts";
import { uniqueList } from "./texts.ts";

const SAME_TASK_OVERLAP = 0.7;
const TITLES_COMPARED = 50;
const MAX_SEARCH_WORDS = 24;
const MAX_RANKED = 500;

const INDEX_NEW = `INSERT INTO tasks_fts(rowid, title, summary, details, files)
  VALUES (new.rowid, new.title, new.summary, new.details, new.files);`;
const FORGET_OLD = `INSERT INTO tasks_fts(tasks_fts, rowid, title, summary, details, files)
  VALUES ('delete', old.rowid, old.title, old.summary, old.details, old.files);`;

const tasksDb = databaseOf({
  name: "tasks.db",
  schema: `
    CREATE TABLE IF NOT EXISTS tasks (
      id TEXT PRIMARY KEY, created_at INTEGER NOT NULL, updated_at INTEGER NOT NULL,
      status TEXT NOT NULL, title TEXT NOT NULL,
      summary TEXT NOT NULL DEFAULT '', details TEXT NOT NULL DEFAULT '', files TEXT NOT NULL DEFAULT '[]',
      agent_name TEXT NOT NULL DEFAULT '', cli TEXT NOT NULL DEFAULT '', model TEXT NOT NULL DEFAULT '',
      session_id TEXT NOT NULL DEFAULT '', branch TEXT NOT NULL DEFAULT ''
    );
    CREATE INDEX IF NOT EXISTS tasks_updated ON tasks(updated_at DESC);
    CREATE INDEX IF NOT EXISTS tasks_session ON tasks(session_id, updated_at DESC);
    CREATE VIRTUAL TABLE IF NOT EXISTS tasks_fts USING fts5(
      title, summary, details, files, content = 'tasks', content_rowid = 'rowid', tokenize = 'porter unicode61'
    );
    CREATE TRIGGER IF NOT EXISTS tasks_ai AFTER INSERT ON tasks BEGIN ${INDEX_NEW} END;
    CREATE TRIGGER IF NOT EXISTS tasks_ad AFTER DELETE ON tasks BEGIN ${FORGET_OLD} END;
    CREATE TRIGGER IF NOT EXISTS tasks_au AFTER UPDATE ON tasks BEGIN ${FORGET_OLD} ${INDEX_NEW} END`,
});

/** All of a pass's tasks are written, or none. Answers their ids. */
export async function recordTasks(
  place: MemoryPlace,
  tasks: Task[],
  source: TaskSource,
  now: number,
): Promise<string[]> {
  if (tasks.length === 0) return [];
  return tasksDb.add(place, [], (db) =>
    tasks.map((task) => {
      const earlier = continuedBy(db, task, source.sessionId);
      const row = {
        ...source,
        ...task,
        id: earlier?.id ?? newId(db),
        summary: task.summary || (earlier?.summary ?? ""),
        details: mergeDetails(earlier?.details ?? "", task.details, now),
        files: JSON.stringify(uniqueList([...(earlier?.files ?? []), ...task.files], MAX_TASK_FILES)),
        now,
      };
      db.prepare(
        `INSERT INTO tasks
         VALUES (:id, :now, :now, :status, :title, :summary, :details, :files, :agentName, :cli, :model, :sessionId, :branch)
         ON CONFLICT (id) DO UPDATE SET updated_at = :now, status = :status, title = :title, summary = :summary,
           details = :details, files = :files, agent_name = :agentName, cli = :cli, model = :model`,
      ).run(row);
      return row.id;
    }),
  );
}

/** The newest first. With a `sessionId`, only those of that chat or terminal. */
export function listTasks(place: MemoryPlace, limit: number, sessionId = ""): Promise<TaskRecord[]> {
  return tasksDb.read(place, [], (db) => newestTasks(db, limit, sessionId));
}

export async function searchTasks(place: MemoryPlace, text: string, limit: number): Promise<TaskRecord[]> {
  // In quotes a word such as NEAR is no operator.
  const words = [...new Set(tokenize(text))].slice(0, MAX_SEARCH_WORDS).map((word) => `"${word}"*`);
  if (words.length === 0) return [];
  const matching = `JOIN tasks_fts ON tasks_fts.rowid = tasks.rowid WHERE tasks_fts MATCH ?
    ORDER BY bm25(tasks_fts, 10.0, 5.0, 1.0, 3.0), updated_at DESC LIMIT ?`;
  const found = await tasksDb.read(place, [], (db) => selectTasks(db, matching, words.join(" OR "), limit));
  if (!hasUnspacedWords(text)) return found;
  // SQLite takes a sentence without blanks for one word, and finds it only by its beginning.
  const newest = await listTasks(place, MAX_RANKED);
  const ranked = rankerOf(
    newest,
    ({ title, summary, files }) => `${title} ${summary} ${files.join(" ")}`,
  )(text);
  const others = found.filter(({ id }) => !ranked.some((task) => task.id === id));
  return [...ranked, ...others].slice(0, limit);
}

/** The beginning of an id will do, when only one has it. */
export async function getTask(place: MemoryPlace, typed: string): Promise<TaskRecord | undefined> {
  const id = typed.trim().toLowerCase();
  if (!/^t-[\da-f]{1,6}$/.test(id)) return undefined;
  const found = await tasksDb.read(place, [], (db) => selectTasks(db, "WHERE id LIKE ? LIMIT 2", `${id}%`));
  return found.length === 1 ? withCurrentNames(place, found)[0] : undefined;
}

/** A chat often gets its name after its first tasks were saved. */
export function withCurrentNames({ repoPath }: MemoryPlace, tasks: TaskRecord[]): TaskRecord[] {
  const index = readJsonFile(stateFolder(repoPath, "chats", "index.json"));
  const chats = recordsOf(fieldsOf(index.state === "read" && index.value).chats);
  return tasks.map((task) => {
    const agentName = textOf(chats.find(({ id }) => id === task.sessionId)?.agentName).trim();
    return agentName && !isUntitled(agentName) ? { ...task, agentName } : task;
  });
}

/**
 * The stored task that a new one continues. It must be of the same chat or terminal, which can't rewrite
 * others' work.
 */
function continuedBy(db: Database, { id, title }: Task, sessionId: string): TaskRecord | undefined {
  return (
    selectTasks(db, "WHERE id = ? AND session_id = ?", id, sessionId)[0] ??
    newestTasks(db, TITLES_COMPARED, sessionId).find(
      (row) => row.sessionId === sessionId && similarity(row.title, title) >= SAME_TASK_OVERLAP,
    )
  );
}

function newestTasks(db: Database, limit: number, sessionId: string): TaskRecord[] {
  return selectTasks(db, "WHERE ? IN ('', session_id) ORDER BY updated_at DESC LIMIT ?", sessionId, limit);
}

function selectTasks(db: Database, clauses: string, ...values: SQLInputValue[]): TaskRecord[] {
  const rows = db.prepare(`SELECT id, created_at AS createdAt, updated_at AS updatedAt, status, tasks.title,
    tasks.summary, tasks.details, tasks.files, agent_name AS agentName, cli, model, session_id AS sessionId, branch
    FROM tasks ${clauses}`);
  return rows
    .all(...values)
    .map((row) => ({ ...row, files: uniqueList(parseJson(textOf(row.files))) }) as TaskRecord);
}

function newId(db: Database): string {
  const id = `t-${randomBytes(3).toString("hex")}`;
  return selectTasks(db, "WHERE id = ?", id).length > 0 ? newId(db) : id;
}
