/** Keeps the CLIs current with their own update commands, so that a new model reaches the picker by itself. */

import { join } from "node:path";
import { AGENT_CLIS, type AgentCli, CLI_FACTS } from "../../../common/rules/clis/agent-clis.ts";
import { fieldsOf, parseJson, textOf } from "../../../common/rules/loose-json.ts";
import { readSmallFile } from "../../base/files/small-file.ts";
import type { Log } from "../../base/reporting.ts";
import type { AgentShell } from "../launch/index.ts";
import { type Repair, type RepairParts, repairCli } from "./npm-repair.ts";
import { isInstalled } from "./shell-runner.ts";
import { takeUpdateLock } from "./update-lock.ts";

export interface UpdateParts extends RepairParts {
  log: Log;
  record(entry: object): void;
  /** False while a turn runs. Asked again before each CLI. */
  mayUpdate(): boolean;
}

const UPDATE_WORD: Record<AgentCli, string> = {
  claude: "update",
  codex: "update",
  agy: "update",
  grok: "update",
  // Its launcher keeps it up to date.
  muse: "",
  kimi: "upgrade",
  opencode: "upgrade",
  cursor: "update",
};

/** Answers the CLIs whose version changed, or null when an install or another copy's update was under way. */
export async function updateAll(parts: UpdateParts): Promise<AgentCli[] | null> {
  const { shell } = parts;
  await shell.warmLoginPath();
  const unlock = await takeUpdateLock(shell.home);
  if (!unlock) {
    parts.record({ event: "skipped", reason: "another Tamsel process holds the update lock" });
    return null;
  }
  try {
    const changed: AgentCli[] = [];
    for (const cli of AGENT_CLIS) {
      const word = UPDATE_WORD[cli];
      if (!word || !isInstalled(shell, cli) || (cli === "claude" && keepsClaude(shell))) continue;
      const update = () => updateCli(cli, word, parts);
      if (await shell.whileUpdating(CLI_FACTS[cli].command, update)) changed.push(cli);
    }
    return changed;
  } finally {
    unlock();
  }
}

/** Whether the user has turned Claude's own updates off, which its update command doesn't look at. */
function keepsClaude({ runEnv, home }: AgentShell): boolean {
  const { DISABLE_AUTOUPDATER, CLAUDE_CONFIG_DIR } = runEnv();
  const file = join(CLAUDE_CONFIG_DIR || join(home, ".claude"), "settings.json");
  const { env } = fieldsOf(parseJson(readSmallFile(file) ?? ""));
  return /^(1|true|yes|on)$/i.test(DISABLE_AUTOUPDATER || textOf(fieldsOf(env).DISABLE_AUTOUPDATER));
}

/** Returns whether its version changed. In the log, a start without a result is an update that never ended. */
async function updateCli(cli: AgentCli, word: string, parts: UpdateParts): Promise<boolean> {
  const { runner, clock, analytics, log, record, mayUpdate } = parts;
  const repairs: (Repair & { when: string })[] = [];

  async function repairedVersion(when: string): Promise<string> {
    const repair = await repairCli(cli, parts);
    if (repair) repairs.push({ when, ...repair });
    return repair?.version ?? "";
  }

  if (!mayUpdate()) return false;
  const startedAt = clock.now();
  const before = (await runner.versionOf(cli)) || (mayUpdate() ? await repairedVersion("before-update") : "");
  if (!mayUpdate()) return false;
  record({ event: "start", cli, before });
  const run = await runner.runInstall([CLI_FACTS[cli].command, word]);
  const after = (await runner.versionOf(cli)) || (await repairedVersion("after-update"));

  const isBroken = before !== "" && after === "";
  const ok = run.ok && !isBroken;
  const complaint = run.ok ? "" : run.stderr.trim().slice(-500) || `exit ${run.code}`;
  const error = isBroken ? `${cli} stopped running after its update` : complaint;
  const changed = before !== "" && after !== "" && before !== after;
  record({ event: "result", cli, ok, before, after, code: run.code, error, repairs });
  if (changed) log(`[agent-update] ${cli} ${before} -> ${after}`);
  if (!ok) log(`[agent-update] ${cli} update failed: ${error}`);
  analytics.track(ok && after ? "agent_cli_update_completed" : "agent_cli_update_failed", {
    cli,
    version_from: before,
    version_to: after,
    duration_ms: clock.now() - startedAt,
    stage: "update",
    error_code: "verification",
    trigger: "background_continuation",
  });
  return changed;
}
