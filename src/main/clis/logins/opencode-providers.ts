/**
 * The services that OpenCode can sign in to. Its own question shows a few at a time, but its local server knows them
 * all. That server can run tools, so it gets a password of its own and lives only for the one read.
 */
import { spawn } from "node:child_process";
import { randomBytes } from "node:crypto";
import type { Answer } from "../../../common/contract/answers.ts";
import type { SignInProvider } from "../../../common/contract/records/clis.ts";
import { CLI_FACTS } from "../../../common/rules/clis/agent-clis.ts";
import { fieldsOf, recordsOf, textOf } from "../../../common/rules/loose-json.ts";
import type { Clock } from "../../base/clock.ts";
import { killWhenAppDies } from "../../base/programs/orphan-guard.ts";
import { stopChild } from "../../base/programs/process-group.ts";
import type { AgentShell, Variables } from "../launch/index.ts";

const START_TIMEOUT_MS = 30_000;
const SERVE_ARGS = ["serve", "--port", "0", "--hostname", "127.0.0.1"];
const NO_LIST =
  "OpenCode could not list its providers. Check that OpenCode is installed and up to date, then try again.";

export function isProviderId(id: string): boolean {
  return /^[a-z0-9][\w.-]{0,63}$/i.test(id);
}

export async function listProviders(
  { shell, clock, signal }: { shell: AgentShell; clock: Clock; signal: AbortSignal },
  login: Variables,
): Promise<Answer<{ providers: SignInProvider[] }>> {
  const password = randomBytes(24).toString("hex");
  const own = { ...login, OPENCODE_SERVER_PASSWORD: password };
  const launch = shell.launchFor(CLI_FACTS.opencode.command, SERVE_ARGS, own);
  if (!launch.ok) return launch;

  const server = spawn(launch.command, launch.args, {
    env: { ...launch.env, OPENCODE_SERVER_USERNAME: undefined },
    // OpenCode starts the plugins that lie in its folder, so that must be nobody else's.
    cwd: shell.home,
    detached: shell.os !== "win32",
    stdio: ["ignore", "pipe", "pipe"],
    windowsHide: true,
  });
  killWhenAppDies(server);
  const failed = new AbortController();
  const over = AbortSignal.any([signal, failed.signal]);
  const cancelLimit = clock.after(START_TIMEOUT_MS, () => failed.abort());
  server.on("error", () => failed.abort()).on("exit", () => failed.abort());

  try {
    const base = await addressPrinted([server.stdout, server.stderr], over);
    const headers = { authorization: `Basic ${btoa(`opencode:${password}`)}` };
    const read = async (path: string) => {
      const response = await fetch(base + path, { headers, signal: over, redirect: "error" });
      if (!response.ok) throw new Error(response.statusText);
      return response.json();
    };
    const providers = mergeProviders(...(await Promise.all([read("/provider"), read("/provider/auth")])));
    return providers.length > 0 ? { ok: true, providers } : { ok: false, error: NO_LIST };
  } catch {
    return { ok: false, error: NO_LIST };
  } finally {
    cancelLimit();
    failed.abort();
    stopChild(server, "SIGKILL");
  }
}

function addressPrinted(outputs: NodeJS.ReadableStream[], over: AbortSignal): Promise<string> {
  return new Promise((resolve, reject) => {
    let tail = "";
    over.throwIfAborted();
    over.addEventListener("abort", reject);
    for (const output of outputs) {
      output.on("data", (piece) => {
        tail = (tail + piece).slice(-4096);
        // Something must follow the port, or a piece that ends inside it would name another.
        const address = /listening on (http:\/\/127\.0\.0\.1:\d+)\D/.exec(tail)?.[1];
        if (address) resolve(address);
      });
    }
  });
}

function mergeProviders(listed: unknown, methods: unknown): SignInProvider[] {
  return recordsOf(fieldsOf(listed).all)
    .map((entry) => {
      const id = textOf(entry.id);
      const types = recordsOf(fieldsOf(methods)[id]).map(({ type }) => type);
      const browser = types.includes("oauth");
      return { id, name: textOf(entry.name) || id, browser, key: !browser || types.includes("api") };
    })
    .filter(({ id }) => isProviderId(id))
    .sort((one, other) => one.name.localeCompare(other.name, "en", { sensitivity: "base" }));
}
