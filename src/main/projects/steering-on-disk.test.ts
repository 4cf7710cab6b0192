import assert from "node:assert/strict";
import { spawnSync } from "node:child_process";
import { join } from "node:path";
import { test } from "node:test";
import { scratchFolder } from "../../../test/folders.ts";
import { made } from "../../../test/git.ts";
import { SteeringOnDisk } from "./steering-on-disk.ts";

const inOwnMounts = (...command: string[]) =>
  spawnSync("unshare", ["--map-root-user", "--mount", ...command], { encoding: "utf8" });
const skip = inOwnMounts("true").status !== 0 && "Only Linux lets a test mount a disk.";

test("of what an install makes, only the clones are searched that somebody works on", async (t) => {
  const top = scratchFolder(t);
  const clones = [".venv/src/lib", ".venv/lib/python3/lib", "node_modules/lib"].map((path) =>
    made(top, path, ".git"),
  );
  assert.deepEqual(await new SteeringOnDisk("/").in(top), [clones[0]]);
});

test("a folder is not searched while a disk is mounted in it that may never answer", { skip }, (t) => {
  const top = scratchFolder(t);
  made(top, "a", ".vscode");
  const search = `
    const { SteeringOnDisk } = await import(${JSON.stringify(join(import.meta.dirname, "steering-on-disk.ts"))});
    console.log(JSON.stringify(await new SteeringOnDisk("/").in(${JSON.stringify(top)})));`;
  const found = (kind: string) => {
    const line = `mount -t ${kind} none "$1" && exec "$2" --input-type=module -e "$3"`;
    const { stdout, stderr } = inOwnMounts(
      "sh",
      "-c",
      line,
      "sh",
      made(top, "far off"),
      process.execPath,
      search,
    );
    return stdout ? JSON.parse(stdout) : stderr;
  };
  assert.deepEqual(found("tmpfs"), [join(top, "a", ".vscode")]);
  // It stands for any kind that isn't known to be near.
  assert.equal(found("ramfs"), null);
});
