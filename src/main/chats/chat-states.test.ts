import assert from "node:assert/strict";
import { test } from "node:test";
import type { ChatNews } from "../../common/contract/records/chat-event.ts";
import { createChatStates } from "./chat-states.ts";

test("a page is told what holds in each chat, until that or its turn is over", () => {
  const states = createChatStates();
  const after = (...news: ChatNews[]) => {
    for (const event of news) states.hear({ chatId: "a", ...event });
    return states.all().map(({ kind }) => kind);
  };
  const tool = (messageId: string, running: boolean) => ({ kind: "tool-runs", messageId, running }) as const;
  const items = [{ name: "Scout", shell: false, startedAt: 1 }];

  assert.deepEqual(
    after({ kind: "activity", startedAt: 1 }, { kind: "delta", channel: "text", text: "On it." }),
    ["activity", "streamed"],
  );
  assert.deepEqual(after(tool("one", true), tool("two", true), tool("one", false)).slice(2), ["tool-runs"]);
  assert.deepEqual(after({ kind: "background-wait", items }, { kind: "job-wait", waiting: true }).length, 5);
  assert.deepEqual(after({ kind: "turn-end", ok: true }, { kind: "activity", startedAt: 0 }), [
    "background-wait",
  ]);
  assert.deepEqual(after({ kind: "background-wait", items: [] }), []);
  // Stopped while the app still chose a model.
  assert.deepEqual(
    after({ kind: "working", text: "Thinking" }, { kind: "turn-end", ok: false, stopped: true }),
    [],
  );
});
