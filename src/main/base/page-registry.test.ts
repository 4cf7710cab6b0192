import assert from "node:assert/strict";
import { spawnSync } from "node:child_process";
import { readFileSync } from "node:fs";
import test from "node:test";
import { bridgeObject, heardAs, membersOf, notice, push, request } from "../../common/contract/operations.ts";
import type { Page } from "../../platform/desktop.ts";
import { senderFrom } from "./page-calls.fixture.ts";
import { createPageRegistry, refusalOf } from "./page-registry.ts";

const ticks = push<number>();
const clock = bridgeObject("clock", ["dashboard", "menubar"], {
  read: request<[zone: string], string>(),
  reset: request<[], { ok: boolean }>(),
  set: request<[], void>(),
  stop: notice<[reason: string]>(),
  onTick: ticks,
});
const { read, reset, set, stop, onTick } = clock.members;
const echo = bridgeObject("echo", ["overlay"], { onTick: heardAs(onTick, (tick): [number] => [tick * 2]) });

function makeRegistry() {
  const log: string[] = [];
  const operations = [...membersOf(clock.members), ...membersOf(echo.members)];
  return { log, registry: createPageRegistry({ operations, log: (line) => log.push(line) }) };
}

test("only the top frame of an app page that has the object may call", async () => {
  const { registry } = makeRegistry();
  const stopped: string[] = [];
  registry.handle(read, (_sender, zone) => `noon in ${zone}`);
  registry.handle(reset, () => ({ ok: true }), { refused: { ok: false } });
  registry.handle(set, () => {}, { refused: new Error("Only the clock can set itself.") });
  registry.onNotice(stop, (sender) => void stopped.push(sender.kind));

  const cases = [
    { sender: senderFrom("dashboard"), accepted: true },
    { sender: senderFrom("menubar"), accepted: true },
    { sender: senderFrom("card"), accepted: false },
    { sender: senderFrom("dashboard", { isTopFrame: false }), accepted: false },
    { sender: senderFrom("dashboard", { isAppPage: false }), accepted: false },
  ];
  for (const { sender, accepted } of cases) {
    const call = (name: string, ...values: unknown[]) => registry.receiver.request(sender, name, values);
    const reading = call("clock.read", "Oslo");
    const setting = call("clock.set");
    if (accepted) {
      assert.equal(await reading, "noon in Oslo");
      await setting;
    } else {
      await assert.rejects(reading, /clock\.read/);
      await assert.rejects(setting, { message: "Only the clock can set itself." });
    }
    assert.deepEqual(await call("clock.reset"), { ok: accepted });
    registry.receiver.notice(sender, "clock.stop", ["tired"]);
  }
  assert.deepEqual(stopped, ["dashboard", "menubar"]);
});

test("what nobody handles is told apart from what doesn't exist", async () => {
  const { registry } = makeRegistry();
  const call = (name: string) => registry.receiver.request(senderFrom("dashboard"), name, []);
  registry.notOnThisComputer(reset);

  assert.deepEqual(registry.unanswered(), [read, set, stop]);
  assert.deepEqual(await call("clock.read"), { ok: false, error: "This is not available yet." });
  await assert.rejects(call("clock.reset"));
  await assert.rejects(call("clock.wind"));
  await assert.rejects(call("clock.onTick"));
  await assert.rejects(
    registry.receiver.request(senderFrom("card"), "clock.read", []),
    "a stranger learns nothing about it",
  );
  registry.receiver.notice(senderFrom("dashboard"), "clock.stop", []);
});

test("an operation has one handler", () => {
  const { registry } = makeRegistry();
  registry.handle(reset, () => ({ ok: true }));
  assert.throws(() => registry.handle(reset, () => ({ ok: false })), /clock\.reset/);
  registry.onNotice(stop, () => {});
  assert.throws(() => registry.onNotice(stop, () => {}), /clock\.stop/);
});

test("an observer sees the requests that are handled after it came", async () => {
  const { registry } = makeRegistry();
  const seen: unknown[] = [];
  registry.handle(reset, () => ({ ok: true }));
  registry.observe((operation, handler) => async (sender, ...values) => {
    seen.push([operation.name, ...values]);
    return handler(sender, ...values);
  });
  registry.handle(read, (_sender, zone) => {
    if (zone === "Atlantis") throw new Error("no such zone");
    return "noon";
  });

  const call = (name: string, ...values: unknown[]) =>
    registry.receiver.request(senderFrom("dashboard"), name, values);
  await call("clock.reset");
  assert.equal(await call("clock.read", "Oslo"), "noon");
  await assert.rejects(call("clock.read", "Atlantis"), { message: "no such zone" });
  assert.deepEqual(seen, [
    ["clock.read", "Oslo"],
    ["clock.read", "Atlantis"],
  ]);
});

test("a notice that goes wrong is logged and harms nobody", async () => {
  const { registry, log } = makeRegistry();
  registry.onNotice(stop, (_sender, reason) => {
    throw new Error(reason);
  });
  registry.receiver.notice(senderFrom("dashboard"), "clock.stop", ["jammed"]);
  await new Promise(setImmediate);
  assert.match(log.join("\n"), /clock\.stop.*jammed/);
});

test("a push travels under the name its subscribers share, and never to a closed page", () => {
  const { registry } = makeRegistry();
  const sent: unknown[] = [];
  const page = (isDestroyed: boolean) =>
    ({
      isDestroyed: () => isDestroyed,
      send: (...message: unknown[]) => sent.push(message),
    }) as unknown as Page;
  registry.push(page(false), echo.members.onTick, 3);
  registry.push(page(true), onTick, 4);
  assert.deepEqual(sent, [["clock.onTick", 3]]);
});

test("the user is told of the trouble with a file or a program without the names of system calls", () => {
  const thrown = (work: () => unknown) => {
    try {
      return work();
    } catch (error) {
      return error;
    }
  };
  const errors = [
    thrown(() => readFileSync("/gone/a")),
    Object.assign(new Error("ENOSPC: no space left on device, write"), { code: "ENOSPC", syscall: "write" }),
    spawnSync("/gone/a").error,
    new Error("fatal: 'a..b' is not a valid branch name"),
  ];
  assert.deepEqual(
    errors.map((error) => refusalOf(error).error),
    [
      "That file or folder is gone.",
      "The disk is full.",
      '"a" could not be started. Check that it is installed, and that the folder is still there.',
      "'a..b' is not a valid branch name",
    ],
  );
});
