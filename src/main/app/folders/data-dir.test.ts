import assert from "node:assert/strict";
import { existsSync, mkdirSync, mkdtempSync, readdirSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path/posix";
import test, { type TestContext } from "node:test";
import { appSupportDir, resolveUserDataDir } from "./data-dir.ts";

/** A home folder with data folders of the given products, each holding a file that names its product. */
function homeWith(t: TestContext, ...products: string[]) {
  const home = mkdtempSync(join(tmpdir(), "data-dir-"));
  t.after(() => rmSync(home, { recursive: true }));
  const base = join(home, ".local", "share");
  mkdirSync(base, { recursive: true });
  for (const product of products) {
    mkdirSync(join(base, product));
    writeFileSync(join(base, product, `from-${product}`), "");
  }
  return { home, base };
}

const linux = { os: "linux", env: {} } as const;

test("each system keeps app data where its people expect it", () => {
  const cases = [
    ["darwin", "/Users/ada", {}, "/Users/ada/Library/Application Support"],
    ["win32", "C:\\Users\\ada", { APPDATA: "D:\\Roaming" }, "D:\\Roaming"],
    ["win32", "C:\\Users\\ada", { APPDATA: "" }, "C:\\Users\\ada\\AppData\\Roaming"],
    ["linux", "/home/ada", { XDG_DATA_HOME: "/data" }, "/data"],
    ["linux", "/home/ada", { XDG_DATA_HOME: "relative" }, "/home/ada/.local/share"],
  ] as const;
  for (const [os, home, env, expected] of cases) assert.equal(appSupportDir(home, { os, env }), expected);
});

test("a folder of an earlier product becomes the data folder once", async (t) => {
  const cases = [
    { before: [], after: [], holds: [] },
    { before: ["Quenbar"], after: ["Tamsel"], holds: ["from-Quenbar"] },
    { before: ["Quenbar", "ZenPod"], after: ["Quenbar", "Tamsel"], holds: ["from-ZenPod"] },
    { before: ["Tamsel", "ZenPod"], after: ["Tamsel", "ZenPod"], holds: ["from-Tamsel"] },
  ];
  for (const { before, after, holds } of cases) {
    await t.test(before.join(" and ") || "a fresh install", (t) => {
      const { home, base } = homeWith(t, ...before);
      const dir = resolveUserDataDir(home, linux);
      assert.equal(dir, join(base, "Tamsel"));
      assert.deepEqual(readdirSync(base).sort(), after);
      assert.deepEqual(existsSync(dir) ? readdirSync(dir) : [], holds);
    });
  }
});

test("a launch that can't rename the earlier folder works in it, and the next one tries again", (t) => {
  const { home, base } = homeWith(t, "ZenPod", "Quenbar");
  const lines: string[] = [];
  const renameRefused = () => {
    throw new Error("permission refused");
  };

  const dir = resolveUserDataDir(home, {
    ...linux,
    fs: { existsSync, renameSync: renameRefused },
    log: (line) => lines.push(line),
  });
  assert.equal(dir, join(base, "ZenPod"));
  assert.match(lines.join("\n"), /^data dir migration deferred.*ZenPod.*permission refused$/);

  assert.equal(resolveUserDataDir(home, linux), join(base, "Tamsel"));
});

test("two launches at the same moment end up in the same folder", (t) => {
  const { home, base } = homeWith(t, "ZenPod");
  const otherLaunchWasFaster = (from: string, to: string) => {
    renameSync(from, to);
    renameSync(from, to);
  };
  const dir = resolveUserDataDir(home, { ...linux, fs: { existsSync, renameSync: otherLaunchWasFaster } });
  assert.equal(dir, join(base, "Tamsel"));
});

test("a folder named by the environment is used as it is, and nothing is renamed", (t) => {
  const { home, base } = homeWith(t, "ZenPod");
  const env = { ZP_USER_DATA_DIR: "/some/where/" };
  assert.equal(resolveUserDataDir(home, { os: "linux", env }), "/some/where/");
  assert.deepEqual(readdirSync(base), ["ZenPod"]);
});
