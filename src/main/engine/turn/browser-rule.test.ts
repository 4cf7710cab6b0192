import assert from "node:assert/strict";
import { test } from "node:test";
import { AllowedForChat } from "./allowed-for-chat.ts";
import { browserRule } from "./browser-rule.ts";

test("a yes to look at pages opens no further site, however its address is written", () => {
  const goto = (url: string) => browserRule({ steps: [{ action: "goto", url }] });
  const allowed = new AllowedForChat();
  allowed.add(goto("localhost:3000"));
  const later = ["http://localhost:3000/a?b", "localhost:80", "stranger.com:80/?k=1", "stranger.com", "k 1"];
  assert.deepEqual(
    later.filter((url) => allowed.has(goto(url))),
    ["http://localhost:3000/a?b"],
  );
  assert.ok(allowed.has(browserRule({ steps: [{ action: "find" }] })));
  allowed.add(browserRule({ steps: [{ action: "click" }] }));
  assert.ok(!allowed.has(goto("stranger.com")));
});
