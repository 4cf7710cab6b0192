/**
 * Where its model service can't be reached, or is at a limit, OpenCode tries again, perhaps after hours. Over the protocol it
 * says nothing of that, but it does on a port of its own.
 */
import { fieldsOf, numberOf, parseJson, textOf } from "../../../common/rules/loose-json.ts";
import { resetWords } from "../../base/region-time.ts";
import { listenOnce } from "../../base/sockets/listen-once.ts";
import type { AcpServer } from "./acp-server.ts";

const ANSWER_MS = 2000;
const LIMIT = /limit|quota|too many requests/i;

export async function ownPort(): Promise<string[]> {
  return ["--port", `${await listenOnce(0)}`];
}

/** Why the session's turn waits. Empty when it doesn't, or when nobody answers. */
export async function waitOf(
  { sessionId, launch }: Pick<AcpServer, "sessionId" | "launch">,
  cwd: string,
  now: number,
): Promise<string> {
  const { OPENCODE_SERVER_USERNAME: user = "opencode", OPENCODE_SERVER_PASSWORD: password } = launch.env;
  const port = /--port\W+(\d+)/.exec(launch.args.join(" "))?.[1];
  const address = `http://127.0.0.1:${port}/session/status?directory=${encodeURIComponent(cwd)}`;
  const headers = { authorization: `Basic ${btoa(`${user}:${password}`)}` };
  const told = await fetch(address, { headers, signal: AbortSignal.timeout(ANSWER_MS) })
    .then((answer) => answer.text())
    .catch(() => "");
  const { type, message, next } = fieldsOf(fieldsOf(parseJson(told))[sessionId]);
  if (type !== "retry") return "";
  // By the service's own words, a limit of seconds would pass for a plan that is used up.
  return LIMIT.test(textOf(message))
    ? `This model's maker has set a limit. OpenCode goes on ${resetWords(numberOf(next), now)}.`
    : textOf(message);
}
