/** Starts the install script, which waits for the app's end, puts the new one in its place and opens it. */
import { spawn } from "node:child_process";
import { realpathSync } from "node:fs";
import { dirname, join } from "node:path";
import { writeWhole } from "../../base/files/whole-file.ts";
import { stopChild } from "../../base/programs/process-group.ts";
import type { Environment } from "../../base/system.ts";
import { attempt } from "../../base/thrown.ts";
import { INSTALL_SCRIPT } from "./install-script.ts";

export interface HandOver {
  image: string;
  /** The app's own folder, such as "/Applications/Tamsel.app". */
  bundle: string;
  env: Environment;
  /** The process whose end the script waits for. */
  pid?: number;
}

/** Rejects when the script doesn't start. Answers a function that stops it, for an app that stays open. */
export async function installAndRelaunch({ image, bundle, env, pid = process.pid }: HandOver) {
  // Beside the image, in the app's own data: agents in a sandbox may write to the temporary folder.
  const script = join(dirname(image), "install.sh");
  writeWhole(script, INSTALL_SCRIPT, { ownerOnly: true });
  const log = join(dirname(image), "install.log");
  const child = spawn("/bin/bash", [script, String(pid), image, bundle, log], {
    detached: true,
    stdio: "ignore",
    env,
  });
  await new Promise((resolve, reject) => child.once("spawn", resolve).once("error", reject));
  child.unref();
  return () => stopChild(child);
}

/** Links are followed: the app itself must be replaced, and not a link that leads to it from an older name. */
export function installedAppPath(execPath: string): string {
  const real = attempt(() => realpathSync(execPath)) ?? execPath;
  const end = real.indexOf(".app/Contents/MacOS/");
  return end < 0 ? "/Applications/quenbar.app" : real.slice(0, end + ".app".length);
}
