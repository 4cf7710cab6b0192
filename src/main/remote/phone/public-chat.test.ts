import assert from "node:assert/strict";
import { test } from "node:test";
import type { ChatRecord } from "../../../common/contract/records/chat.ts";
import { LOCAL_HISTORY_CHARS, publicChat } from "./public-chat.ts";

test("a failure stands after the words that it cut off, in its own turn, and not once it is over", () => {
  const rows = [
    { id: "q1", role: "user", kind: "text", text: "One", at: 1 },
    { id: "e0", role: "assistant", kind: "error", text: "Retrying", at: 2, resolved: true },
    { id: "e1", role: "assistant", kind: "error", text: "Busy", at: 4 },
    { id: "w1", role: "assistant", kind: "text", text: "I beg", at: 5, writtenAt: 3 },
    { id: "m1", role: "assistant", kind: "meta", text: "", at: 6 },
    { id: "q2", role: "user", kind: "text", text: "Two", at: 7 },
    { id: "w2", role: "assistant", kind: "text", text: "Done", at: 9, writtenAt: 8 },
  ];
  const { messages, historyLimited } = publicChat(
    { messages: rows } as unknown as ChatRecord,
    LOCAL_HISTORY_CHARS,
  );
  assert.deepEqual(messages.map(({ id }) => id).join(), "q1,w1,e1,m1,q2,w2");
  assert.equal(historyLimited, false);
});
