import assert from "node:assert/strict";
import { once } from "node:events";
import { type AddressInfo, connect, createServer, type Socket } from "node:net";
import { test } from "node:test";
import { asNeighbour, neighboursServer, skip } from "./neighbour.fixture.ts";
import { isOwnCaller, isOwnServer } from "./own-port.ts";

test("another user's server is not the user's own, where a call to the address would reach it", {
  skip,
}, async (t) => {
  const server = createServer().listen(0, "127.0.0.1");
  t.after(() => server.close());
  await once(server, "listening");
  const { port } = server.address() as AddressInfo;
  assert.equal(await isOwnServer(`http://localhost:${port}/`), true);
  assert.equal(await isOwnServer(`http://localhost:${await neighboursServer(t)}/`), false);

  await neighboursServer(t, port, "127.0.0.2");
  assert.equal(await isOwnServer(`http://shop.localhost:${port}/`), true);
  assert.equal(await isOwnServer(`http://127.0.0.2:${port}/`), false);
  await neighboursServer(t, port, "::1");
  assert.equal(await isOwnServer(`http://localhost:${port}/`), false);
});

test("another user's call is not the user's own, even when its program has left it or broken it off", {
  skip,
}, async (t) => {
  const server = createServer({ allowHalfOpen: true }).listen(0, "127.0.0.1");
  t.after(() => server.close());
  await once(server, "listening");
  const { port } = server.address() as AddressInfo;
  server.on("connection", (caller) => caller.on("error", () => {}));
  async function isOwn(call: () => unknown): Promise<boolean> {
    const [[caller]] = (await Promise.all([once(server, "connection"), call()])) as [[Socket], unknown];
    t.after(() => caller.destroy());
    return isOwnCaller(caller);
  }

  const own = connect(port, "127.0.0.1");
  t.after(() => own.destroy());
  assert.equal(await isOwn(() => once(own, "connect")), true);
  for (const end of ["", "call.destroy();", "call.resetAndDestroy();"]) {
    const call = `const call = require("node:net").connect(${port}, "127.0.0.1", () => { ${end} console.log("done") })`;
    assert.equal(await isOwn(() => asNeighbour(t, call)), false, end);
  }
});
