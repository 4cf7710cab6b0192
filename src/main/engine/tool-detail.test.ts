import assert from "node:assert/strict";
import { mkdirSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { scratchFolder } from "../../../test/folders.ts";
import { toolDetail } from "./tool-detail.ts";

const CASES: [input: unknown, detail: string][] = [
  [null, ""],
  [true, "true"],
  ["/work/app/a.ts", "a.ts"],
  ['{"url": "https://example.com"}', "https://example.com"],
  ["{not json}", "{not json}"],
  [
    { file_path: "/work/app/src/a.ts", description: "Read file", start_line: 10, end_line: 20 },
    "src/a.ts:10-20",
  ],
  [{ file_path: "/work/app-two/a.ts", end_line: 20 }, "/work/app-two/a.ts"],
  [{ AbsolutePath: "/home/ada/notes.md", StartLine: 3 }, "~/notes.md:3"],
  // OpenCode, when it asks to leave the project.
  [{ filepath: "/home/ada/notes.md", parentDir: "/home/ada" }, "~/notes.md"],
  [{ path: "docs/guide.md", title: "Editing guide.md" }, "docs/guide.md"],
  [{ path: "docs/guide.md", title: " Fix the links " }, "docs/guide.md · Fix the links"],
  [{ path: "x".repeat(300) }, "x".repeat(200)],
  [{ command: "make check", description: "Run make check" }, "make check"],
  [{ command: "make check", description: "Runs the unit checks" }, "make check · Runs the unit checks"],
  [{ cmd: ["git", "commit", "-m", "fix it"] }, 'git commit -m "fix it"'],
  [{ command: "x".repeat(9000) }, `${"x".repeat(8000)}…`],
  [{ code: "1 + 1", title: "Evaluate 1 + 1" }, "1 + 1"],
  [{ todos: [{ content: "Find it", status: "completed" }, { content: "Fix it" }] }, "Find it; Fix it"],
  [{ pattern: "error", path: "src" }, "src"],
  [{ pattern: "error", directory: "src" }, "error in src"],
  [{ pattern: "error", directory: "/work/app" }, "error"],
  [{ Query: "foo" }, '"foo"'],
  [{ Query: "foo", SearchPath: "/work/app" }, '"foo" in .'],
  [{ DirectoryPath: "/work/app", toolSummary: "Listing directory" }, "."],
  [{ Subagents: [{ Role: "reviewer" }, {}] }, "reviewer, agent"],
  [{ Action: "kill", TaskId: 7 }, "kill 7"],
  [{ Recipient: "tester", Message: "Go" }, "to tester: Go"],
  [{ description: "Plan the work" }, "Plan the work"],
  [{ title: "Viewing" }, '{"title":"Viewing"}'],
];

test("a call is told by what it acted on, with the agent's summary where that adds something", () => {
  for (const [input, detail] of CASES) {
    assert.equal(toolDetail(input, { cwd: "/work/app/", home: "/home/ada" }), detail);
  }
});

test("a path with a drive is shortened too, whichever way its separators and letters are written", () => {
  const folders = { cwd: "C:\\Users\\Jo\\shop", home: "C:\\Users\\Jo" };
  for (const [path, detail] of [
    ["C:\\users\\jo\\Shop\\src\\a.ts", "src/a.ts"],
    ["c:/Users/Jo/notes.md", "~/notes.md"],
    ["C:\\Users\\Jo\\shop-two", "~/shop-two"],
    ["D:\\shop\\a.ts", "D:/shop/a.ts"],
  ])
    assert.equal(toolDetail({ file_path: path }, folders), detail);
});

test("a path of nothing but slashes holds nobody up", () => {
  const startedAt = performance.now();
  toolDetail(`a${"/".repeat(200_000)}b`, { cwd: "/work" });
  // It takes a minute if the path is gone through again from each slash.
  assert.ok(performance.now() - startedAt < 10_000);
});

test("a file that the agent names by the real folder is shown from the one that the user chose", (t) => {
  const folder = scratchFolder(t);
  const [real, home] = [join(folder, "disk"), join(folder, "home")];
  mkdirSync(join(real, "shop"), { recursive: true });
  symlinkSync(real, home, "junction");
  const folders = { cwd: join(home, "shop"), home };
  assert.equal(toolDetail({ file_path: join(real, "shop", "a.ts") }, folders), "a.ts");
  assert.equal(toolDetail({ file_path: join(real, "notes.md") }, folders), "~/notes.md");
});
