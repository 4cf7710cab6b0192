import assert from "node:assert/strict";
import { test } from "node:test";
import { scratchFolder } from "../../../test/folders.ts";
import { JOB_RULES } from "../../common/rules/rights/command-rules.ts";
import { runJobCommand } from "./job-command.ts";

test("a job starts only if its agent may run each of its commands directly", async (t) => {
  const root = scratchFolder(t);
  const cases: [rules: object, refused: string[], started: string[]][] = [
    [
      { "git *": "deny", "git status*": "allow" },
      ["git push", "git status && git push", "(git push)", "cd . && git status | git apply"],
      ["git status", "git status -s; echo git push", "gitk"],
    ],
    [
      { "make *": "deny" },
      [
        ...["make", "CI=1 timeout -k 5 60 make all", "if ! make; then exit 1; fi", "set -e\nmake"],
        ...[
          "bash -o pipefail -ec 'cd a && make'",
          'sh -c "make $GOAL"',
          "V=$(make version) npm test",
          "npm ci & make>log",
          "ls | xargs -n 1 -I {} make {}",
        ],
      ],
      ["makepkg", "npm run make", "echo 'Now; make' | cat", "npm test > make 2>&1"],
    ],
    [{ "*": "deny", "npm *": "allow" }, ["echo a"], ["npm ci && npm test > $LOG 2>&1"]],
    [{ "rm *": "ask" }, ["npm ci && rm -r build"], ["npm ci"]],
    // These rules ask about every job.
    [{ "*": "ask", "rm *": "deny" }, ["rm -r build"], ["make"]],
    [{}, [], ["make"]],
  ];
  let jobs = 0;
  const answerTo = (rules: object, command: string, verify: string) =>
    runJobCommand(["start", "--key", `j${++jobs}`, "--command", command, "--verify", verify], root, {
      execPath: process.execPath,
      // The worker ends at once.
      workerPath: "-v",
      env: { TAMSEL_JOB_ROOT: root, [JOB_RULES]: JSON.stringify(rules) },
    }).catch((error: Error) => error.message);
  for (const [rules, refused, started] of cases) {
    for (const line of refused)
      assert.match(await answerTo(rules, line, ""), /rules deny|has to be asked/, line);
    for (const line of started)
      assert.match(await answerTo(rules, line, "npm -v"), /"status":"starting"/, line);
  }
  assert.match(await answerTo({ "rm *": "deny" }, "make", "rm -r build"), /rules deny "rm -r build"/);
});
