import assert from "node:assert/strict";
import { test } from "node:test";
import { claudeMessage } from "./claude-protocol.ts";

test("Claude takes a slash for its own command only where no sentence follows, or /compact is told what to keep", () => {
  const commands = [
    "/compact",
    "/compact keep the notes on the API",
    "/compact Focus on code samples",
    "/compact but only keep the last plan",
    "/login",
    "/model opus",
    "/config theme=dark",
    // A skill or a command of the user's.
    "/deploy staging",
  ];
  const sentences = [
    "/compact layout is wrong",
    "/compact keeps failing for me",
    "/compact focus ring is gone",
    "/clear keep button is gone",
    "/clear cache",
    "/login\nfails",
    "/settings page",
  ];
  const isCommand = (text: string) =>
    JSON.stringify(claudeMessage(text)).includes(`"text":${JSON.stringify(text)}`);
  assert.deepEqual([...commands, ...sentences].filter(isCommand), commands);
});
