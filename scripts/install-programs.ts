/** Installs programs from Debian's packages, where that needs no question. */
import { execFile } from "node:child_process";
import { existsSync } from "node:fs";
import { promisify } from "node:util";

export async function installPrograms(what: string, ...packages: string[]): Promise<void> {
  if (process.getuid?.() !== 0 || !existsSync("/usr/bin/apt-get")) return;
  console.log(`Installing ${what} ...`);
  const aptGet = (...words: string[]) =>
    promisify(execFile)("apt-get", ["-qq", "-o", "DPkg::Lock::Timeout=120", ...words], {
      env: { ...process.env, DEBIAN_FRONTEND: "noninteractive" },
      maxBuffer: 100_000_000,
      timeout: 900_000,
    });
  try {
    await aptGet("update");
    await aptGet("install", "--yes", "--no-install-recommends", ...packages);
  } catch (error) {
    console.error((error as Error).message);
  }
}
