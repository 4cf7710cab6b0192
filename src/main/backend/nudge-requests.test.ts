import assert from "node:assert/strict";
import { readdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { scratchFolder } from "../../../test/folders.ts";
import { createNudgeAwareRequest } from "./nudge-requests.ts";

test("the switches of an answer are heard, each only when it is one", async () => {
  const heard: object[] = [];
  const answer = { status: 200, data: { enabled: false, popup: "yes", sound: true } };
  const request = createNudgeAwareRequest({
    request: async () => answer,
    file: null,
    report() {},
    heard: (now) => heard.push(now),
  });
  await request("GET", "/api/agent-nudge/config");
  await request("GET", "/api/history");
  answer.status = 400;
  await request("POST", "/api/agent-nudge");
  assert.deepEqual(heard, [{ enabled: false, sound: true }]);
});

test("without a backend a file answers, and a damaged one is set aside", async (t) => {
  const folder = scratchFolder(t);
  const file = join(folder, "switches.json");
  writeFileSync(file, "{oops");
  const request = createNudgeAwareRequest({
    request: async () => ({ status: 0 }),
    file,
    report() {},
    heard() {},
  });
  for (const [method, path, status, data] of [
    ["GET", "/config", 200, { enabled: true, popup: true, sound: true }],
    ["POST", "?enabled=maybe", 400, { error: "Nothing to change" }],
    ["POST", "/config?enabled=false", 400, { error: "Nothing to change" }],
    ["POST", "/config?popup=false&sound=false", 200, { enabled: true, popup: false, sound: false }],
    ["POST", "?enabled=false", 200, { enabled: false, popup: false, sound: false }],
    ["GET", "", 404, { error: "Not found" }],
    ["POST", "/focus", 0, undefined],
  ] as const) {
    const answer = await request(method, `/api/agent-nudge${path}`);
    assert.deepEqual([answer.status, answer.data], [status, data], `${method} ${path}`);
  }
  assert.equal(readdirSync(folder).length, 2);
});
