import assert from "node:assert/strict";
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import test, { type TestContext } from "node:test";
import { pathToFileURL } from "node:url";
import { scratchFolder } from "../../../test/folders.ts";
import { callsFrom } from "../../base/page-calls.fixture.ts";
import { registerPathOperations } from "./path-operations.ts";

function open(t: TestContext) {
  const home = scratchFolder(t);
  const cwd = join(home, "shop");
  mkdirSync(cwd);
  // "c d.md" and "c%20d.md" exist side by side, so a lookup that decoded the name first would find
  // the wrong one.
  for (const name of ["a b.md", "c d.md", "c%20d.md"]) writeFileSync(join(cwd, name), "");
  const revealed: string[] = [];
  const shell = {
    // Opening fails every time, which forces the fallback to the file manager.
    openPath: () => Promise.reject(new Error("No app opens it.")),
    reveal: async (path: string) => void revealed.push(path),
  };
  const { request } = callsFrom("dashboard", (registry) =>
    registerPathOperations(registry, { home, shell, terminalFolder: (id) => (id === "at-home" ? home : "") }),
  );
  return { cwd, revealed, request };
}

// The name as written wins over its decoded form: "c%20d.md" is found literally, while "a%20b.md"
// has no such file and becomes "a b.md". "100%.md" is no valid encoding and must give a failed
// answer, not an error.
test("a printed path is found from the chat's folder, a terminal's, or home", async (t) => {
  const { cwd, request } = open(t);
  const found = (name: string) => ({ ok: true, path: join(cwd, name), isDirectory: name === "" });
  const cases: [object, object][] = [
    [{ path: ' "a b.md" ' }, found("a b.md")],
    [{ path: "a%20b.md" }, found("a b.md")],
    [{ path: "c%20d.md" }, found("c%20d.md")],
    [{ path: "~/shop" }, found("")],
    [{ path: "shop/a b.md", id: "at-home" }, found("a b.md")],
    [{ path: "100%.md" }, { ok: false, path: join(cwd, "100%.md") }],
    [{ path: " " }, { ok: false }],
  ];
  for (const [asked, answer] of cases)
    assert.deepEqual(await request("zpAgent.resolvePath", { cwd, ...asked }), answer);
});

test("a file that no app opens is shown in the file manager, and a missing one is a failure", async (t) => {
  const { cwd, revealed, request } = open(t);
  const file = join(cwd, "a b.md");
  const answers = [
    await request("zpAgent.openPath", pathToFileURL(file).href),
    await request("zpAgent.openPath", join(cwd, "gone")),
  ];
  assert.deepEqual(answers, [
    { ok: true, revealed: true, error: null },
    { ok: false, revealed: false, error: "No app opens it." },
  ]);
  // One entry, as a plain path although a file URL was asked for; the missing file was not
  // revealed.
  assert.deepEqual(revealed, [file]);
});
