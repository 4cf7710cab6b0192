/** Run by hand, once for a project with old memory: `review <project>`, and after reading its report, `apply`. */
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { basename, join, resolve } from "node:path";
import { systemClock } from "../../base/clock.ts";
import { runProgram } from "../../base/programs/run-program.ts";
import { buildReviewerArgv, createAgentModels, createAgentShell } from "../../clis/index.ts";
import { EXTRACT_TIMEOUT_MS } from "../extract/extractor.ts";
import { memoryOf } from "../store/place.ts";
import { applyReport } from "./apply.ts";
import { writeReport } from "./report.ts";
import { REVIEW_MODEL, review } from "./review.ts";

const [node = "", script = "", verb, target, ...flags] = process.argv;
try {
  if (verb === "review" && target) await reviewProject(resolve(target));
  else if (verb === "apply" && target) {
    const report = JSON.parse(readFileSync(target, "utf8"));
    console.log(JSON.stringify(await applyReport(await memoryOf(report.repoPath), report, Date.now())));
  } else {
    console.error(`usage: ${basename(script)} review <project> [--batch N] [--parallel N] [--limit N]`);
    console.error(`       ${basename(script)} apply <report.json>`);
    process.exitCode = 1;
  }
} catch (error) {
  console.error(`tamsel-memory-review: ${error instanceof Error ? error.stack : error}`);
  process.exitCode = 1;
}

async function reviewProject(repoPath: string): Promise<void> {
  const place = await memoryOf(repoPath);
  const shell = createAgentShell();
  await shell.warmLoginPath();
  const models = createAgentModels({ clock: systemClock });
  const run = buildReviewerArgv(models, REVIEW_MODEL, {
    lean: true,
    env: shell.runEnv(),
    home: shell.home,
    os: shell.os,
  });
  const launch = run && shell.launchFor(run.command, run.args, run.env);
  if (!launch?.ok) throw new Error(launch?.error ?? "Unknown model");

  // The model runs in an empty folder, so that no hook of the project's runs. In the system's temporary
  // folder, other agents could leave hooks.
  const cwd = mkdtempSync(join(shell.home, ".tamsel-memory-review-"));
  try {
    const report = await review(place, {
      now: Date.now(),
      batchSize: flag("--batch"),
      parallel: flag("--parallel"),
      limit: flag("--limit"),
      runModel: async (input) =>
        (await runProgram({ ...launch, cwd }, { input, timeoutMs: EXTRACT_TIMEOUT_MS })).stdout,
      onBatch: ({ done, total, decided, size }) =>
        console.log(`batch ${done}/${total}: ${decided} of ${size} decided`),
    });
    const count = (verdict: string) => report.items.filter((item) => item.verdict === verdict).length;
    console.log(`\nkeep ${count("keep")}, drop ${count("drop")}, not decided ${count("unsure")}`);
    console.log(`report: ${writeReport(place, report, [node, script])}`);
  } finally {
    rmSync(cwd, { recursive: true, force: true });
  }
}

function flag(name: string): number | undefined {
  const value = flags.includes(name) ? Math.floor(Number(flags[flags.indexOf(name) + 1])) : 0;
  return value > 0 ? value : undefined;
}
