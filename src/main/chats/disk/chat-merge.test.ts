import assert from "node:assert/strict";
import { test } from "node:test";
import { newChat } from "../chat-record.ts";
import { CHAT_KIND } from "./chat-merge.ts";

test("two copies that talked to an agent each keep both threads, and what each of them knows", () => {
  const knows = (sessionId: string) => ({ sessionId, heardThrough: "", told: {} });
  const threads = { "claude|default": "a", "agy|default": "gone" };
  const knowledge = { "claude|default": knows("a"), "agy|default": knows("gone") };
  const base = { ...newChat({}, 0), threads, knowledge };
  const theirs = {
    ...base,
    threads: { ...threads, "codex|default": "c" },
    knowledge: { ...knowledge, "codex|default": knows("c") },
  };
  const ours = {
    ...base,
    threads: { "claude|default": "b" },
    knowledge: { "claude|default": knows("b") },
  };
  const merged = CHAT_KIND.merge({ file: "", base, ours, theirs, isKept: false });
  assert.deepEqual(merged?.threads, { "codex|default": "c", "claude|default": "b" });
  assert.deepEqual(merged?.knowledge, { "codex|default": knows("c"), "claude|default": knows("b") });
});
