/** How an agent's command asks the app. It is bundled into every such command, so keep its imports few. */
import { connect } from "node:net";
import { parseJson } from "../../../common/rules/loose-json.ts";
import { systemClock, within } from "../clock.ts";
import { readLine } from "./socket-line.ts";

export interface CallLimits {
  timeoutMs: number;
  maxAnswerChars: number;
}

/** `sentenceFor` puts a problem into words. */
export type CallResult =
  | { ok: true; answer: unknown }
  /** `code` is the system's, such as "ENOENT" when the app is not running. */
  | { ok: false; problem: "unreachable"; code: string }
  /** A sandbox keeps the command from the app, which runs. */
  | { ok: false; problem: "sandboxed" }
  /** "no-answer" is a clean close, and so the success of a request that has no answer. */
  | { ok: false; problem: "no-answer" | "timeout" | "too-large" | "not-json" };

const SANDBOXED = ["EPERM", "EACCES"];
export const OUTSIDE_SANDBOX =
  "This shell is in a sandbox, which keeps it from Tamsel. Where you may ask for it, run this same command outside the sandbox.";

/** One request on a connection of its own. `path` must not be empty. */
export async function askApp(path: string, request: object, limits: CallLimits): Promise<CallResult> {
  const line = `${JSON.stringify(request)}\n`;
  const socket = connect({ path });
  // The sending side stays open: a named pipe can't be half closed.
  socket.write(line);
  const read = await within(systemClock, limits.timeoutMs, readLine(socket, limits.maxAnswerChars), null);
  socket.destroy();

  if (!read) return { ok: false, problem: "timeout" };
  if (read.state === "broken") {
    const code = read.error.code ?? read.error.message;
    return SANDBOXED.includes(code)
      ? { ok: false, problem: "sandboxed" }
      : { ok: false, problem: "unreachable", code };
  }
  if (read.state === "too-large") return { ok: false, problem: "too-large" };
  if (read.state === "ended") return { ok: false, problem: "no-answer" };
  const answer = parseJson(read.text);
  return answer === undefined ? { ok: false, problem: "not-json" } : { ok: true, answer };
}

/** Asks on a socket of `AgentCommand`, with the chat and the key that the turn was given under this prefix. */
export async function askAsChat(prefix: string, request: object, limits: CallLimits): Promise<CallResult> {
  const [path, chat, key] = ["SOCK", "CHAT", "KEY"].map((name) => process.env[`${prefix}_${name}`]);
  if (!path) return { ok: false, problem: "unreachable", code: "ENOENT" };
  return askApp(path, { ...request, chat, key }, limits);
}

/** A failed call in words for an agent. */
export function sentenceFor(
  failure: CallResult & { ok: false },
  tooSlow = "The Tamsel app did not answer in time.",
): string {
  switch (failure.problem) {
    case "unreachable":
      return `The Tamsel app could not be reached (${failure.code}). Is it still running?`;
    case "sandboxed":
      return OUTSIDE_SANDBOX;
    case "timeout":
      return tooSlow;
    case "too-large":
      return "The reply from the Tamsel app was too large.";
    case "not-json":
      return "The Tamsel app sent a reply that could not be read.";
    case "no-answer":
      return "The Tamsel app closed the connection without an answer.";
  }
}
