import assert from "node:assert/strict";
import { test } from "node:test";
import type { ChatMessage } from "../../contract/records/chat-message.ts";
import { GO_ON, isStopped, isWorkBegun } from "./going-on.ts";

const row = (kind: string, text: string, more = {}) =>
  ({ id: text, at: 1, role: "assistant", kind, text, ...more }) as ChatMessage;
const user = (text: string, more = {}) => row("text", text, { role: "user", ...more });

test("an answer that broke off in its words is begun work, and an error that was also said is not", () => {
  const failed = row("error", "No credit");
  for (const [since, isBegun] of [
    [[row("text", "First, the"), failed], true],
    [[row("text", "First, the"), failed, user(GO_ON), failed], true],
    [[row("text", "No credit"), failed], false],
    [[user("And this", { joined: true }), row("thinking", "Hm"), failed], false],
    [[row("tool", "rm", { refused: true }), failed], false],
    [[failed, row("text", "The job runs on", { phase: "commentary" })], false],
  ] as const)
    assert.equal(isWorkBegun([user("Hello"), row("text", "Hi."), user("Go"), ...since]), isBegun);
});

test("what was stopped stays stopped until the user writes, also while a report is being told", () => {
  const report = user("Job failed", { origin: "job" });
  const closing = row("meta", "");
  for (const [since, expected] of [
    [[closing], false],
    [[row("meta", "", { stopped: true })], true],
    [[row("meta", "", { stopped: true }), report, closing], true],
    [[row("meta", "", { stopped: true }), report, user("Mend it", { joined: true }), closing], false],
    [[row("meta", "", { stopped: true }), user(GO_ON)], false],
  ] as const)
    assert.equal(isStopped([user("Deploy it"), ...since]), expected);
});
