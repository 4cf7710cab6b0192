import assert from "node:assert/strict";
import { mkdirSync, readdirSync, utimesSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { scratchFolder } from "../../../test/folders.ts";
import { countFromTool, spoolVariables } from "../base/tool-analytics.ts";
import { collectSpool, spoolFolder } from "./spool.ts";

test("what a command has counted reaches its own account once, also behind a hundred broken files", async (t) => {
  const root = scratchFolder(t);
  const folder = spoolFolder(root, "ada");
  mkdirSync(folder);
  for (let count = 0; count < 120; count++) {
    const broken = join(
      folder,
      count % 2 ? `${count}.tmp` : `0b0e7f0c-0000-4000-8000-${String(count).padStart(12, "0")}.json`,
    );
    writeFileSync(broken, "{");
    if (count > 0) utimesSync(broken, 1, 1);
  }
  countFromTool({ TAMSEL_ANALYTICS_SPOOL: "relative" }, "job_started");
  const env = spoolVariables(folder, "claude", "chat");
  countFromTool(env, "job_started", { job_kind: "test", command: "secret" });
  assert.equal(readdirSync(folder).length, 121);

  const queued: unknown[] = [];
  const disk = { isFull: true };
  const collect = (owner: string) =>
    collectSpool(
      {
        root,
        now: Date.now,
        turnOf: (chatId) => (chatId === "chat" ? { trigger: "schedule", sessionId: 7 } : undefined),
        queue(type, props, { owner: of, sessionId }) {
          queued.push([type, of, props.cli, props.trigger, sessionId, "command" in props]);
          return true;
        },
        persist: async () => !disk.isFull,
      },
      owner,
    );
  await collect("grace");
  assert.deepEqual(queued, []);
  await collect("ada");
  await collect("ada");
  const event = ["job_started", "ada", "claude", "schedule", 7, false];
  assert.deepEqual(queued, [event, event], "kept while the disk takes nothing");
  disk.isFull = false;
  await collect("ada");
  await collect("ada");
  assert.equal(queued.length, 3);
  assert.equal(readdirSync(folder).length, 1, "only the young half is left");
});
