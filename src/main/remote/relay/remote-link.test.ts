import assert from "node:assert/strict";
import { EventEmitter } from "node:events";
import { test } from "node:test";
import type { WebSocket } from "ws";
import { turnedClock } from "../../../../test/clock.ts";
import {
  BACKOFF_MS,
  PING_MS,
  REFRESH_DEADLINE_MS,
  REFRESH_MS,
  RemoteLink,
  type Ticket,
} from "./remote-link.ts";

/** A socket that the test opens and closes, and that answers pings while it lives. */
class FakeSocket extends EventEmitter {
  readyState = 0;
  isAlive = true;
  readonly sent: string[] = [];
  open(): void {
    this.readyState = 1;
    this.emit("open");
  }
  send = (text: string) => void this.sent.push(text);
  ping = () => this.isAlive && this.emit("pong");
  close(): void {
    this.readyState = 3;
    this.emit("close");
  }
  terminate = this.close;
}

function openLink(
  ticket: () => Promise<Ticket> = async () => ({ ticket: "a b", url: "wss://relay.example/?v=1" }),
) {
  const clock = turnedClock();
  const sockets: FakeSocket[] = [];
  const dialled: string[] = [];
  const happened: string[] = [];
  const work = { isBusy: false };
  const link = new RemoteLink({
    ticket,
    clock,
    busy: () => work.isBusy,
    random: () => 0.5,
    connect(url) {
      dialled.push(url);
      sockets.push(new FakeSocket());
      return sockets.at(-1) as unknown as WebSocket;
    },
  });
  link.failed.listen(({ message }) => happened.push(message));
  link.refused.listen(() => happened.push("refused"));
  link.start();
  return { link, clock, sockets, dialled, happened, work };
}

test("a dropped connection is dialled again with growing waits, and a dead one is noticed", async () => {
  const { clock, sockets, dialled, link } = openLink();
  await clock.turn(0);
  assert.deepEqual(dialled, ["wss://relay.example/?v=1&ticket=a%20b"]);
  for (const wait of [...BACKOFF_MS, 30_000]) {
    sockets.at(-1)!.close();
    const before = sockets.length;
    await clock.turn(wait - 1);
    assert.equal(sockets.length, before);
    await clock.turn(1);
    assert.equal(sockets.length, before + 1, `after ${wait} ms`);
  }

  sockets.at(-1)!.open();
  await clock.turn(PING_MS);
  assert.deepEqual([link.open, sockets.at(-1)!.sent], [true, ['{"action":"ping"}']]);
  sockets.at(-1)!.isAlive = false;
  await clock.turn(60_000);
  assert.equal(link.open, false);
  await clock.turn(BACKOFF_MS[0]!);
  sockets.at(-1)!.open();
  assert.equal(link.open, true);
  link.stop();
  assert.equal(clock.waiting(), 0);
});

test("the connection is changed ahead of the relay's limit, and not in the middle of an answer", async () => {
  const { clock, sockets, work, link } = openLink();
  await clock.turn(0);
  sockets[0]!.open();
  work.isBusy = true;
  await clock.turn(REFRESH_MS + 60_000);
  assert.equal(sockets.length, 1);
  await clock.turn(REFRESH_DEADLINE_MS - REFRESH_MS - 60_000);
  assert.equal(sockets.length, 2);
  link.stop();
});

test("only a first connection that the account may not have ends the tries", async () => {
  const signedOut = Object.assign(new Error("Sign in"), { code: "signed-out" });
  const refused = openLink(() => Promise.reject(signedOut));
  await refused.clock.turn(60_000);
  assert.deepEqual([refused.happened, refused.clock.waiting()], [["Sign in", "refused"], 0]);

  const plain = openLink(async () => ({ ticket: "a", url: "ws://relay.example" }));
  await plain.clock.turn(0);
  assert.deepEqual([plain.happened, plain.dialled], [["The relay address is not available."], []]);
  plain.link.stop();

  let isSignedIn = true;
  const later = openLink(() =>
    isSignedIn ? Promise.resolve({ ticket: "a", url: "wss://relay.example" }) : Promise.reject(signedOut),
  );
  await later.clock.turn(0);
  later.sockets[0]!.open();
  isSignedIn = false;
  later.sockets[0]!.close();
  await later.clock.turn(BACKOFF_MS[0]!);
  isSignedIn = true;
  await later.clock.turn(BACKOFF_MS[1]!);
  assert.equal(later.sockets.length, 2);
  later.link.stop();
});
