/**
 * Asks a CLI for its usage report. Only what it answers by itself is ever sent: a slash command that it doesn't know
 * would go to its model, and cost tokens.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { createInterface } from "node:readline";
import type { Answer } from "../../../common/contract/answers.ts";
import { CLI_FACTS } from "../../../common/rules/clis/agent-clis.ts";
import {
  type Fields,
  fieldsOf,
  jsonAfterBanner,
  parseJson,
  textOf,
} from "../../../common/rules/loose-json.ts";
import { oneLine } from "../../../common/rules/one-line.ts";
import type { Clock } from "../../base/clock.ts";
import { stopChild } from "../../base/programs/process-group.ts";
import { runProgram } from "../../base/programs/run-program.ts";
import type { Log } from "../../base/reporting.ts";
import { envIn } from "../../base/system.ts";
import { type AgentShell, GROK_ENV, type Variables } from "../../clis/index.ts";

const RUN_TIMEOUT_MS = 30_000;
const GROK_BILLING_TIMEOUT_MS = 20_000;
const GROK_BILLING_METHOD = "_x.ai/billing";
const GROK_GRACE_MS = 2000;
const KEPT_STDERR_CHARS = 400;

export type Report = Answer<{ record: Fields }>;

export interface RunParts {
  shell: Pick<AgentShell, "os" | "launchFor">;
  clock: Clock;
  /** An empty folder of the app's own. A CLI obeys the settings that it finds where it starts. */
  cwd: string;
  /** Gets a CLI's own words on a failure, which are not for the user. */
  log: Log;
  /** Ends the runs, at the quit. */
  signal: AbortSignal;
  onStart(child: ChildProcess): void;
}

const failure = (error: string): Report => ({ ok: false, error });

/** Never rejects. */
export async function runCliUsage(parts: RunParts, cli: "claude" | "agy", login: Variables): Promise<Report> {
  const { shell, clock, cwd, onStart } = parts;
  const limit = cli === "agy" ? ["--print-timeout", "30s"] : [];
  const launch = shell.launchFor(cli, ["-p", "/usage", "--output-format", "json", ...limit], login);
  if (!launch.ok) return launch;

  const late = new AbortController();
  const cancel = clock.after(RUN_TIMEOUT_MS, () => late.abort());
  const signal = AbortSignal.any([late.signal, parts.signal]);
  const { stdout, stderr } = await runProgram({ ...launch, cwd }, { timeoutMs: 0, signal, onStart });
  cancel();
  if (late.signal.aborted) return failure(`${cli} did not answer /usage in time.`);

  const record = jsonAfterBanner(stdout);
  if (record) return { ok: true, record };
  parts.log(`[usage] ${cli}: ${(oneLine(stderr) || oneLine(stdout)).slice(-KEPT_STDERR_CHARS)}`);
  return failure(`${CLI_FACTS[cli].label} gave no usage report. Check that it is signed in.`);
}

/** Grok answers right after the protocol's start, without a session. Never rejects. */
export function runGrokBilling(parts: RunParts, login: Variables): Promise<Report> {
  const { shell, clock, cwd, log, signal } = parts;
  const launch = shell.launchFor("grok", ["agent", "stdio"], { ...GROK_ENV, ...login });
  if (!launch.ok) return Promise.resolve(launch);

  const { promise, resolve } = Promise.withResolvers<Report>();
  const detached = shell.os !== "win32";
  const env = envIn(launch.env, cwd);
  const child = spawn(launch.command, launch.args, { env, cwd, detached, windowsHide: true });
  const send = (id: number, method: string, params: object) =>
    child.stdin.write(`${JSON.stringify({ jsonrpc: "2.0", id, method, params })}\n`);
  const kill = () => stopChild(child, "SIGKILL");
  let cancelTimer = clock.after(GROK_BILLING_TIMEOUT_MS, () =>
    finish(failure("Grok did not report its usage in time.")),
  );
  let isFinished = false;
  let stderr = "";

  function finish(report: Report): void {
    if (isFinished) return;
    isFinished = true;
    cancelTimer();
    child.stdin.end();
    stopChild(child);
    cancelTimer = clock.after(GROK_GRACE_MS, kill);
    resolve(report);
  }

  function hear(line: string): void {
    const { id, method, error, result } = fieldsOf(parseJson(line));
    if (method !== undefined || (id !== 1 && id !== 2)) return;
    if (error) {
      log(`[usage] grok: ${textOf(fieldsOf(error).message)}`);
      finish(failure(id === 1 ? "Grok would not start." : "Grok could not read its usage."));
    } else if (id === 1) send(2, GROK_BILLING_METHOD, {});
    else finish({ ok: true, record: fieldsOf(result) });
  }

  function ended(why: string): void {
    cancelTimer();
    signal.removeEventListener("abort", kill);
    if (!isFinished) log(`[usage] grok: ${why}`);
    isFinished = true;
    resolve(failure("Grok stopped before it reported its usage."));
  }

  child.on("error", ({ message }) => ended(message));
  if (child.pid === undefined) return promise;
  parts.onStart(child);
  signal.addEventListener("abort", kill);
  child.on("close", () => ended(oneLine(stderr)));
  child.stdin.on("error", () => {});
  child.stderr.setEncoding("utf8").on("data", (text: string) => {
    stderr = (stderr + text).slice(-KEPT_STDERR_CHARS);
  });
  createInterface({ input: child.stdout }).on("line", hear);
  send(1, "initialize", {
    protocolVersion: 1,
    clientCapabilities: { fs: { readTextFile: false, writeTextFile: false }, terminal: false },
    clientInfo: { name: "tamsel", version: "1" },
  });
  return promise;
}
