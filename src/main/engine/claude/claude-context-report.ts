/** Claude's own /context screen. It is read on a fork of the thread, because the answer would stay in the thread itself. */
import { rm } from "node:fs/promises";
import { join } from "node:path";
import type { Answer } from "../../../common/contract/answers.ts";
import type { ModelChoice } from "../../../common/contract/records/clis.ts";
import { jsonAfterBanner, textOf } from "../../../common/rules/loose-json.ts";
import { claudeProjectSlug, claudeProjectsDir } from "../../base/cli-logs/session-logs.ts";
import { type Clock, within } from "../../base/clock.ts";
import { behindLinks } from "../../base/files/links.ts";
import { runGuarded } from "../../base/programs/orphan-guard.ts";
import type { Environment } from "../../base/system.ts";
import type { AgentShell } from "../../clis/launch/index.ts";
import type { Ownership } from "../processes/ownership.ts";

const LIMIT_MS = 45_000;
const MAX_ERROR_CHARS = 400;
/** Neither a flag nor a path. */
const PLAIN_ID = /^\w[\w-]*$/;

interface Parts {
  shell: Pick<AgentShell, "launchFor" | "warmLoginPath">;
  clock: Clock;
  ownership: Pick<Ownership, "ownChildProcess">;
}

interface Thread {
  choice: ModelChoice | null;
  sessionId: string;
  cwd: string;
  env: Environment;
  /** Whether Claude reads the project's settings. Their hooks run even for this command. */
  projectSettings: boolean;
  signal: AbortSignal;
}

export async function readClaudeContextReport(
  { shell, clock, ownership }: Parts,
  { choice, sessionId, cwd, env, projectSettings, signal }: Thread,
): Promise<Answer<{ markdown: string }>> {
  if (choice?.cli !== "claude") return { ok: false, error: "Not a Claude chat." };
  if (!PLAIN_ID.test(sessionId)) return { ok: false, error: "This chat has no session yet." };
  await shell.warmLoginPath();
  const args = [
    "-p",
    "--output-format",
    "json",
    "--model",
    choice.model,
    ...(projectSettings ? [] : ["--setting-sources", "user"]),
    "--resume",
    sessionId,
    "--fork-session",
    "/context",
  ];
  const launch = shell.launchFor("claude", args, env);
  if (!launch.ok) return launch;

  const late = new AbortController();
  const running = runGuarded(
    { ...launch, cwd },
    {
      timeoutMs: 0,
      signal: AbortSignal.any([signal, late.signal]),
      onStart: ownership.ownChildProcess,
    },
  );
  const run = await within(clock, LIMIT_MS, running, null);
  if (!run) {
    late.abort();
    return { ok: false, error: "Claude did not answer /context in time." };
  }
  const answer = jsonAfterBanner(run.stdout);
  if (typeof answer?.result !== "string") {
    const words = run.stderr.trim() || run.stdout.trim() || "Claude gave no answer.";
    return { ok: false, error: words.slice(0, MAX_ERROR_CHARS) };
  }

  const fork = textOf(answer.session_id);
  if (fork !== sessionId && PLAIN_ID.test(fork))
    await rm(join(claudeProjectsDir(launch.env), claudeProjectSlug(behindLinks(cwd)), `${fork}.jsonl`)).catch(
      () => {},
    );
  return { ok: true, markdown: answer.result };
}
