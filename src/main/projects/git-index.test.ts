import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { scratchFolder } from "../../../test/folders.ts";
import { writeWhole } from "../base/files/whole-file.ts";
import { isTracked, repositoriesInIndex } from "./git-index.ts";

const FORMS = {
  plain: { init: [], update: [], inside: ["lib/größer"] },
  packed: { init: [], update: ["--index-version=4"], inside: ["lib/größer"] },
  split: { init: [], update: ["--split-index"], inside: undefined },
  "SHA-256": { init: ["--object-format=sha256"], update: [], inside: undefined },
};
const OTHERS = [
  `.a/${"long".repeat(50)}`,
  ".state/memory-old",
  ".state/memory.txt",
  "demo/.state/memory/a.db",
];

for (const [name, { init, update, inside }] of Object.entries(FORMS))
  test(`a ${name} index tells what is tracked, in any letter case, and which repositories are inside`, async (t) => {
    const cwd = scratchFolder(t);
    const git = (...args: string[]) => execFileSync("git", args, { cwd });
    function add(files: string[], ...flags: string[]): void {
      for (const file of files) writeWhole(join(cwd, file), "");
      git("add", "-f", ...flags, ...files);
      git("update-index", ...update);
    }
    const folder = join(cwd, ".state", "memory");
    git("init", "-q", ...init);
    add([".announced"], "--intent-to-add");
    add(OTHERS);
    assert.equal(await isTracked(folder), false);
    assert.equal(await isTracked(join(cwd, ".state", "memory.txt")), true);
    add([".state/Memory/a.db"]);
    assert.equal(await isTracked(folder), true);

    if (inside) assert.deepEqual(await repositoriesInIndex(join(cwd, ".git")), []);
    const commit = "1".repeat(init.length > 0 ? 64 : 40);
    git("update-index", "--add", "--cacheinfo", `160000,${commit},lib/größer`);
    assert.deepEqual(await repositoriesInIndex(join(cwd, ".git")), inside);
  });

test("an index that is too long to be read at once is read to its end", async (t) => {
  const cwd = scratchFolder(t);
  const git = (args: string[], input = "") => execFileSync("git", args, { cwd, input });
  git(["init", "-q"]);
  const entry = (mode: number, path: string) => `${mode} ${"1".repeat(40)} 0\t${path}\n`;
  const files = Array.from({ length: 4000 }, (_, at) => entry(100644, `lib/${at}${"-".repeat(at % 97)}`));
  git(["update-index", "--index-info"], [...files, entry(160000, "lib/z")].join(""));
  for (const version of ["2", "4"]) {
    git(["update-index", "--index-version", version]);
    assert.deepEqual(await repositoriesInIndex(join(cwd, ".git")), ["lib/z"]);
    assert.equal(await isTracked(join(cwd, "lib", "z")), true);
  }
});

test("a repository inside is known by the bits that git heeds", async (t) => {
  const cwd = scratchFolder(t);
  const git = (...args: string[]) => execFileSync("git", args, { cwd, encoding: "latin1" });
  git("init", "-q");
  git("update-index", "--add", "--cacheinfo", `160000,${"1".repeat(40)},lib`);
  const file = join(cwd, ".git", "index");
  const index = readFileSync(file);
  const at = index.indexOf("0000e000", 0, "hex");
  index.write("0001e001", at, "hex");
  writeFileSync(file, index);
  assert.match(git("ls-files", "--stage"), /^360001 /);
  assert.deepEqual(await repositoriesInIndex(join(cwd, ".git")), ["lib"]);
});

test("a project whose .git is a pipe holds nothing up", { skip: process.platform === "win32" }, async (t) => {
  const folder = scratchFolder(t);
  execFileSync("mkfifo", [join(folder, ".git")]);
  assert.equal(await isTracked(join(folder, "a")), false);
});
