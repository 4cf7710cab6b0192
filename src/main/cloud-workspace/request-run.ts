/** One request at work, in children that end with the worker: each keeps its input open and dies when that closes. */
import { type ChildProcessWithoutNullStreams, spawn } from "node:child_process";
import { once } from "node:events";
import { fieldsOf, isFields, parseJson } from "../../common/rules/loose-json.ts";
import { stopChild } from "../base/programs/process-group.ts";
import type { Redactor } from "../clis/variables/index.ts";
import type { AgentEvent } from "../engine/index.ts";
import type { EventLog } from "./event-log.ts";
import type { CloudRequest, CloudWorkerConfig } from "./requests.ts";

const PASSED_VARIABLES = ["PATH", "HOME", "LANG", "TMPDIR", "SHELL"];
const KILL_AFTER_MS = 1000;
const PIECE_CHARS = 8192;
const MAX_LINE_CHARS = 1024 * 1024;
const PREFACE =
  "You are working in Tamsel's Linux cloud workspace. This machine has no access to the user's Mac, microphone or native applications. Use the tools available here, and verify results before reporting success.";
const NO_RESULT = { ok: false, error: "The cloud agent stopped before a complete result was saved." };

export interface RunParts {
  config: CloudWorkerConfig;
  log: EventLog;
  redact: Redactor;
  scriptOf(runner: "command" | "turn"): string;
  stopped: AbortSignal;
}

export async function runRequest(
  parts: RunParts,
  request: CloudRequest,
): Promise<{ ok: boolean; result: object }> {
  if (request.kind === "turn") {
    const result = await runTurn(parts, request);
    return { ok: result.ok === true, result };
  }
  const commandExitCode = await runShell(parts, request.id, request.command);
  const checks = commandExitCode === 0 && request.verify !== "" && !parts.stopped.aborted;
  const verifyExitCode = checks ? await runShell(parts, request.id, request.verify) : null;
  return {
    ok: (checks ? verifyExitCode : commandExitCode) === 0,
    result: { commandExitCode, verifyExitCode },
  };
}

async function runShell(parts: RunParts, requestId: string, command: string): Promise<number | null> {
  const child = startRunner(parts, "command", { command });
  for (const stream of ["stdout", "stderr"] as const) {
    // A secret may be split between two pieces of the output.
    const masker = parts.redact.stream();
    const save = (text: string) => {
      for (let at = 0; at < text.length; at += PIECE_CHARS)
        parts.log.append({ kind: "output", requestId, stream, text: text.slice(at, at + PIECE_CHARS) });
    };
    child[stream].setEncoding("utf8").on("data", (piece: string) => save(masker.push(piece)));
    child[stream].on("close", () => save(masker.flush()));
  }
  return endOf(child, parts.stopped);
}

async function runTurn(parts: RunParts, request: Extract<CloudRequest, { kind: "turn" }>) {
  const { config, log, redact } = parts;
  const options = {
    choiceId: request.choiceId,
    cwd: config.root,
    timeoutMs: config.maxRuntimeMs,
    fullPermissions: true,
    sessionId: log.sessions.get(request.chatId)?.sessionId ?? "",
    env: { ...config.agentEnv, SHELL: "/bin/bash" },
  };
  const child = startRunner(parts, "turn", { text: `${PREFACE}\n\n${request.text}`, options });
  const maskers = { text: redact.stream(), thinking: redact.stream() };
  let result: Record<string, unknown> = NO_RESULT;
  let unread = "";

  function take(line: string): void {
    const message = fieldsOf(parseJson(line));
    if (message.type === "result") result = fieldsOf(message.result);
    if (message.type !== "event" || !isFields(message.event)) return;
    let event = message.event as AgentEvent;
    if (event.kind === "delta") event = { ...event, text: maskers[event.channel].push(event.text) };
    // The masker may still hold back the end of the last piece. It is dropped, since the whole block has it.
    if (event.kind === "text" || event.kind === "thinking") maskers[event.kind].flush();
    log.append({ kind: "agent", requestId: request.id, event });
  }

  child.stderr.resume();
  child.stdout.setEncoding("utf8").on("data", (piece: string) => {
    const lines = (unread + piece).split("\n");
    unread = lines.pop()!;
    lines.forEach(take);
    if (unread.length <= MAX_LINE_CHARS) return;
    child.stdout.destroy();
    stopChild(child);
  });
  await endOf(child, parts.stopped);
  return result;
}

function startRunner({ config, scriptOf }: RunParts, runner: "command" | "turn", input: object) {
  const env = Object.fromEntries(PASSED_VARIABLES.map((name) => [name, process.env[name]]));
  const child = spawn(process.execPath, [scriptOf(runner)], { cwd: config.root, env, detached: true });
  child.stdin.on("error", () => {}).write(`${JSON.stringify(input)}\n`);
  return child;
}

async function endOf(child: ChildProcessWithoutNullStreams, stopped: AbortSignal): Promise<number | null> {
  const timers: NodeJS.Timeout[] = [];
  function stop(): void {
    stopChild(child);
    timers.push(setTimeout(() => stopChild(child, "SIGKILL"), KILL_AFTER_MS));
  }
  stopped.addEventListener("abort", stop);
  // A process that left the command's group may hold the output open for good, and with it the whole workspace.
  child.on("exit", () => {
    stopChild(child, "SIGKILL");
    timers.push(setTimeout(() => [child.stdout, child.stderr].map((stream) => stream.destroy()), 5000));
  });
  try {
    const [code] = await once(child, "close");
    return code;
  } finally {
    stopped.removeEventListener("abort", stop);
    timers.forEach(clearTimeout);
  }
}
