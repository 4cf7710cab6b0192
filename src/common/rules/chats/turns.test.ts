import assert from "node:assert/strict";
import { test } from "node:test";
import { closing, said, tool, user } from "../../../../test/pages/agents/records.ts";
import type { ChatMessage } from "../../contract/records/chat-message.ts";
import { turnOpener, turnsOf } from "./turns.ts";

const other = (kind: string, more = {}) => ({ ...said(kind), kind, ...more }) as ChatMessage;
const joined = user("also", { joined: true });

function outline(messages: ChatMessage[]): string[] {
  return turnsOf(messages).map(
    (turn) => `${turn.user?.text ?? "-"}: ${turn.items.map(({ text }) => text)}${turn.meta ? "." : "…"}`,
  );
}

test("a user message opens a turn and a closing message ends it", () => {
  const report = user("report", { origin: "job" });
  const cases: [ChatMessage[], string[]][] = [
    [
      [user("A"), tool("Bash", "ls"), said("a"), closing(), user("B"), said("b")],
      ["A: ls,a.", "B: b…"],
    ],
    [
      [user("A"), other("error", { resolved: true }), other("error"), closing(), other("compact")],
      ["A: error."],
    ],
    [
      [user("A"), joined, closing(), joined],
      ["A: also.", "also: …"],
    ],
    [
      [user("A"), closing(), other("review")],
      ["A: .", "-: review…"],
    ],
    [[user("A"), said("a"), closing({ byQuit: true }), other("note")], ["A: a,note."]],
    [[user("A"), said("a"), closing(), report, said("b")], ["A: a,report,b…"]],
    [
      [report, closing(), user("S", { origin: "schedule" })],
      ["report: .", "S: …"],
    ],
  ];
  for (const [messages, turns] of cases) assert.deepEqual(outline(messages), turns);
});

test("reports carry a turn on: its usage is summed, and its time runs from the question", () => {
  const run = (input: number, durationMs: number, at: number) =>
    closing({ at, durationMs, usage: { input, output: 1, costUsd: 0 } });
  const rest = [
    run(100, 2000, 3000),
    user("", { origin: "job" }),
    closing({ durationMs: undefined }),
    user("", { origin: "agents" }),
    run(50, 500, 9000),
  ];
  const [turn] = turnsOf([user("A", { at: 1000 }), ...rest]);
  assert.equal(turn?.segments?.length, 3);
  assert.equal(turn?.meta?.durationMs, 500);
  assert.deepEqual(turn?.meta?.turn, {
    durationMs: 8000,
    usage: { input: 150, output: 2, cacheRead: 0, cacheWrite: 0, costUsd: 0 },
  });
  assert.equal(turnsOf([user("A", { at: 0 }), ...rest])[0]?.meta?.turn?.durationMs, 2500);
});

test("a turn is opened by the last message that did not join one", () => {
  const messages = [said("before"), user("A"), joined, said("a")];
  assert.deepEqual(
    [0, 3, 99].map((index) => turnOpener(messages, index)?.text),
    [undefined, "A", "A"],
  );
});
