/** Makes sure that there is a browser for the app's windows, and installs one where that needs no question. */
import { execFile } from "node:child_process";
import { existsSync } from "node:fs";
import { promisify } from "node:util";
import { findBrowser } from "../src/platform/chromium/find-browser.ts";
import type { Os } from "../src/platform/desktop.ts";

export async function provideBrowser(): Promise<void> {
  const search = { os: process.platform as Os, env: process.env };
  if (findBrowser(search)) return;
  if (process.getuid?.() === 0 && existsSync("/usr/bin/apt-get")) await installChromium();
  if (findBrowser(search)) return;
  console.error(
    "Tamsel needs a browser of the Chromium family: install Chromium, Chrome or Edge, or name its program in TAMSEL_BROWSER.",
  );
  process.exit(1);
}

async function installChromium(): Promise<void> {
  console.log("Installing Chromium ...");
  const aptGet = (...words: string[]) =>
    promisify(execFile)("apt-get", ["-qq", "-o", "DPkg::Lock::Timeout=120", ...words], {
      env: { ...process.env, DEBIAN_FRONTEND: "noninteractive" },
      maxBuffer: 100_000_000,
      timeout: 900_000,
    });
  try {
    await aptGet("update");
    await aptGet("install", "--yes", "--no-install-recommends", "chromium");
  } catch (error) {
    console.error((error as Error).message);
  }
}
