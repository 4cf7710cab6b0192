import { chatRecord } from "../../../../../../test/pages/agents/records.ts";
import { assert, test } from "../../../../../../test/pages/harness.ts";
import { ChatBodyCache } from "./chat-cache.ts";

test("the body used longest ago goes first, and a kept one never", () => {
  const cache = new ChatBodyCache({ inactiveLimit: 2, keep: (chatId) => chatId === "open" });
  for (const id of ["open", "a", "b"]) cache.set(id, chatRecord({ id }));
  cache.get("a");
  cache.has("b");
  cache.set("c", chatRecord());
  assert.deepEqual([...cache.keys()], ["open", "a", "c"]);

  cache.inactiveLimit = 0;
  cache.trim();
  assert.deepEqual([...cache.keys()], ["open"]);
});
