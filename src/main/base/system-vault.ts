/** Each system's own place for a user's secrets, asked through the tool it comes with. */
import { randomUUID } from "node:crypto";
import type { Os } from "../../platform/desktop.ts";
import { runGuarded } from "./programs/orphan-guard.ts";
import type { Environment } from "./system.ts";

/** Both reject when the vault is missing, locked or refuses. */
export interface Vault {
  /** Takes a key in hex digits, and returns the ticket that gets it back. A ticket is no secret. */
  put(key: string): Promise<string>;
  get(ticket: string): Promise<string>;
}

/** Answers what the tool printed, and rejects when it fails. */
type RunTool = (command: string, args: string[], input?: string) => Promise<string>;

const SERVICE = "Tamsel";
/** A locked vault asks its user for the password, and the tool waits for that. */
const TOOL_LIMIT_MS = 120_000;

/** A key always travels on the tool's input: every user of the computer can read a command line. */
export function systemVault(os: Os, env: Environment, run: RunTool = toolRunner(env)): Vault {
  // The vault is the user's, whatever folders the app is given: an app under test must stay out of it.
  if (env.TAMSEL_SYSTEM_VAULT === "off") return { put: switchedOff, get: switchedOff };
  return { darwin: keychain, linux: secretService, win32: dataProtection }[os](run);
}

function keychain(run: RunTool): Vault {
  const tool = "/usr/bin/security";
  return {
    async put(key) {
      const ticket = randomUUID();
      await run(tool, ["-i"], `add-generic-password -s ${SERVICE} -a ${ticket} -w ${key}\n`);
      return ticket;
    },
    get: (ticket) => run(tool, ["find-generic-password", "-s", SERVICE, "-a", ticket, "-w"]),
  };
}

function secretService(run: RunTool): Vault {
  return {
    async put(key) {
      const ticket = randomUUID();
      await run("secret-tool", ["store", `--label=${SERVICE}`, "service", SERVICE, "account", ticket], key);
      return ticket;
    },
    get: (ticket) => run("secret-tool", ["lookup", "service", SERVICE, "account", ticket]),
  };
}

/** Windows keeps nothing: the ticket is the key itself, encrypted for this user. */
function dataProtection(run: RunTool): Vault {
  function through(method: "Protect" | "Unprotect", base64: string): Promise<string> {
    const script = [
      "$ErrorActionPreference = 'Stop'",
      "Add-Type -AssemblyName System.Security",
      "$given = [Convert]::FromBase64String([Console]::In.ReadToEnd())",
      `[Convert]::ToBase64String([Security.Cryptography.ProtectedData]::${method}($given, $null, 'CurrentUser'))`,
    ].join("; ");
    return run("powershell.exe", ["-NoProfile", "-NonInteractive", "-Command", script], base64);
  }
  return {
    put: (key) => through("Protect", Buffer.from(key, "hex").toString("base64")),
    get: async (ticket) => Buffer.from(await through("Unprotect", ticket), "base64").toString("hex"),
  };
}

async function switchedOff(): Promise<never> {
  throw new Error("The system's secret store is switched off.");
}

function toolRunner(env: Environment): RunTool {
  return async (command, args, input) => {
    const { ok, stdout, code } = await runGuarded(
      { command, args, env },
      { timeoutMs: TOOL_LIMIT_MS, input },
    );
    if (!ok) throw new Error(`${command} ended with ${code}.`);
    return stdout.trim();
  };
}
