/**
 * Yarn makes a folder in the temporary one for each script that it runs, and puts it first in the script's `PATH`. A dev server
 * of another project's would start what an agent has put there.
 */
import { readdirSync, readFileSync } from "node:fs";
import { basename, join } from "node:path";
import { realPathIfMade } from "../../base/files/links.ts";
import { attempt } from "../../base/thrown.ts";

const PLACE = /^(yarn--|xfs-)/;

const KNOWN_MS = 60_000;

let known = { names: "", running: [] as string[], until: 0 };

/**
 * Those of scripts that run. Yarn leaves the others there, so there may be hundreds. Only Linux tells, and on a Mac they lie
 * where Codex can't write.
 */
export function runningPrograms(): string[] {
  const top = realPathIfMade("/tmp");
  const names = namesIn(top, PLACE);
  // To ask every process takes some milliseconds, and several times that when it doesn't block.
  if (names.length > 0 && (names.join() !== known.names || performance.now() > known.until)) {
    const variables = namesIn("/proc", /^\d/).map((id) =>
      attempt(() => readFileSync(`/proc/${id}/environ`, "latin1")),
    );
    const all = variables.join();
    const running = names.filter((name) => all.includes(name));
    known = { names: names.join(), running, until: performance.now() + KNOWN_MS };
  }
  return names.filter((name) => known.running.includes(name)).map((name) => join(top, name));
}

/** They come and go, and a process that was started before goes on. */
export function isRunningProgram(path: string): boolean {
  return PLACE.test(basename(path));
}

function namesIn(folder: string, which: RegExp): string[] {
  return (attempt(() => readdirSync(folder)) ?? []).filter((name) => which.test(name));
}
