import assert from "node:assert/strict";
import { test } from "node:test";
import { findChat, type Named } from "./find-named.ts";

const chat = (name: string, project = "", agent = ""): Named => ({
  id: `chat-${name}`,
  name,
  project,
  agent,
});
const LIST = [
  chat("Billing API", "shop"),
  chat("Billing UI", "shop"),
  chat("Live joining messages", "tamsel"),
  chat("Notes for 5 March"),
  chat("ログイン画面"),
];

test("the user's words find the one chat that they fit best", () => {
  const cases: [said: string, found: string][] = [
    ["live join messages", "Live joining messages"],
    ["open the billing api chat please", "Billing API"],
    ["the tamsel one", "Live joining messages"],
    ["chat-Billing UI", "Billing UI"],
    // Words in another script have no normal form, and must not find whatever else has none.
    ["ログイン画面", "ログイン画面"],
  ];
  for (const [said, found] of cases) {
    const match = findChat(LIST, said);
    assert.equal(match.ok && match.chat.name, found, said);
  }
});

test("what fits nothing, or several equally, is told with the names to choose from", () => {
  assert.deepEqual(findChat(LIST, "billing"), {
    ok: false,
    error: 'More than one chat matches "billing". Ask the user which one.',
    matches: ["Billing API", "Billing UI"],
  });
  assert.deepEqual(findChat(LIST, " zebra "), {
    ok: false,
    error: 'No chat matches "zebra".',
    matches: LIST.map(({ name }) => name),
  });
  assert.deepEqual(findChat(LIST, " "), { ok: false, error: "No chat was named.", matches: [] });
  assert.equal(findChat(LIST, "設定").ok, false);
  assert.equal(findChat([chat("Same"), chat("Same")], "same").ok, false);
});
