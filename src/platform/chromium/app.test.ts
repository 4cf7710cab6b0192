import assert from "node:assert/strict";
import { test } from "node:test";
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
