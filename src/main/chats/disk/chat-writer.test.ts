import assert from "node:assert/strict";
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { Worker } from "node:worker_threads";
import { scratchFolder } from "../../../../test/folders.ts";
import { until } from "../../../../test/until.ts";
import { createChatWriter } from "./chat-writer.ts";

test("a closed writer finishes its saves, takes a late one too, and leaves no thread behind", async (t) => {
  const folder = join(scratchFolder(t), "state", "chats");
  const threads = new Set<Worker>();
  const writer = createChatWriter(() => {
    const worker = new Worker(join(import.meta.dirname, "agent-chat-write-worker.ts"));
    threads.add(worker);
    return worker.on("exit", () => threads.delete(worker));
  });
  const save = (name: string) => writer({ file: join(folder, name), baseStamp: "", data: { name } });

  const early = [save("a"), save("b")];
  writer.close();
  const results = [...(await Promise.all(early)), await save("c")];

  assert.deepEqual(
    results.map((result) => "stamp" in result && JSON.parse(readFileSync(result.file, "utf8")).name),
    ["a", "b", "c"],
  );
  await until(() => threads.size === 0, "the end of the threads");
});
