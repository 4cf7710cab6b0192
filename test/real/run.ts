/** Runs the cases inside the namespaces that `scripts/test-real.ts` has made, a few at a time. */
import { globSync } from "node:fs";
import { availableParallelism } from "node:os";
import { describe, test } from "node:test";
import { type RealCase, realComputer } from "./computer.ts";
import { KNOWLEDGE_PATHS } from "./knowledge-paths.ts";
import { MAIN_PATHS } from "./main-paths.ts";
import { REAL_CLIS } from "./real-clis.ts";

const LONGEST_CASE_MS = 180_000;

const wanted = (process.argv[2] ?? "").toLowerCase();
const chosen = [];
for (const cli of REAL_CLIS) {
  const cases: Record<string, RealCase> = { ...MAIN_PATHS, ...KNOWLEDGE_PATHS };
  for (const file of globSync(`${cli.id}/*.cases.ts`, { cwd: import.meta.dirname }).sort())
    Object.assign(cases, (await import(`./${file}`)).CASES);
  chosen.push(...Object.entries(cases).map(([name, run]) => ({ cli, name: `${cli.id}: ${name}`, run })));
}
const cases = chosen.filter(({ name }) => name.toLowerCase().includes(wanted));
if (cases.length === 0) {
  console.error(`No case has "${wanted}" in its name.`);
  process.exit(1);
}

describe("the real CLIs", { concurrency: Math.ceil(availableParallelism() / 2) }, () => {
  for (const { cli, name, run } of cases) {
    const skip = Object.entries(cli.skips ?? {}).find(([part]) => name.includes(part))?.[1];
    test(name, { skip, timeout: LONGEST_CASE_MS }, (t) =>
      run((setting) => realComputer(t, setting.cli ?? cli, setting), t),
    );
  }
});
