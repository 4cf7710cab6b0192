import assert from "node:assert/strict";
import { once } from "node:events";
import { existsSync, mkdirSync, readdirSync, rmSync, statSync, writeFileSync } from "node:fs";
import { connect, createServer } from "node:net";
import { dirname, join } from "node:path";
import { text } from "node:stream/consumers";
import { type TestContext, test } from "node:test";
import { turnedClock } from "../../../../test/clock.ts";
import { scratchFolder } from "../../../../test/folders.ts";
import { until } from "../../../../test/until.ts";
import type { Os } from "../../../platform/desktop.ts";
import { hostOs } from "../system.ts";
import { askApp } from "./socket-client.ts";
import { createSocketServer, type SocketOptions } from "./socket-server.ts";

const LIMITS = { timeoutMs: 60_000, maxAnswerChars: 1000 };
const refused = (error: string) => `${JSON.stringify({ ok: false, error })}\n`;

function echoServer(t: TestContext, changes: Partial<SocketOptions> & { dataDir?: string; os?: Os } = {}) {
  const { dataDir = scratchFolder(t), os = hostOs() } = changes;
  const clock = turnedClock();
  const logged: string[] = [];
  const server = createSocketServer(
    { os, dataDir, clock, log: (line) => logged.push(line) },
    {
      name: "echo.sock",
      label: "echo",
      maxRequestChars: 20,
      maxAnswerMs: 5000,
      answer: (got) => ({ got }),
      ...changes,
    },
  );
  t.after(server.close);
  return { server, clock, logged, dataDir };
}

test("each way to send a request gets one answer, and garbage gets an error", async (t) => {
  const answer = (got: unknown) => {
    if (got === "throw") throw new Error("It broke.");
    if (got === "reject") return Promise.reject(new Error("It broke later."));
    return got === "nothing" ? undefined : { got };
  };
  const { server } = echoServer(t, { answer });
  await server.open();
  const cases: [sent: string, end: boolean, reply: string][] = [
    ["1\n", false, '{"got":1}\n'],
    ["null", true, '{"got":null}\n'],
    ["1\n2\n", false, '{"got":1}\n'],
    [`"${"ü".repeat(18)}"`, true, `{"got":"${"ü".repeat(18)}"}\n`],
    [`"${"ü".repeat(19)}"\n`, false, refused("The request is too large.")],
    ["x".repeat(5_000_000), false, refused("The request is too large.")],
    ["{oops\n", false, refused("The request could not be read.")],
    ["", true, refused("The request could not be read.")],
    ['"throw"\n', false, refused("It broke.")],
    ['"reject"\n', false, refused("It broke later.")],
    ['"nothing"\n', false, ""],
  ];
  for (const [sent, end, reply] of cases) {
    const socket = connect(server.path());
    socket[end ? "end" : "write"](sent);
    assert.equal(await text(socket), reply, sent.slice(0, 30));
  }
});

test("no connection lasts: not a silent one, one whose answer hangs, or one that never leaves", async (t) => {
  const { server, clock } = echoServer(t, {
    answer: () => new Promise(() => {}),
    refuse: (_, problem) => problem,
    maxConnections: 2,
  });
  await server.open();
  const peers = ["{", "1\n"].map((sent) => {
    const peer = { socket: connect({ path: server.path(), allowHalfOpen: true }), heard: "" };
    peer.socket.on("data", (piece) => (peer.heard += piece)).write(sent);
    t.after(() => peer.socket.destroy());
    return peer;
  });
  const third = () => text(connect(server.path()).end("{\n")).catch(() => "");
  await until(() => clock.waiting() === 2);
  assert.equal(await third(), "");

  await until(async () => {
    await clock.turn(1000);
    return peers[1]!.heard;
  });
  await clock.turn(30_000);
  await until(() => peers[0]!.heard);
  assert.deepEqual(
    peers.map(({ heard }) => heard),
    ['"silent"\n', '"too-slow"\n'],
  );
  await clock.turn(30_000);
  assert.equal(await third(), '"not-json"\n');
  await until(() => clock.waiting() === 0);
});

test("the socket replaces what a crash left, is its owner's alone, and goes with all its connections", async (t) => {
  const asked = Promise.withResolvers<void>();
  const { server, dataDir } = echoServer(t, { answer: () => new Promise(() => asked.resolve()) });
  const file = join(dataDir, "echo.sock");
  writeFileSync(file, "");
  await Promise.all([server.open(), server.open()]);
  assert.deepEqual(
    [server.path(), statSync(file).isSocket(), statSync(file).mode & 0o777],
    [file, true, 0o600],
  );

  const call = askApp(file, {}, LIMITS);
  await asked.promise;
  server.close();
  server.close();
  assert.deepEqual([server.path(), existsSync(file)], ["", false]);
  assert.deepEqual(await call, { ok: false, problem: "no-answer" });
  assert.deepEqual(await askApp(file, {}, LIMITS), { ok: false, problem: "unreachable", code: "ENOENT" });
});

test("a socket that can't listen, or is closed while it opens, has no path and leaves no file", async (t) => {
  const broken = echoServer(t, { dataDir: join(scratchFolder(t), "missing") });
  await broken.server.open();
  assert.equal(broken.server.path(), "");
  assert.match(broken.logged.join(), /^\[tamsel\] echo listener could not start: /);

  const { server, dataDir, logged } = echoServer(t);
  const opening = server.open();
  server.close();
  await opening;
  assert.deepEqual([server.path(), readdirSync(dataDir), logged], ["", [], []]);
});

test("a data folder too deep for a socket's address is served all the same", async (t) => {
  const dataDir = join(scratchFolder(t), "deep".repeat(40));
  mkdirSync(dataDir);
  const { server } = echoServer(t, { dataDir });
  await server.open();
  const path = server.path();
  assert.deepEqual(await askApp(path, { a: 1 }, LIMITS), { ok: true, answer: { got: { a: 1 } } });
  server.close();
  rmSync(dirname(path), { recursive: true });
});

test("on Windows it listens on a named pipe", async (t) => {
  // On any other system, the name of a Windows pipe is that of a file in the working folder.
  const before = process.cwd();
  process.chdir(scratchFolder(t));
  const { server } = echoServer(t, { os: "win32", dataDir: "C:\\Users\\Ada\\Tamsel" });
  t.after(() => process.chdir(before));
  await server.open();
  assert.match(server.path(), /^\\\\\.\\pipe\\tamsel-\w{16}-echo\.sock$/);
  assert.deepEqual(await askApp(server.path(), [], LIMITS), { ok: true, answer: { got: [] } });
});

test("a command can tell apart each way in which the app fails to answer", async (t) => {
  const path = join(scratchFolder(t), "odd.sock");
  const app = createServer((socket) => {
    socket
      .on("error", () => {})
      .once("data", (line) => {
        const { reply } = JSON.parse(String(line));
        if (reply !== undefined) socket.end(reply);
      });
  });
  t.after(() => app.close());
  await once(app.listen(path), "listening");
  for (const [reply, problem] of [
    ["{half", "no-answer"],
    ["words\n", "not-json"],
    [`"${"x".repeat(1000)}"\n`, "too-large"],
  ])
    assert.deepEqual(await askApp(path, { reply }, LIMITS), { ok: false, problem });
  assert.deepEqual(await askApp(path, {}, { ...LIMITS, timeoutMs: 20 }), { ok: false, problem: "timeout" });
});
