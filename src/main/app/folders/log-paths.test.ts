import assert from "node:assert/strict";
import nodeFs, { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path/posix";
import test, { type TestContext } from "node:test";
import { chooseLogDirectory, logDirectoryCandidates } from "./log-paths.ts";

function macHome(t: TestContext) {
  const homeDir = mkdtempSync(join(tmpdir(), "log-paths-"));
  t.after(() => rmSync(homeDir, { recursive: true }));
  return { homeDir, logs: join(homeDir, "Library", "Logs") };
}

test("the folders tried for logs, in order", () => {
  const mac = ["Tamsel", "Quenbar", "ZenPod"].map((product) => `/home/Library/Logs/${product}`);
  const cases = [
    ["darwin", {}, mac],
    ["darwin", { TAMSEL_LOG_DIR: "/mine", QUENBAR_LOG_DIR: "/older" }, ["/mine", ...mac]],
    ["darwin", { QUENBAR_LOG_DIR: mac[1] }, [mac[1], mac[0], mac[2]]],
    ["darwin", { TAMSEL_LOG_DIR: "", QUENBAR_LOG_DIR: "/older" }, []],
    ["darwin", { QUENBAR_LOG_DIR: "" }, []],
    ["darwin", { ZP_USER_DATA_DIR: "/dev-data" }, ["/home/Library/Logs/Tamsel Dev"]],
    ["darwin", { ZP_MOCK_KEYCHAIN: "1", TAMSEL_LOG_DIR: "/mine" }, ["/mine"]],
    ["darwin", { ZP_USER_DATA_DIR: "", ZP_MOCK_KEYCHAIN: "0" }, mac],
    ["win32", { LOCALAPPDATA: "D:\\Local" }, ["D:\\Local\\Tamsel\\Logs"]],
    ["win32", { ZP_MOCK_KEYCHAIN: "1" }, ["\\home\\AppData\\Local\\Tamsel Dev\\Logs"]],
    [
      "linux",
      { XDG_STATE_HOME: "/state" },
      ["/state/Tamsel/Logs", "/state/Quenbar/Logs", "/state/ZenPod/Logs"],
    ],
    ["linux", { ZP_MOCK_KEYCHAIN: "1" }, ["/home/.local/state/Tamsel Dev/Logs"]],
  ] as const;
  for (const [os, env, expected] of cases) {
    assert.deepEqual(logDirectoryCandidates({ os, env, homeDir: "/home" }), expected, JSON.stringify(env));
  }
});

test("a folder where a log is stuck is passed over", async (t) => {
  const cases: [string, (tamselLogs: string) => void][] = [
    ["a folder in a log's place", (dir) => mkdirSync(join(dir, "backend.log"), { recursive: true })],
    ["a file in the folder's place", (dir) => writeFileSync(dir, "")],
    [
      "a log that may not be written",
      (dir) => {
        mkdirSync(dir);
        writeFileSync(join(dir, "timing.log"), "");
      },
    ],
  ];
  // Stands for a read-only file, which would not stop a test that runs as root.
  const fs = {
    ...nodeFs,
    accessSync(file: nodeFs.PathLike) {
      if (String(file).endsWith("timing.log")) throw new Error("permission refused");
    },
  };
  for (const [name, spoil] of cases) {
    await t.test(name, (t) => {
      const { homeDir, logs } = macHome(t);
      mkdirSync(logs, { recursive: true });
      spoil(join(logs, "Tamsel"));
      assert.equal(chooseLogDirectory({ os: "darwin", env: {}, homeDir, fs }), join(logs, "Quenbar"));
      const env = { TAMSEL_LOG_DIR: join(logs, "Tamsel"), ZP_MOCK_KEYCHAIN: "1" };
      assert.equal(chooseLogDirectory({ os: "darwin", env, homeDir, fs }), "");
    });
  }
});

test("trying a folder leaves its logs as they were and nothing behind", (t) => {
  const { homeDir, logs } = macHome(t);
  const dir = join(logs, "Tamsel");
  mkdirSync(dir, { recursive: true });
  writeFileSync(join(dir, "backend.log"), "kept\n");
  assert.equal(chooseLogDirectory({ os: "darwin", env: {}, homeDir }), dir);
  assert.deepEqual(readdirSync(dir), ["backend.log"]);
  assert.equal(readFileSync(join(dir, "backend.log"), "utf8"), "kept\n");
});

test("a folder that takes no new file is passed over", (t) => {
  const { homeDir, logs } = macHome(t);
  const fs = {
    ...nodeFs,
    openSync(...[file, ...rest]: Parameters<typeof nodeFs.openSync>) {
      if (String(file).startsWith(join(logs, "Tamsel"))) throw new Error("disk is read-only");
      return nodeFs.openSync(file, ...rest);
    },
  };
  assert.equal(chooseLogDirectory({ os: "darwin", env: {}, homeDir, fs }), join(logs, "Quenbar"));
});
