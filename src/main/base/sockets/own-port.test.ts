import assert from "node:assert/strict";
import { once } from "node:events";
import { type AddressInfo, connect, createServer, type Socket } from "node:net";
import { test } from "node:test";
import { asNeighbour, neighboursServer, skip } from "./neighbour.fixture.ts";
import { isOwnPort } from "./own-port.ts";

test("another user's listener or connection is not the user's own, even when its program has left it", {
  skip,
}, async (t) => {
  const server = createServer({ allowHalfOpen: true }).listen(0, "127.0.0.1");
  t.after(() => server.close());
  await once(server, "listening");
  const { port } = server.address() as AddressInfo;
  assert.equal(await isOwnPort(port), true);
  assert.equal(await isOwnPort(await neighboursServer(t)), false);

  async function isOwnCaller(call: () => unknown): Promise<boolean> {
    const [[caller]] = (await Promise.all([once(server, "connection"), call()])) as [[Socket], unknown];
    t.after(() => caller.destroy());
    return isOwnPort(caller.remotePort!, port);
  }
  const own = connect(port, "127.0.0.1");
  t.after(() => own.destroy());
  assert.equal(await isOwnCaller(() => once(own, "connect")), true);
  const calls = `const call = require("node:net").connect(${port}, "127.0.0.1", () => `;
  assert.equal(await isOwnCaller(() => asNeighbour(t, `${calls}console.log("in"))`)), false);
  assert.equal(
    await isOwnCaller(() => asNeighbour(t, `${calls}call.destroy() && console.log("out"))`)),
    false,
  );
});
