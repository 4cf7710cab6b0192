/** Muse prints no token figures. They stand only in the log that it keeps of each session. */
import { closeSync, existsSync, fstatSync, openSync, readdirSync, readSync, statSync } from "node:fs";
import { join } from "node:path";
import { fieldsOf, numberOf, parseJson } from "../../../common/rules/loose-json.ts";
import type { Environment } from "../../base/system.ts";

const REQUEST_ENDED = "model_completed";

interface MuseTurnUsage {
  /** With the cached part. */
  input: number;
  output: number;
  cacheRead: number;
  cacheWrite: number;
  /** The input and output of the last request, which is how long the conversation is. */
  last: number;
}

interface Login {
  env: Environment;
  home: string;
}

/** Returns the function that answers what the session has used since this call. */
export function museUsageSinceNow(sessionId: () => string, login: Login): () => MuseTurnUsage | null {
  const before = findMuseSessionLog(sessionId(), login);
  const offset = (before && statSync(before, { throwIfNoEntry: false })?.size) || 0;
  return () => {
    const file = findMuseSessionLog(sessionId(), login);
    return file ? readMuseTurnUsage(file, file === before ? offset : 0) : null;
  };
}

/** Empty when there is none. A session lies under the day on which it began. */
function findMuseSessionLog(sessionId: string, { env, home }: Login): string {
  if (!/^[a-z\d-]{8,80}$/i.test(sessionId)) return "";
  const root = join(env.XDG_DATA_HOME || join(home, ".local", "share"), "muse", "sessions");
  for (const year of newestFirst(root))
    for (const month of newestFirst(year))
      for (const day of newestFirst(month)) {
        const file = join(day, sessionId, "session.jsonl");
        if (existsSync(file)) return file;
      }
  return "";
}

function readMuseTurnUsage(file: string, offset: number): MuseTurnUsage | null {
  const requests = textFrom(file, offset)
    .split("\n")
    .filter((line) => line.includes(REQUEST_ENDED))
    .map((line) => fieldsOf(fieldsOf(fieldsOf(parseJson(line)).payload).event))
    .flatMap(({ kind, usage }) => (kind === REQUEST_ENDED && usage ? [fieldsOf(usage)] : []));
  const last = requests.at(-1);
  if (!last) return null;
  const sum = (field: string) => requests.reduce((total, request) => total + numberOf(request[field]), 0);
  return {
    input: sum("input_tokens"),
    output: sum("output_tokens"),
    cacheRead: sum("cached_tokens"),
    cacheWrite: sum("cache_write_tokens"),
    last: numberOf(last.input_tokens) + numberOf(last.output_tokens),
  };
}

function newestFirst(folder: string): string[] {
  try {
    const dated = readdirSync(folder).filter((name) => /^\d+$/.test(name));
    return dated
      .sort()
      .reverse()
      .map((name) => join(folder, name));
  } catch {
    return [];
  }
}

/** Empty when the file can't be read. */
function textFrom(file: string, offset: number): string {
  let handle: number | undefined;
  try {
    handle = openSync(file, "r");
    const bytes = Buffer.alloc(Math.max(0, fstatSync(handle).size - offset));
    return bytes.toString("utf8", 0, readSync(handle, bytes, { position: offset }));
  } catch {
    return "";
  } finally {
    if (handle !== undefined) closeSync(handle);
  }
}
