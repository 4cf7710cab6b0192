/** What the saved chats say was spent. It blocks while it reads, so it runs on a thread of its own. */
import { readdirSync, readFileSync, realpathSync, statSync } from "node:fs";
import { isAbsolute, join } from "node:path";
import {
  type Fields,
  fieldsOf,
  isFields,
  numberOf,
  parseJson,
  recordsOf,
} from "../../../common/rules/loose-json.ts";

/** A turn's closing row, or a review. */
export interface UsageRow {
  at: number;
  chatId: string;
  repoPath: string;
  input: number;
  output: number;
  durationMs: number;
  /** A review costs tokens, and is no turn. */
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

export interface ChatFolder {
  repoPath: string;
  chatsDir: string;
}

/** The latest time that a date can stand for. */
const LAST_TIME = 8.64e15;

/** A chat that was not written since the last read costs one look at its file's status. */
export function createRowReader(): (folders: readonly ChatFolder[]) => UsageRow[] {
  type Cached = Map<string, { mtimeMs: number; size: number; rows: UsageRow[] }>;
  const cacheByProject = new Map<string, Cached>();

  function readProjectRows({ repoPath, chatsDir }: ChatFolder): UsageRow[] {
    const before = cacheByProject.get(repoPath);
    const now: Cached = new Map();
    for (const name of attempt(() => readdirSync(chatsDir)) ?? []) {
      if (!name.endsWith(".json") || name === "index.json" || name.includes(".tmp")) continue;
      const file = join(chatsDir, name);
      const status = attempt(() => statSync(file));
      if (!status?.isFile()) continue;
      const { mtimeMs, size } = status;
      const known = before?.get(name);
      if (known?.mtimeMs === mtimeMs && known.size === size) now.set(name, known);
      else now.set(name, { mtimeMs, size, rows: rowsFromChat(readChat(file), repoPath) });
    }
    cacheByProject.set(repoPath, now);
    return [...now.values()].flatMap(({ rows }) => rows);
  }

  return (folders) => {
    // One folder may be listed under two spellings, and its turns happened once.
    const once = new Map<string, ChatFolder>();
    for (const folder of folders) {
      const real = attempt(() => realpathSync.native(folder.repoPath));
      if (real && !once.has(real)) once.set(real, folder);
    }
    return [...once.values()].flatMap(readProjectRows);
  };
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

const readChat = (file: string) => parseJson(attempt(() => readFileSync(file, "utf8")) ?? "");
const wordsOf = (value: unknown) => (typeof value === "string" ? value.trim() : "");
/** A damaged file must never subtract. */
const amountOf = (value: unknown) => Math.max(0, numberOf(value));

/** One broken chat or folder never costs the others their figures. */
function attempt<Value>(read: () => Value): Value | undefined {
  try {
    return read();
  } catch {
    return undefined;
  }
}
