import assert from "node:assert/strict";
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { test } from "node:test";
import { waitOf } from "./opencode-waits.ts";

const NOON = new Date(2026, 0, 5, 12).getTime();

test("why OpenCode waits is told in its words, and of a limit when it ends", async (t) => {
  const statuses = {
    limited: { type: "retry", message: "Rate limit reached. Try again in 15m.", next: NOON + 900_000 },
    offline: { type: "retry", message: "Cannot connect to API", next: NOON + 2000 },
    working: { type: "busy" },
  };
  const server = createServer(({ url, headers }, response) => {
    const isAllowed = headers.authorization === `Basic ${btoa("opencode:pw")}`;
    const isPlaced = url === "/session/status?directory=%2Fmy%20shop";
    response.end(isAllowed && isPlaced ? JSON.stringify(statuses) : "");
  }).listen(0, "127.0.0.1");
  t.after(() => server.close());
  await once(server, "listening");
  const { port } = server.address() as AddressInfo;
  const launch = {
    command: "opencode",
    args: ["acp", "--port", `${port}`],
    env: { OPENCODE_SERVER_PASSWORD: "pw" },
    cwd: "/",
  };
  const told = (sessionId: string) => waitOf({ sessionId, launch }, "/my shop", NOON);
  assert.match(await told("limited"), /^This model's maker has set a limit\. OpenCode goes on at 12:15/);
  assert.equal(await told("offline"), "Cannot connect to API");
  assert.equal(await told("working"), "");
  server.close();
  server.closeAllConnections();
  assert.equal(await told("offline"), "");
});
