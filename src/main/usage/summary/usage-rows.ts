/** What the saved chats say was spent. It blocks while it reads, so it runs on a thread of its own. */
import { existsSync, readdirSync, readFileSync, realpathSync, statSync } from "node:fs";
import { isAbsolute, join } from "node:path";
import {
  type Fields,
  fieldsOf,
  isFields,
  numberOf,
  parseJson,
  recordsOf,
} from "../../../common/rules/loose-json.ts";
import { writeWhole } from "../../base/files/whole-file.ts";
import { attempt } from "../../base/thrown.ts";
import { stateFolder } from "../../projects/index.ts";

/** A turn's closing row, or a review. */
export interface UsageRow {
  at: number;
  chatId: string;
  repoPath: string;
  input: number;
  output: number;
  durationMs: number;
  /** Whether the row is a review, which costs tokens but is no turn. */
  review: boolean;
  modelLabel: string;
  modelChoiceId: string;
  /** The CLI's name as people read it. */
  cli: string;
  /** The CLI's id. */
  agent: string;
  loginCli: string;
  loginId: string;
  loginAccount: string;
}

/** The latest time that a date can stand for. */
const LAST_TIME = 8.64e15;

/** Raise it whenever the same chat gives other rows than before, or the kept ones would stay wrong. */
const KEPT_VERSION = 1;
/** Rows are kept only after so much was read. Less is read again quickly, while each write has its cost. */
const WORTH_KEEPING_BYTES = 4_000_000;

interface ReadChat {
  mtimeMs: number;
  size: number;
  rows: UsageRow[];
}

/** A project's chats by the names of their files. */
type ReadChats = Map<string, ReadChat>;

/**
 * Reads the rows of all chats. One that was not written since the last read costs only a look at its file's
 * status, also after a restart, since the rows are kept in the file `keptIn`.
 */
export function createRowReader(keptIn: string) {
  const cacheByProject = readKept(keptIn);
  let unkeptBytes = 0;

  function readProjectRows(repoPath: string): UsageRow[] {
    const chatsDir = stateFolder(repoPath, "chats");
    const before = cacheByProject.get(repoPath);
    const now: ReadChats = new Map();
    for (const name of attempt(() => readdirSync(chatsDir)) ?? []) {
      if (!name.endsWith(".json") || name === "index.json" || name.includes(".tmp")) continue;
      const file = join(chatsDir, name);
      const status = attempt(() => statSync(file));
      if (!status?.isFile()) continue;
      const { mtimeMs, size } = status;
      const known = before?.get(name);
      if (known?.mtimeMs === mtimeMs && known.size === size) now.set(name, known);
      else {
        const text = attempt(() => readFileSync(file, "utf8"));
        // The disk may refuse the file for a moment only, so the next read tries again.
        if (text === undefined) continue;
        now.set(name, { mtimeMs, size, rows: rowsFromChat(parseJson(text), repoPath) });
        unkeptBytes += size;
      }
    }
    cacheByProject.set(repoPath, now);
    return [...now.values()].flatMap(({ rows }) => rows);
  }

  function read(repoPaths: readonly string[]): UsageRow[] {
    // One folder may be listed under two spellings, and its turns happened once.
    const once = new Map<string, string>();
    for (const repoPath of repoPaths) {
      const real = attempt(() => realpathSync.native(repoPath));
      if (real && !once.has(real)) once.set(real, repoPath);
    }
    return [...once.values()].flatMap(readProjectRows);
  }

  function keep(): void {
    if (unkeptBytes < WORTH_KEEPING_BYTES) return;
    unkeptBytes = 0;
    const projects = [...cacheByProject]
      .filter(([repoPath]) => existsSync(repoPath))
      .map(([repoPath, chats]) => [repoPath, [...chats]]);
    // Without this file, the next start only takes longer.
    attempt(() =>
      writeWhole(keptIn, JSON.stringify({ version: KEPT_VERSION, projects }), { ownerOnly: true }),
    );
  }

  return { read, keep };
}

/** The kept rows. Empty when the file is missing, damaged or of another version. */
function readKept(file: string): Map<string, ReadChats> {
  const { version, projects } = fieldsOf(parseJson(attempt(() => readFileSync(file, "utf8")) ?? ""));
  if (version !== KEPT_VERSION) return new Map();
  const kept = projects as [repoPath: string, chats: [string, ReadChat][]][];
  return attempt(() => new Map(kept.map(([repoPath, chats]) => [repoPath, new Map(chats)]))) ?? new Map();
}

export function cleanRepoPaths(paths: unknown): string[] {
  return (Array.isArray(paths) ? paths : []).map(wordsOf).filter((path) => isAbsolute(path));
}

function rowsFromChat(chat: unknown, repoPath: string): UsageRow[] {
  const { id, messages } = fieldsOf(chat);
  return recordsOf(messages).flatMap((message) => rowFrom(message, wordsOf(id), repoPath) ?? []);
}

function rowFrom(message: Fields, chatId: string, repoPath: string): UsageRow | null {
  const at = numberOf(message.at);
  if (!isFields(message.usage) || at <= 0 || at > LAST_TIME) return null;
  const [model, login] = [fieldsOf(message.model), fieldsOf(message.login)];
  const modelChoiceId = wordsOf(model.choiceId);
  return {
    at,
    chatId,
    repoPath,
    input: amountOf(message.usage.input),
    output: amountOf(message.usage.output),
    durationMs: amountOf(message.durationMs),
    review: message.kind === "review",
    modelLabel: wordsOf(model.label),
    modelChoiceId,
    cli: wordsOf(model.cli),
    agent: modelChoiceId.split(":", 1)[0]!.trim(),
    loginCli: wordsOf(login.cli),
    loginId: wordsOf(login.id),
    loginAccount: wordsOf(login.account).toLowerCase(),
  };
}

const wordsOf = (value: unknown) => (typeof value === "string" ? value.trim() : "");
/** Never below 0, since a damaged file must not subtract. */
const amountOf = (value: unknown) => Math.max(0, numberOf(value));
