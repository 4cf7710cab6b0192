import assert from "node:assert/strict";
import { test } from "node:test";
import type { ChatMessage } from "../../../common/contract/records/chat-message.ts";
import { newChat } from "../chat-record.ts";
import { chatKind } from "./chat-merge.ts";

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
  const merged = chatKind(() => true).merge({ file: "", base, ours, theirs, isKept: false });
  assert.deepEqual(merged?.threads, { "codex|default": "c", "claude|default": "b" });
  assert.deepEqual(merged?.knowledge, { "codex|default": knows("c"), "claude|default": knows("b") });
});

test("what a file from elsewhere takes out stays when it can't be kept on this computer", () => {
  const ours = { ...newChat({}, 0), messages: [{ id: "m-1", role: "user", text: "Hi" }] as ChatMessage[] };
  const theirs = { ...ours, messages: [], cuts: { "m-1": 1 } };
  const left = [true, false].map(
    (isKept) =>
      chatKind(() => isKept).merge({ file: "", base: ours, ours, theirs, isKept: false })?.messages.length,
  );
  assert.deepEqual(left, [0, 1]);
});
