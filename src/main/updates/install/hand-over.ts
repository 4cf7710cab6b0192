/** Leaves the app to the install script, which waits for its end, puts the new one in its place and opens it. */
import { spawn } from "node:child_process";
import { mkdtempSync, realpathSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { stopChild } from "../../base/process-group.ts";
import type { Environment } from "../../base/system.ts";
import { INSTALL_SCRIPT } from "./install-script.ts";

export interface HandOver {
  image: string;
  /** The app's own folder, such as "/Applications/Tamsel.app". */
  bundle: string;
  env: Environment;
  /** The process whose end it waits for. */
  pid?: number;
}

/** Rejects when the script doesn't start. Its answer takes the order back, for an app that stays open. */
export async function installAndRelaunch({ image, bundle, env, pid = process.pid }: HandOver) {
  const script = join(mkdtempSync(join(tmpdir(), "zp-helper-")), "zp-update.sh");
  writeFileSync(script, INSTALL_SCRIPT, { mode: 0o755 });
  const log = join(tmpdir(), "zp-update.log");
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
  let real = execPath;
  try {
    real = realpathSync(execPath);
  } catch {
    // The path then stands as it is.
  }
  const end = real.indexOf(".app/Contents/MacOS/");
  return end < 0 ? "/Applications/quenbar.app" : real.slice(0, end + ".app".length);
}
