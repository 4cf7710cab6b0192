/** Sleep and the battery, through the plain programs and files of each system. */
import { execFile, spawn } from "node:child_process";
import { readdir, readFile } from "node:fs/promises";
import { join } from "node:path";
import { promisify } from "node:util";
import type { Os } from "../desktop.ts";

export const AWAKE_REASON = "Agents are working";

/** The flags are: until further notice, the system, the display. */
const STAY_AWAKE_SCRIPT = [
  `$call = '[DllImport("kernel32.dll")] public static extern uint SetThreadExecutionState(uint flags);'`,
  "(Add-Type -MemberDefinition $call -Name Power -PassThru)::SetThreadExecutionState([uint32]2147483651)",
  "[Console]::In.ReadToEnd()",
].join("; ");

/**
 * Programs that keep the computer awake until their input ends, so none outlives an app that was killed. They
 * only hold off the sleep of an idle computer: its user can still send it to sleep.
 */
const SLEEP_BLOCKERS: Record<Os, [program: string, ...args: string[]]> = {
  darwin: ["/usr/bin/caffeinate", "-d", "-i", "/bin/cat"],
  linux: ["systemd-inhibit", "--what=idle", "--who=Tamsel", `--why=${AWAKE_REASON}`, "cat"],
  win32: [
    "powershell.exe",
    "-NoProfile",
    "-NonInteractive",
    "-EncodedCommand",
    Buffer.from(STAY_AWAKE_SCRIPT, "utf16le").toString("base64"),
  ],
};

/** Blocks sleep until the answer is called. `failed` hears when the system won't. */
export function blockSleep(os: Os, env: NodeJS.ProcessEnv, failed: (why: string) => void): () => void {
  const [program, ...args] = SLEEP_BLOCKERS[os];
  const child = spawn(program, args, { env, stdio: ["pipe", "ignore", "ignore"], windowsHide: true });
  child.on("error", (error) => failed(error.message));
  child.on("exit", (code) => code && failed(`${program} ended with ${code}`));
  child.stdin.on("error", () => {});
  return () => void child.stdin.end();
}

const BATTERY_TOOL_MS = 2000;

/** Null on mains power, and undefined when the system doesn't say. */
export async function batteryPercent(
  os: Os,
  supplies = "/sys/class/power_supply",
): Promise<number | null | undefined> {
  try {
    if (os === "linux") return await readSupplies(supplies);
    if (os === "win32") return null;
    const { stdout } = await promisify(execFile)("/usr/bin/pmset", ["-g", "batt"], {
      timeout: BATTERY_TOOL_MS,
    });
    return percentInPmset(stdout);
  } catch {
    return undefined;
  }
}

export function percentInPmset(report: string): number | null | undefined {
  if (!report.includes("'Battery Power'")) return report.includes("'AC Power'") ? null : undefined;
  const percent = /(\d+)%/.exec(report)?.[1];
  return percent ? Number(percent) : undefined;
}

async function readSupplies(folder: string): Promise<number | null | undefined> {
  const read = async (supply: string) => {
    const fact = (name: string) =>
      readFile(join(folder, supply, name), "utf8").then(
        (text) => text.trim(),
        () => "",
      );
    const [type, scope, status, capacity] = await Promise.all(
      ["type", "scope", "status", "capacity"].map(fact),
    );
    // A mouse's battery is listed too.
    return type === "Battery" && scope !== "Device" ? [{ status, capacity }] : [];
  };
  const batteries = (await Promise.all((await readdir(folder)).map(read))).flat();
  // For a moment a battery may refuse to be read.
  const readable = batteries.filter(({ status, capacity }) => status && capacity);
  if (readable.length === 0 && batteries.length > 0) return undefined;
  if (!readable.some(({ status }) => status === "Discharging")) return null;
  return Math.max(...readable.map(({ capacity }) => Number(capacity)));
}
