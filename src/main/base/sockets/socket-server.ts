/** A local socket on which agents' commands reach the app: one line of JSON in, one out, and the connection ends. */
import { once } from "node:events";
import { chmodSync, rmSync } from "node:fs";
import { createServer, type Server, type Socket } from "node:net";
import { parseJson } from "../../../common/rules/loose-json.ts";
import { within } from "../clock.ts";
import type { Services } from "../host.ts";
import { messageOf } from "../page-registry.ts";
import { createLocalSocketPath } from "./local-socket-path.ts";
import { readLine } from "./socket-line.ts";

/** How long a command may take to send its request, and again to take its answer. */
const PEER_MS = 30_000;

const PROBLEMS = {
  silent: "The request did not arrive in time.",
  "too-large": "The request is too large.",
  "not-json": "The request could not be read.",
  "too-slow": "Tamsel did not finish in time.",
};

/** "failed" is whatever `answer` threw. */
export type SocketProblem = keyof typeof PROBLEMS | "failed";

export interface SocketOptions {
  /** The socket's file in the data folder, such as "agent-memory.sock". */
  name: string;
  /** What the log calls it. */
  label: string;
  maxRequestChars: number;
  /** How long `answer` may take. The work is not stopped when the time is up. */
  maxAnswerMs: number;
  /** A connection beyond these is dropped at once. */
  maxConnections?: number;
  /** Any process of this user may have sent the request, so check all of it. Undefined answers nothing. */
  answer(request: unknown): unknown;
  /** The answer to a problem, where that is not `{ ok: false, error: sentence }`. */
  refuse?(sentence: string, problem: SocketProblem): unknown;
}

export interface SocketServer {
  /** Empty while it is not listening. A command is given its variable only while there is a path. */
  path(): string;
  /** For the `serve` phase. A failure is logged, and leaves the path empty. */
  open(): Promise<void>;
  /** For the `stopIntake` phase. Drops the open connections and removes the socket's file. */
  close(): void;
}

export function createSocketServer(
  { os, dataDir, clock, log }: Pick<Services, "os" | "dataDir" | "clock" | "log">,
  options: SocketOptions,
): SocketServer {
  const { label, refuse = (error) => ({ ok: false, error }) } = options;
  const connections = new Set<Socket>();
  let server: Server | null = null;
  let opening: Promise<void> | null = null;
  let path = "";

  async function listen(): Promise<void> {
    const own = createServer({ allowHalfOpen: true }, serve).unref();
    if (options.maxConnections) own.maxConnections = options.maxConnections;
    server = own;
    try {
      const address = createLocalSocketPath({ dataDir, os })(options.name);
      // Only one app runs on a data folder, so a file that is there was left by a crash. A named pipe has no file.
      if (os !== "win32") rmSync(address, { force: true });
      own.listen(address);
      await Promise.race([once(own, "listening"), once(own, "close")]);
      if (server !== own) return;
      if (os !== "win32") chmodSync(address, 0o600);
      path = address;
      own.on("error", (error) => {
        log(`[tamsel] ${label} listener error: ${error.message}`);
        close();
      });
    } catch (error) {
      log(`[tamsel] ${label} listener could not start: ${messageOf(error)}`);
      if (server === own) close();
    }
  }

  function close(): void {
    server?.close();
    for (const socket of connections) socket.destroy();
    server = null;
    opening = null;
    path = "";
  }

  async function serve(socket: Socket): Promise<void> {
    connections.add(socket);
    socket.on("close", () => connections.delete(socket));
    const reply = await replyTo(socket).catch((error) => lineOf(refuse(messageOf(error), "failed")));
    if (socket.destroyed) return;
    socket.end(reply);
    socket.on(
      "close",
      clock.after(PEER_MS, () => socket.destroy()),
    );
  }

  async function replyTo(socket: Socket): Promise<string> {
    const refusal = (problem: keyof typeof PROBLEMS) => lineOf(refuse(PROBLEMS[problem], problem));
    const read = await within(clock, PEER_MS, readLine(socket, options.maxRequestChars), null);
    if (!read) return refusal("silent");
    if (read.state === "broken") return "";
    if (read.state === "too-large") return refusal("too-large");
    const request = parseJson(read.text);
    if (request === undefined) return refusal("not-json");
    const answered = Promise.resolve(options.answer(request)).then(lineOf);
    return (await within(clock, options.maxAnswerMs, answered, null)) ?? refusal("too-slow");
  }

  return { path: () => path, open: () => (opening ??= listen()), close };
}

function lineOf(answer: unknown): string {
  return answer === undefined ? "" : `${JSON.stringify(answer)}\n`;
}
