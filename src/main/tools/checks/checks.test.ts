import assert from "node:assert/strict";
import { mkdirSync, symlinkSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { before, type TestContext, test } from "node:test";
import { BUILD } from "../../../../scripts/build.ts";
import { provideBuild } from "../../../../test/build.ts";
import { scratchFolder } from "../../../../test/folders.ts";
import { runProgram } from "../../base/programs/run-program.ts";
import { agentToolsDir, toolScript } from "../../base/tool-scripts.ts";
import { discover } from "./find-checks.ts";

before(provideBuild);

function repository(t: TestContext, files: Record<string, string>): string {
  const folder = scratchFolder(t);
  for (const [name, text] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, name)), { recursive: true });
    writeFileSync(join(folder, name), text);
  }
  return folder;
}

test("the checks of a feature come first, by how many of its words they hold", (t) => {
  const scripts = { "test:unit": "run login", lint: "lint .", build: "make", e2e: 4 };
  const folder = repository(t, {
    "package.json": JSON.stringify({ scripts }),
    "broken/package.json": "{",
    "src/login.spec.tsx": "",
    "src/login.ts": "",
    "tools/deep/check-login-window.sh": "",
    "tools/login-lint.py": "",
    "lib/test_login.py": "",
    "lib/Login_Test.py": "",
    "node_modules/login.test.js": "",
    ".git/login.test.js": "",
  });
  symlinkSync(join(folder, "src"), join(folder, "linked"));

  const { matches, scripts: others, truncated } = discover(folder, "Login, window!");

  assert.deepEqual(
    matches.map(({ file, score }) => [file, score]),
    [
      ["tools/deep/check-login-window.sh", 2],
      ["lib/Login_Test.py", 1],
      ["lib/test_login.py", 1],
      ["package.json", 1],
      ["src/login.spec.tsx", 1],
    ],
  );
  assert.deepEqual(others, [
    { kind: "package script", file: "package.json", name: "lint", command: "lint ." },
  ]);
  assert.equal(truncated, false);
  assert.throws(() => discover(folder, "?! é"), /^Error: Say which feature to find checks for\.$/);
});

test("a search that is cut short says so", (t) => {
  const many = Object.fromEntries(Array.from({ length: 21 }, (_, index) => [`a${index}.test.js`, ""]));
  const cut = discover(repository(t, many), "test");
  assert.deepEqual([cut.matches.length, cut.truncated], [20, true]);
  const deep = discover(
    repository(t, { "1/2/3/4/5/6/7/a.test.js": "", "1/2/3/4/5/6/b.test.js": "" }),
    "test",
  );
  assert.deepEqual([deep.matches.map(({ file }) => file), deep.truncated], [["1/2/3/4/5/6/b.test.js"], true]);
});

test("a desktop check runs as by itself, and its page's failures are told", async (t) => {
  const cwd = repository(t, {
    "check.cjs": `if (require.main !== module) process.exit(9);
      const page = desktop.windows.createPage({ kind: "check", file: "agent-notice/agent-notice.html" });
      page.onLoaded(() => page.run("console.error('It broke.')"));
      page.onConsole(() => {
        console.log(process.argv.slice(1).join(" "));
        process.exit(3);
      });
      desktop.windows.create({ width: 300, height: 200 }).addView(page);`,
    "check.txt": "",
  });
  const command = (...words: string[]) =>
    runProgram(
      {
        command: process.execPath,
        args: [toolScript(agentToolsDir(BUILD), "tamsel-checks-cli"), ...words],
        cwd,
        env: { ...process.env, TAMSEL_HEADLESS: "1" },
      },
      { timeoutMs: 120_000 },
    );
  const { code, stdout, stderr } = await command("desktop", "check.cjs", "one");
  assert.deepEqual([code, stdout], [3, `${join(cwd, "check.cjs")} one\n`], stderr);
  assert.match(stderr, /^\[Tamsel check\] Renderer error: It broke\./m);
  assert.match((await command("desktop", "check.txt")).stderr, /^Name an existing desktop check/);
  assert.match((await command("desktop", "gone.js")).stderr, /^ENOENT/);
  assert.equal((await command("dance")).code, 1);
});
