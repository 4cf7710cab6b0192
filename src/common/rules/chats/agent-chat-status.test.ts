import assert from "node:assert/strict";
import test from "node:test";
import {
  chatDotLabel,
  chatDotState,
  type LastTurn,
  type LiveFacts,
  tabDotLabel,
  tabDotState,
} from "./agent-chat-status.ts";

const unseen = { lastAt: 1000, readAt: 999, lastRole: "assistant", lastKind: "text" };
const failed = { ...unseen, lastKind: "error", question: "Again?" };
const asking = { ...unseen, question: " Ship it? " };

test("a chat's status and its words", () => {
  const cases: [LastTurn | null, LiveFacts, string, string][] = [
    [null, {}, "idle", "Idle"],
    [{ ...failed, readAt: 1000 }, {}, "idle", "Idle"],
    [{ ...unseen, lastRole: "user" }, {}, "idle", "Idle"],
    [{ ...unseen, readAt: Number.NaN }, {}, "unread", "New answer you have not read"],
    [asking, {}, "waiting", "Waiting for you: Ship it?"],
    [failed, {}, "error", "Last turn ended in an error"],
    [failed, { answering: true, jobRunning: true }, "working", "Answering now"],
    [asking, { answering: true, asksUser: true }, "waiting", "Waiting for you"],
    [unseen, { jobRunning: true }, "working", "A job is running"],
    [asking, { jobRunning: true }, "waiting", "Waiting for you: Ship it?"],
    [failed, { jobRunning: true }, "error", "Last turn ended in an error"],
    [unseen, { holdsMessage: true, jobRunning: true }, "waiting", "Waiting for you"],
    [unseen, { holdsMessage: true, answering: true }, "working", "Answering now"],
    [failed, { holdsMessage: true }, "error", "Last turn ended in an error"],
  ];
  for (const [chat, live, ...wanted] of cases) {
    const state = chatDotState(chat, live);
    assert.deepEqual([state, chatDotLabel(state, chat, live)], wanted, JSON.stringify([chat, live]));
  }
});

test("a tab's mark also reads how the answer opens", () => {
  const cases: [LastTurn, string, string][] = [
    [{ ...unseen, readAt: 1000 }, "", ""],
    [{ ...unseen, lastRole: "user" }, "", ""],
    [{ ...unseen, lastLine: "Not verifiedness" }, "complete", "Last answer complete"],
    [{ ...unseen, lastLine: "## Not verified: tests fail" }, "error", "Last turn ended in an error"],
    [{ ...unseen, lastLine: "**Partly verified**" }, "waiting", "Last answer partly verified"],
    [asking, "waiting", "Waiting for you: Ship it?"],
    [failed, "error", "Last turn ended in an error"],
  ];
  for (const [chat, ...wanted] of cases) {
    const state = tabDotState(chat);
    assert.deepEqual([state, tabDotLabel(state, chat)], wanted, JSON.stringify(chat));
  }
});
