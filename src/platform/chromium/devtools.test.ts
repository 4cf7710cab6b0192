import assert from "node:assert/strict";
import { PassThrough } from "node:stream";
import { test } from "node:test";
import { connectDevTools } from "./devtools.ts";

test("a session that was forgotten fails its commands, those before and those after", async () => {
  const tools = connectDevTools(new PassThrough(), new PassThrough());
  const session = tools.session("page");
  const before = session.send("Page.enable");
  tools.forget("page");
  await assert.rejects(before, /the page has closed/);
  await assert.rejects(session.send("Page.reload"), /the page has closed/);
});
