/** What the logs of Codex and agy tell of a login. Only their ends are read: one can hold hundreds of megabytes. */
import { open, readdir, stat } from "node:fs/promises";
import { join } from "node:path";
import { fieldsOf, parseJson } from "../../../common/rules/loose-json.ts";
import { isRolloutName, ROLLOUT_DEPTH } from "../../base/cli-logs/session-logs.ts";
import { parseCodexRateLimits } from "./reports.ts";
import { EMAIL_RE, nothingBut, type Reading } from "./usage-window.ts";

const TAIL_BYTES = 256 * 1024;
const CODEX_LOGS_TRIED = 12;
/** How many logs are searched. agy names its account a second after it starts, so the newest may lack it. */
const AGY_LOGS_TRIED = 10;

/** Codex's limits, which stand in its logs with every token count. */
export async function readCodexRateLimits(sessionsDir: string, now: number): Promise<Reading> {
  const logs = (await rolloutsIn(sessionsDir, 0)).sort((one, other) => other.at - one.at);
  for (const { file, at } of logs.slice(0, CODEX_LOGS_TRIED)) {
    const found = rateLimitsFromTail(await tailOf(file));
    if (!found) continue;
    // Windows that have reset since are left out, because their figures would be too high.
    const windows = found.windows.filter(({ resetsAt }) => resetsAt === 0 || resetsAt > now);
    const reset = "Codex's limits have reset since its last message. Send a Codex message to see them again.";
    return { windows, plan: found.plan, at, error: windows.length > 0 ? "" : reset };
  }
  return nothingBut("No Codex turn has reported its limits yet.");
}

function rateLimitsFromTail(tail: string) {
  for (const line of tail.split("\n").reverse()) {
    if (!line.includes('"rate_limits"')) continue;
    const found = parseCodexRateLimits(fieldsOf(fieldsOf(fieldsOf(parseJson(line)).payload).rate_limits));
    if (found.windows.length > 0) return found;
  }
  return null;
}

async function rolloutsIn(dir: string, depth: number): Promise<{ file: string; at: number }[]> {
  const entries = await readdir(dir, { withFileTypes: true }).catch(() => []);
  const found = await Promise.all(
    entries.map(async (entry) => {
      const file = join(dir, entry.name);
      if (entry.isDirectory()) return depth < ROLLOUT_DEPTH ? rolloutsIn(file, depth + 1) : [];
      const status = isRolloutName(entry.name) ? await stat(file).catch(() => null) : null;
      return status?.isFile() ? [{ file, at: Math.round(status.mtimeMs) }] : [];
    }),
  );
  return found.flat();
}

/** The account that agy's logs name, since it has no status command. Empty when no recent run names one. */
export async function readAgyAccount(home: string): Promise<string> {
  const dir = join(home, ".gemini", "antigravity-cli", "log");
  const names = (await readdir(dir).catch(() => [])).filter((name) => /^cli-.*\.log$/.test(name));
  for (const name of names.sort().reverse().slice(0, AGY_LOGS_TRIED)) {
    const lines = [...(await tailOf(join(dir, name))).matchAll(/authenticated successfully as (\S+)/g)];
    const account = lines.at(-1)?.[1]?.replace(/[.,;]+$/, "") ?? "";
    if (EMAIL_RE.test(account)) return account;
  }
  return "";
}

/** Empty for a file that can't be read. */
async function tailOf(file: string): Promise<string> {
  try {
    await using handle = await open(file);
    const position = Math.max((await handle.stat()).size - TAIL_BYTES, 0);
    const { buffer, bytesRead } = await handle.read({ buffer: Buffer.allocUnsafe(TAIL_BYTES), position });
    return buffer.toString("utf8", 0, bytesRead);
  } catch {
    return "";
  }
}
