import assert from "node:assert/strict";
import { mkdirSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { type TestContext, test } from "node:test";
import { scratchFolder } from "../../../../test/folders.ts";
import { listServers } from "./server-list.ts";

const LAUNCH = ".claude/launch.json";
const PACKAGE = {
  "package.json": JSON.stringify({ scripts: { serve: "s", build: "b", start: " ", dev: "d" } }),
};

function folderWith(t: TestContext, files: Record<string, string>): string {
  const folder = scratchFolder(t);
  for (const [name, text] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, name)), { recursive: true });
    writeFileSync(join(folder, name), text);
  }
  return folder;
}

test("a launch file alone decides; without one, the package's scripts run with its lock file's manager", (t) => {
  const cases: [files: Record<string, string>, source: string, names: string[]][] = [
    [PACKAGE, "package", ["npm run dev", "npm run serve"]],
    [{ ...PACKAGE, "yarn.lock": "", "pnpm-lock.yaml": "" }, "package", ["pnpm run dev", "pnpm run serve"]],
    [{ "package.json": "{" }, "", []],
    [{ ...PACKAGE, [LAUNCH]: "{}" }, "launch", []],
  ];
  for (const [files, source, names] of cases) {
    const found = listServers(folderWith(t, files));
    assert.deepEqual([found.ok, found.source, found.servers.map(({ name }) => name)], [true, source, names]);
  }
  const broken = listServers(folderWith(t, { ...PACKAGE, [LAUNCH]: "{ nonsense" }));
  assert.match(broken.ok ? "" : broken.error, /^Could not read \.claude\/launch\.json: ./);
  assert.equal(listServers("relative").ok, false);
});

test("a launch entry keeps only what is usable, and never runs outside its folder", (t) => {
  const folder = folderWith(t, {
    [LAUNCH]: `{ "configurations": [
      // The shop.
      { "name": " web ", "runtimeExecutable": "npm", "runtimeArgs": ["run", 1], "cwd": "\${workspaceFolder}/app",
        "port": 3000, "autoPort": "true", "env": { "API": "http://a//b", "N": 3000, "1BAD": 1, "A-B": 1, "NONE": null } },
      { "name": "web", "runtimeExecutable": "second" },
      { "name": "no program" },
      { "name": "away", "runtimeExecutable": "x", "cwd": "../other", "port": 70000 }
    ] }`,
  });
  const [web, away, ...more] = listServers(folder).servers;
  assert.deepEqual(web, {
    id: "launch:web",
    name: "web",
    source: "launch",
    command: "npm",
    args: ["run", "1"],
    env: { API: "http://a//b", N: "3000" },
    cwd: join(folder, "app"),
    line: "",
    port: 3000,
    autoPort: false,
  });
  assert.deepEqual([away?.cwd, away?.port, more], [folder, null, []]);
});
