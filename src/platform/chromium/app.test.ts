import assert from "node:assert/strict";
import { test } from "node:test";
import { type AppParts, createApp } from "./app.ts";

// Not even root can make a file in /proc.
test("a folder that takes no socket is not mistaken for a running copy", {
  skip: process.platform !== "linux",
}, async () => {
  const app = createApp({ os: "linux", instanceSocket: "/proc/instance.sock", loginItem: {} } as AppParts);
  await assert.rejects(app.requestSingleInstanceLock(), /can't write in \/proc\./);
});
