import assert from "node:assert/strict";
import { mkdirSync, rmSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { until } from "../../../test/until.ts";
import { agentsFor, CODEX, given, openAgents } from "../turns/agents.fixture.ts";

test("a chat that was made while the disk was full keeps its settings and its thread", async (t) => {
  const app = agentsFor(t);
  app.engine.usual = (turn) =>
    turn.tell({ kind: "session", sessionId: "T1" }, { kind: "text", text: "Done." });
  await app.newChat();
  // A folder has the name of the store's temporary file, so every save fails.
  const inTheWay = join(app.host.dataDir, `agent-chat-access.json.${process.pid}.tmp`);
  mkdirSync(inTheWay);
  const chat = await app.newChat({ reviewerChoiceId: CODEX });
  rmSync(inTheWay, { recursive: true });
  given(await app.zp.chatSend({ ...chat, text: "one" }));
  await until(async () => (await app.open(chat)).messages.some(({ text }) => text === "Done."));
  const { threads } = await app.open(chat);
  await app.close();

  const later = openAgents(app.folder);
  assert.partialDeepStrictEqual(await later.open(chat), { reviewerChoiceId: CODEX, threads });
  await later.close();
});
