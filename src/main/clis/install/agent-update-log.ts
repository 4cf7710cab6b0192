import { appendFileSync, mkdirSync, renameSync, statSync } from "node:fs";
import { join } from "node:path";
import type { Clock } from "../../base/clock.ts";
import { messageOf } from "../../base/page-registry.ts";

const AGENT_UPDATE_LOG_MAX_BYTES = 256 * 1024;

/** One line for each entry, by which a CLI that an update broke can be traced. Never fails its caller. */
export function recordAgentUpdate(
  entries: readonly object[],
  { logDir, clock }: { logDir: string; clock: Clock },
): void {
  try {
    if (!logDir) throw new Error("there is no log folder");
    const file = join(logDir, "agent-update.log");
    mkdirSync(logDir, { recursive: true });
    const size = statSync(file, { throwIfNoEntry: false })?.size ?? 0;
    if (size > AGENT_UPDATE_LOG_MAX_BYTES) renameSync(file, `${file}.1`);

    const at = new Date(clock.now()).toISOString();
    appendFileSync(file, entries.map((entry) => `${JSON.stringify({ at, ...entry })}\n`).join(""), {
      mode: 0o600,
    });
  } catch (error) {
    console.warn("[agent-update] could not write agent-update.log:", messageOf(error));
  }
}
