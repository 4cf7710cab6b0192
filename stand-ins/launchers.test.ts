import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { after, test } from "node:test";
import { createAgentShell } from "../src/main/clis/launch/index.ts";
import { makeFallbackLaunchers, playedByStandIns } from "./launchers.ts";
import { openStage } from "./stage.ts";

const folder = mkdtempSync(join(tmpdir(), "tamsel-launchers-"));
after(() => rmSync(folder, { recursive: true, force: true }));

const REAL = "#!/bin/sh\necho real\n";
const versionIn = (env: NodeJS.ProcessEnv) =>
  execFileSync("claude", ["--version"], { env, encoding: "utf8" }).trim();

test("a stand-in plays only on a computer without any agent", () => {
  const cases: [string, (path: string) => void, boolean][] = [
    ["nothing", () => {}, true],
    ["a folder of that name", (path) => mkdirSync(path), true],
    ["a file that can't run", (path) => writeFileSync(path, REAL, { mode: 0o644 }), true],
    ["the program", (path) => writeFileSync(path, REAL, { mode: 0o755 }), false],
  ];
  for (const [what, make, isMissing] of cases) {
    const program = join(folder, what, ".local/bin/claude");
    mkdirSync(dirname(program), { recursive: true });
    make(program);
    const shell = createAgentShell({
      env: { HOME: join(folder, what), TAMSEL_FALLBACK_PATH: makeFallbackLaunchers() },
    });
    // Homebrew's folder and the like are looked into as well, and may hold this computer's own.
    const found = shell.resolveExecutable("claude");
    if (/^\/(opt|usr\/local)\/(\w+\/)?bin\//.test(found)) continue;
    assert.equal(playedByStandIns(shell.resolveExecutable).includes("claude"), isMissing, what);
    assert.match(versionIn(shell.runEnv()), isMissing ? /^\d+\.\d+\.\d+ / : /^real$/, what);
  }
});

test("on a stage a login shell finds the stand-ins first, though the system's profile sets PATH anew", () => {
  const stage = openStage();
  const env = { ...process.env, ...stage.env };
  const variables = execFileSync(env.SHELL!, ["-l", "-c", "/usr/bin/env"], { env, encoding: "utf8" });
  assert.match(variables, /^PATH=[^:]*stand-ins:/m);
  stage.close();
});
