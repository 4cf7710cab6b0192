import assert from "node:assert/strict";
import { spawnSync } from "node:child_process";
import { existsSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { scratchFolder } from "../../../test/folders.ts";
import { type AppParts, createApp } from "./app.ts";

// Not even root can make a file in /proc.
test("a folder that can't be made, or takes no socket, is named, and not mistaken for a running copy", {
  skip: process.platform !== "linux",
}, async () => {
  for (const folder of ["/proc", "/proc/tamsel"]) {
    const app = createApp({
      os: "linux",
      instanceSocket: `${folder}/instance.sock`,
      loginItem: {},
    } as AppParts);
    await assert.rejects(app.requestSingleInstanceLock(), {
      message: `Tamsel can't write in ${folder}. Check that the disk has room, and start it again.`,
    });
  }
});

test("of copies that start at the same moment one gets the data folder, also after a kill", {
  skip: process.platform === "win32",
}, async (t) => {
  const instanceSocket = join(scratchFolder(t), "instance.sock");
  const parts = { os: "linux", instanceSocket, loginItem: {} } as AppParts;
  const killed = `require("net").createServer().listen(${JSON.stringify(instanceSocket)}, () => process.kill(process.pid, 9))`;
  for (const before of ["a clean folder", "a kill"]) {
    if (before === "a kill") spawnSync(process.execPath, ["-e", killed]);
    assert.equal(existsSync(instanceSocket), before === "a kill");
    const copies = Array.from({ length: 5 }, () => createApp(parts));
    const taken = await Promise.all(copies.map((copy) => copy.requestSingleInstanceLock()));
    assert.deepEqual(taken.filter(Boolean), [true], before);
    for (const copy of copies) copy.releaseLock();
  }
});
