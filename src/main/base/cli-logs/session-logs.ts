/** Where Claude Code and Codex keep the logs of their sessions. The files are theirs, and are only read. */
import { statSync } from "node:fs";
import { homedir } from "node:os";
import { join, resolve } from "node:path";
import { fieldsOf, numberOf, parseJson, textOf } from "../../../common/rules/loose-json.ts";
import { entriesIn } from "../files/folder-entries.ts";
import { behindLinks } from "../files/links.ts";
import { readJsonFile } from "../files/whole-file.ts";
import { isThere, processStart } from "../programs/process-start.ts";
import type { Environment } from "../system.ts";
import { attempt } from "../thrown.ts";
import { readBytes } from "./jsonl-follower.ts";

/** Codex files its logs by year, month and day. Its older releases put them at the top. */
export const ROLLOUT_DEPTH = 4;
const FIRST_LINE_BYTES = 64 * 1024;

export interface ClaudeSession {
  pid: number;
  sessionId: string;
  cwd: string;
  /** Seen so far: busy, idle, shell, waiting. */
  status: string;
  startedAt: number;
  transcriptPath: string;
}

const homeOf = (env: Environment) => env.HOME || homedir();
const claudeDir = (env: Environment) => env.CLAUDE_CONFIG_DIR?.trim() || join(homeOf(env), ".claude");

const claudeSessionsDir = (env: Environment) => join(claudeDir(env), "sessions");
export const claudeProjectsDir = (env: Environment) => join(claudeDir(env), "projects");
export const claudeProjectSlug = (folder: string) => folder.replaceAll(/[^a-zA-Z0-9]/g, "-");
/** The folder of the login that a run with these variables is on. */
export const codexHome = (env: Environment, home = homeOf(env)) =>
  env.CODEX_HOME?.trim() || join(home, ".codex");
export const codexSessionsDir = (env: Environment, home?: string) => join(codexHome(env, home), "sessions");
export const isRolloutName = (name: string) => name.startsWith("rollout-") && name.endsWith(".jsonl");

/**
 * The session of Claude Code that was started last in a folder and still runs. Its status file outlives it,
 * so its process is looked for too.
 */
export function findClaudeSession(folder: string, { env }: { env: Environment }): ClaudeSession | null {
  const dir = claudeSessionsDir(env);
  const real = behindLinks(resolve(folder));
  let best: ClaudeSession | null = null;
  for (const { name } of entriesIn(dir)) {
    if (!name.endsWith(".json")) continue;
    const file = readJsonFile(join(dir, name));
    const found = fieldsOf(file.state === "read" && file.value);
    const [cwd, sessionId, pid] = [textOf(found.cwd), textOf(found.sessionId), numberOf(found.pid)];
    if (!cwd || resolve(cwd) !== real || !sessionId || !runsStill(pid, textOf(found.procStart))) continue;
    const startedAt = numberOf(found.startedAt);
    if (best && best.startedAt >= startedAt) continue;
    best = {
      pid,
      sessionId,
      cwd,
      status: textOf(found.status).trim().toLowerCase(),
      startedAt,
      transcriptPath: join(claudeProjectsDir(env), claudeProjectSlug(cwd), `${sessionId}.jsonl`),
    };
  }
  return best;
}

/** The folder's log that Codex wrote to last. Empty when there is none. */
export function findCodexRollout(
  folder: string,
  { env, notBefore = 0 }: { env: Environment; notBefore?: number },
): string {
  const real = behindLinks(resolve(folder));
  let best = { file: "", modifiedAt: -1 };
  for (const file of rolloutsIn(codexSessionsDir(env), 0)) {
    const modifiedAt = attempt(() => statSync(file).mtimeMs) ?? -1;
    if (modifiedAt < notBefore || modifiedAt <= best.modifiedAt) continue;
    if (readCodexCwd(file) === real) best = { file, modifiedAt };
  }
  return best.file;
}

function readCodexCwd(file: string): string {
  const start = attempt(() => readBytes(file, 0, FIRST_LINE_BYTES).toString()) ?? "";
  const [firstLine = ""] = start.split("\n", 1);
  const cwd = textOf(fieldsOf(fieldsOf(parseJson(firstLine)).payload).cwd);
  return cwd && resolve(cwd);
}

function rolloutsIn(dir: string, depth: number): string[] {
  return entriesIn(dir).flatMap((entry) => {
    const path = join(dir, entry.name);
    if (entry.isDirectory()) return depth < ROLLOUT_DEPTH ? rolloutsIn(path, depth + 1) : [];
    return isRolloutName(entry.name) ? [path] : [];
  });
}

/** On Linux, Claude notes the tick at which its process began. Another process may have the id by now. */
function runsStill(pid: number, tick: string): boolean {
  if (!Number.isInteger(pid) || pid <= 0 || !isThere(pid)) return false;
  return !/^\d+$/.test(tick) || processStart(pid).endsWith(`:${tick}`);
}
