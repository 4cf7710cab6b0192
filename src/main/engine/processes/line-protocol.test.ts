import assert from "node:assert/strict";
import { test } from "node:test";
import { turnedClock } from "../../../../test/clock.ts";
import { Puppet } from "../engine.fixture.ts";
import { CliProcess } from "./cli-process.ts";
import { jsonRpcDialect } from "./json-rpc.ts";
import { LineProtocol } from "./line-protocol.ts";

function connect() {
  const clock = turnedClock();
  const cli = new Puppet();
  const peer = new LineProtocol(
    new CliProcess(cli.asChild, { clock, cwd: "/", signal() {} }),
    jsonRpcDialect("Codex"),
    clock,
  );
  const order: string[] = [];
  peer.tap = (record) => {
    order.push(`tap ${record?.method ?? "end"}`);
    throw new Error("An onlooker's fault");
  };
  peer.holder = {
    onRecord: ({ method }) => order.push(`holder ${method}`),
    onRequest: (request) => request.method === "wanted" && peer.respond(request, { yes: true }),
    onClose: () => order.push(`holder end ${peer.process.exitCode}`),
  };
  return { clock, cli, peer, order };
}

test("answers find their requests in any order, and never reach the holder", async () => {
  const { cli, peer, order } = connect();
  const answers = Promise.all(["a", "b", "c"].map((method) => peer.request({ method }, 0)));
  cli.print(
    { id: 3, error: {} },
    { id: 2, error: { message: "No" } },
    { id: 1, result: { n: 1 } },
    { id: 9 },
  );
  assert.deepEqual(await answers, [
    { ok: true, result: { n: 1 } },
    { ok: false, error: "No", closed: false },
    { ok: false, error: "Codex refused the request.", closed: false },
  ]);
  assert.ok(order.every((entry) => entry.startsWith("tap")));
});

test("a request that runs out of time fails and leaves the process be", async () => {
  const { clock, peer } = connect();
  const answer = peer.request({ method: "open" }, 500);
  await clock.turn(500);
  assert.deepEqual(
    [await answer, peer.process.usable],
    [{ ok: false, error: "Codex did not answer open in time.", closed: false, late: true }, true],
  );
});

test("a request of the CLI that nobody takes is refused", () => {
  const { cli, peer } = connect();
  cli.print({ id: 0, method: "wanted" }, { id: 1, method: "strange" });
  peer.holder = undefined;
  cli.print({ id: 2, method: "wanted" });
  const refused = { code: -32601, message: "Tamsel does not answer this request." };
  assert.deepEqual(cli.heard, [
    { jsonrpc: "2.0", id: 0, result: { yes: true } },
    { jsonrpc: "2.0", id: 1, error: refused },
    { jsonrpc: "2.0", id: 2, error: refused },
  ]);
});

test("half an emoji, which a cut text may end in, reaches the CLI as a character that it can read", () => {
  const { cli, peer } = connect();
  peer.send({ text: "Ship it 🚀".slice(0, -1) });
  assert.deepEqual(cli.heard, [{ text: "Ship it \ufffd" }]);
});

test("at the close the last half line is read, then requests fail, then the tap and the holder hear of it, once", async () => {
  const { clock, cli, peer, order } = connect();
  const answer = peer.request({ method: "open" }, 60_000);
  cli.stdout.emit("data", 'A banner\n{"method": "last"}');
  cli.close(3);
  cli.close(3);
  assert.deepEqual(order, ["tap last", "holder last", "tap end", "holder end 3"]);
  assert.deepEqual(await answer, { ok: false, error: "Codex stopped before it answered.", closed: true });
  assert.deepEqual(await peer.request({}, 500), {
    ok: false,
    error: "Tamsel could not reach Codex.",
    closed: true,
  });
  assert.equal(clock.waiting(), 0);
});
