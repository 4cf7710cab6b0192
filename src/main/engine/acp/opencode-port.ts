/** What OpenCode doesn't say over the protocol, it tells on a port of its own. */
import { parseJson } from "../../../common/rules/loose-json.ts";
import { listenOnce } from "../../base/sockets/listen-once.ts";
import type { AcpServer } from "./acp-server.ts";

const ANSWER_MS = 2000;

export type OpencodeServer = Pick<AcpServer, "sessionId" | "launch">;

export async function ownPort(): Promise<string[]> {
  return ["--port", `${await listenOnce(0)}`];
}

/** `cwd` is the session's folder. Undefined when nobody answers. */
export async function askOpencode({ launch }: OpencodeServer, path: string, cwd: string): Promise<unknown> {
  const { OPENCODE_SERVER_USERNAME: user = "opencode", OPENCODE_SERVER_PASSWORD: password } = launch.env;
  const port = /--port\W+(\d+)/.exec(launch.args.join(" "))?.[1];
  const address = `http://127.0.0.1:${port}${path}?directory=${encodeURIComponent(cwd)}`;
  // The name is the user's own and may hold any letter, at which `btoa` would throw.
  const credentials = Buffer.from(`${user}:${password}`).toString("base64");
  const headers = { authorization: `Basic ${credentials}` };
  const told = await fetch(address, { headers, signal: AbortSignal.timeout(ANSWER_MS) })
    .then((answer) => answer.text())
    .catch(() => "");
  return parseJson(told);
}
