/** How much later a turn starts for the snapshot of a large repository. */
import { mkdtempSync, rmSync, utimesSync, writeFileSync } from "node:fs";
import { homedir, tmpdir } from "node:os";
import { join } from "node:path";
import { systemClock } from "../../src/main/base/clock.ts";
import { createAgentShell } from "../../src/main/clis/index.ts";
import { snapshotWithin } from "../../src/main/outputs/changes/collect.ts";
import { createGit } from "../../src/main/projects/git.ts";
import { git, made, repository } from "../git.ts";
import { type Figure, ms, percentile } from "./figures.ts";

const FILES = 20_000;
const LIMIT_MS = 100;
const ROUNDS = 9;

export async function measure(): Promise<Figure[]> {
  const folder = repository(mkdtempSync(join(tmpdir(), "tamsel-bench-")));
  try {
    const fileAt = (at: number) => join(made(folder, `package-${at % 40}`, `part-${at % 1000}`), `${at}.ts`);
    for (let at = 0; at < FILES; at++) {
      writeFileSync(fileAt(at), "export {};\n");
      // Git reads a file that is as new as its index again at every look.
      utimesSync(fileAt(at), 1, 1);
    }
    git(folder, "add", "-A");
    git(folder, "commit", "-q", "-m", "All");
    for (let at = 0; at < 20; at++) writeFileSync(fileAt(at), "changed\n");

    const surroundings = { git: createGit(createAgentShell()), clock: systemClock, home: homedir() };
    const times = { snapshot: [] as number[], status: [] as number[] };
    let found = 0;
    for (let round = 0; round < ROUNDS; round++) {
      const began = performance.now();
      const snapshot = await snapshotWithin(surroundings, folder, { outside: [] });
      const between = performance.now();
      git(folder, "--no-optional-locks", "status", "--porcelain", "-uall");
      times.snapshot.push(between - began);
      times.status.push(performance.now() - between);
      found = [...(snapshot?.repos.values() ?? [])][0]?.files.size ?? 0;
    }
    const usual = percentile(times.snapshot, 0.5);
    return [
      {
        what: "the snapshot before a turn, in a repository of 20,000 files",
        measured: ms(usual),
        against: `at most ${LIMIT_MS} ms; git status alone ${ms(percentile(times.status, 0.5))}`,
        holds: usual <= LIMIT_MS && found === 20,
      },
    ];
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}
