import assert from "node:assert/strict";
import { PassThrough } from "node:stream";
import test from "node:test";
import { turnedClock } from "../../../test/clock.ts";
import { createBackendCalls } from "./backend-calls.ts";
import { createBackendClient } from "./backend-rpc.ts";

function openPipe() {
  const clock = turnedClock();
  const requests = new PassThrough({ encoding: "utf8" });
  const answers = new PassThrough();
  return { clock, requests, answers, client: createBackendClient(requests, answers, clock) };
}

test("answers find their requests in any order, however the stream cuts them and whatever lies between", async () => {
  const { clock, requests, answers, client } = openPipe();
  const heard: unknown[] = [];
  client.onEvent((event) => heard.push(event));
  client.onHeartbeat(() => heard.push("beat"));
  const results = Promise.all([client.request("", "/api/a"), client.request("POST", "/api/b", { n: 1 })]);
  assert.equal(
    requests.read(),
    '{"id":1,"method":"GET","path":"/api/a","body":null}\n{"id":2,"method":"POST","path":"/api/b","body":{"n":1}}\n',
  );

  const lines = [
    "",
    "  ",
    "not json",
    "42",
    "null",
    '{"t":"event","event":null}',
    '{"t":"res","id":9,"status":200}',
    '{"t":"res","id":2,"status":409,"error":"busy"}',
    '{"t":"heartbeat"}',
    '{"t":"event","event":{"type":"level","value":1}}',
    '{"t":"res","id":1,"status":200,"data":"grüße\u2028🎙"}',
  ];
  for (const byte of Buffer.from(`${lines.join("\n")}\n`)) answers.write(Buffer.of(byte));

  assert.deepEqual(await results, [
    { status: 200, data: "grüße\u2028🎙" },
    { status: 409, error: "busy" },
  ]);
  assert.deepEqual(heard, ["beat", { type: "level", value: 1 }]);
  assert.equal(clock.waiting(), 0);
});

test("an answer that comes too late is dropped, and the pipe goes on", async () => {
  const { clock, answers, client } = openPipe();
  const [quick, patient] = [client.request("GET", "/api/a", null, 1500), client.request("GET", "/api/b")];
  await clock.turn(14_999);
  answers.write('{"t":"res","id":1,"status":200}\n{"t":"res","id":2,"status":200}\n');
  assert.deepEqual(
    [await quick, await patient],
    [{ status: 0, error: "backend request timeout" }, { status: 200 }],
  );
});

test("however the pipe ends, every waiting request is answered and no later one is written", async () => {
  const endings: Record<string, (pipe: ReturnType<typeof openPipe>) => void> = {
    "client closed": ({ client }) => client.close(),
    "backend pipe closed": ({ answers }) => answers.destroy(new Error("reset")),
    "write EPIPE": ({ requests }) => requests.emit("error", new Error("write EPIPE")),
  };
  for (const [error, end] of Object.entries(endings)) {
    const pipe = openPipe();
    const waiting = [pipe.client.request("GET", "/api/a"), pipe.client.request("GET", "/api/b")];
    pipe.requests.read();
    end(pipe);
    assert.deepEqual(await Promise.all(waiting), Array(2).fill({ status: 0, error }));
    assert.deepEqual(await pipe.client.request("GET", "/api/c"), {
      status: 0,
      error: "backend not available",
    });
    assert.deepEqual([pipe.requests.read(), pipe.clock.waiting()], [null, 0]);
  }
});

test("a permission counts only as a boolean in a good answer", async () => {
  const ask = (status: number, accessibility: unknown) =>
    createBackendCalls(async () => ({ status, data: { accessibility } })).backendPermissionStatus();
  assert.deepEqual(await ask(200, false), { accessibility: false });
  await assert.rejects(ask(200, "true"), /backend permission status unavailable/);
  await assert.rejects(ask(503, true), /backend permission status unavailable/);
});
