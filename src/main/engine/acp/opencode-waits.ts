/**
 * Where its model service can't be reached, or is at a limit, OpenCode tries again, perhaps after hours. Over the protocol it
 * says nothing of that, but it does on a port of its own.
 */
import { fieldsOf, parseJson, textOf } from "../../../common/rules/loose-json.ts";
import { listenOnce } from "../../base/sockets/listen-once.ts";
import type { Launch } from "../../clis/launch/index.ts";

const ANSWER_MS = 2000;

export async function ownPort(): Promise<string[]> {
  return ["--port", `${await listenOnce(0)}`];
}

/** Why the session's turn waits, in the words of its model service. Empty when it doesn't, or when nobody answers. */
export async function waitOf(sessionId: string, cwd: string, { args, env }: Launch): Promise<string> {
  const port = /--port\W+(\d+)/.exec(args.join(" "))?.[1];
  const address = `http://127.0.0.1:${port}/session/status?directory=${encodeURIComponent(cwd)}`;
  const { OPENCODE_SERVER_USERNAME: user = "opencode", OPENCODE_SERVER_PASSWORD: password } = env;
  const authorization = `Basic ${btoa(`${user}:${password}`)}`;
  const signal = AbortSignal.timeout(ANSWER_MS);
  const told = await fetch(address, { headers: { authorization }, signal })
    .then((answer) => answer.text())
    .catch(() => "");
  const { type, message } = fieldsOf(fieldsOf(parseJson(told))[sessionId]);
  return type === "retry" ? textOf(message) : "";
}
