import assert from "node:assert/strict";
import test from "node:test";
import { turnedClock } from "../../../test/clock.ts";
import type { TerminalChunk } from "../../common/contract/records/terminals.ts";
import { MOST_UNDRAWN_CHARS, OutputFeed, STALL_MS } from "./output-feed.ts";
import { AGENT_TERMINAL_BUFFER_MAX_BYTES, Scrollback } from "./scrollback.ts";

const textOf = (chunks: TerminalChunk[]) => chunks.map(({ data }) => data).join("");
const FLOOD = "x".repeat(MOST_UNDRAWN_CHARS + 1);

function openFeed() {
  const clock = turnedClock();
  const seen = { pushed: [] as TerminalChunk[], isHeld: false };
  const feed = new OutputFeed({
    clock,
    push: (chunk) => void seen.pushed.push(chunk),
    hold: (isHeld) => Object.assign(seen, { isHeld }),
  });
  return { feed, clock, seen };
}

test("a piece larger than the scrollback leaves it full, also after the next piece, and cuts no character", () => {
  const scrollback = new Scrollback();
  const huge = "a🙂".repeat(700_000);
  scrollback.append(huge);
  scrollback.append("$ ");
  const kept = scrollback.after(0);
  const bytes = Buffer.byteLength(textOf(kept));
  assert.ok(bytes <= AGENT_TERMINAL_BUFFER_MAX_BYTES && bytes > AGENT_TERMINAL_BUFFER_MAX_BYTES * 0.9);
  assert.ok(`${huge}$ `.endsWith(textOf(kept)));
  assert.ok(kept.every(({ data, seq }, at) => data.isWellFormed() && seq === kept[0]!.seq + at));
  assert.ok(kept[0]!.seq > 1);
});

test("an echo goes at once, a burst together, and a terminal at rest has no timer", async () => {
  const { feed, clock, seen } = openFeed();
  for (const text of ["a", "b", "c"]) feed.write(text);
  assert.deepEqual(seen.pushed, [{ seq: 1, data: "a" }]);
  await clock.turn(100);
  assert.deepEqual(seen.pushed.at(-1), { seq: 2, data: "bc" });
  assert.equal(clock.waiting(), 0);
});

test("the program waits while the page is behind, and goes on when that has drawn or attached anew", async () => {
  const { feed, clock, seen } = openFeed();
  for (const catchUp of [() => feed.noteDrawn(seen.pushed.at(-1)!.seq), () => feed.attach()]) {
    feed.write(FLOOD);
    await clock.turn(STALL_MS - 1);
    assert.ok(seen.isHeld);
    catchUp();
    assert.ok(!seen.isHeld);
  }
});

test("a page that has stopped drawing holds nobody up, is sent nothing, and later gets the rest in order", async () => {
  const { feed, clock, seen } = openFeed();
  feed.write(FLOOD);
  await clock.turn(STALL_MS);
  feed.write(FLOOD);
  feed.end("bye");
  assert.ok(!seen.isHeld);
  assert.equal(textOf(seen.pushed), FLOOD);
  feed.noteDrawn(seen.pushed.at(-1)!.seq);
  assert.equal(textOf(seen.pushed), `${FLOOD}${FLOOD}bye`);
  assert.equal(clock.waiting(), 0);
});
