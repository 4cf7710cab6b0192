import assert from "node:assert/strict";
import { once } from "node:events";
import { createServer } from "node:http";
import { test } from "node:test";
import { until } from "../../../../test/until.ts";
import { CHAT, puppetEngine } from "../engine.fixture.ts";
import { ACP_CHOICES, acp, answerLast, serveUntil } from "./acp.fixture.ts";

/** As recorded, each request with 2,100 tokens in and 50 out: one before this turn, then three, and two of a subagent's. */
const tokensOf = (count: number) => ({
  input: 100 * count,
  output: 30 * count,
  reasoning: 20 * count,
  cache: { read: 2000 * count, write: 0 },
});
const BEFORE = { "/session/s1": { cost: 0.006, tokens: tokensOf(1) }, "/session/s1/children": [] };
const AFTER = {
  "/session/s1": { cost: 0.024, tokens: tokensOf(4) },
  "/session/s1/children": [{ parentID: "s1", cost: 0.012, tokens: tokensOf(2) }],
};
const LAST_REQUEST = { inputTokens: 100, outputTokens: 30, thoughtTokens: 20, cachedReadTokens: 2000 };

test("an answer counts all requests of its own and of its subagents, and none of earlier turns", async (t) => {
  let records: Record<string, unknown> = BEFORE;
  const server = createServer(({ url = "" }, response) => {
    response.end(JSON.stringify(records[url.replace(/\?directory=%2F$/, "")]));
  });
  t.after(() => server.close());

  const { puppets, begin } = puppetEngine();
  const { sent, all } = await begin({ ...CHAT, choiceId: ACP_CHOICES.opencode, sessionId: "s1" });
  const cli = await serveUntil(puppets, "session/resume");
  await once(server.listen(Number(cli.launch.args.at(-1)), "127.0.0.1"), "listening");
  await until(async () => (await serveUntil(puppets)) === cli);
  records = AFTER;
  cli.print(acp.text("Helped."), acp.update({ sessionUpdate: "usage_update", used: 2100, size: 100_000 }));
  await answerLast(cli, { stopReason: "end_turn", usage: LAST_REQUEST });
  assert.equal((await sent).ok, true);
  assert.deepEqual(all("usage"), [
    { kind: "usage", input: 10_500, output: 250, cacheRead: 10_000, cacheWrite: 0, costUsd: 0.012 },
  ]);
  assert.deepEqual(all("context"), [{ kind: "context", tokens: 2100 }]);
});
