import assert from "node:assert/strict";
import test, { type TestContext } from "node:test";
import type { ViewFrame } from "../../web-view.ts";
import type { Parameters, Session } from "../devtools.ts";
import { createScreencast } from "./screencast.ts";

function open(t: TestContext) {
  t.mock.timers.enable({ apis: ["setTimeout"] });
  let now = 0;
  t.mock.method(performance, "now", () => now);
  /** What the browser was asked for, one after the other. */
  const asked: unknown[] = [];
  const drawn: string[] = [];
  let emit = (_: Parameters) => {};
  const session: Session = {
    id: "",
    send: async (method, parameters) => method === "Page.startScreencast" && asked.push(parameters),
    on(_, listener) {
      emit = listener;
      return () => {};
    },
  };
  const screencast = createScreencast(session, 1);
  const start = () =>
    screencast.start(({ picture }: ViewFrame) => void drawn.push(picture.toString().slice(0, 7)));
  start();
  return {
    asked,
    drawn,
    screencast,
    start,
    see: (picture: string) => emit({ data: Buffer.from(picture), metadata: { deviceWidth: 1001 } }),
    pass(ms: number): void {
      now += ms;
      t.mock.timers.tick(ms);
    },
  };
}

const SHARP = { format: "png" };
const LOSSY = { format: "jpeg", quality: 80 };

test("only heavy motion is sent with loss, until it ends", (t) => {
  const { asked, drawn, screencast, start, see, pass } = open(t);
  for (const picture of "aabcd") see(picture);
  assert.deepEqual(asked, [SHARP]);
  see("a photo".repeat(100_000));
  pass(1000);
  see("sharp");
  pass(1000);
  assert.deepEqual(asked, [SHARP, LOSSY, SHARP]);

  screencast.stop();
  see("unseen");
  start();
  assert.deepEqual(drawn, ["a", "b", "c", "d", "a photo", "sharp", "sharp"]);
});

test("a page has fewer pixels while the wheel goes on turning, and all of them soon after", (t) => {
  const { asked, screencast, see, pass } = open(t);
  const turn = (ms: number, moves: boolean) => {
    for (let at = 0; at < ms; at += 50) {
      screencast.scrolled();
      pass(50);
      if (moves) see(`${performance.now()}`);
    }
  };
  see("first");
  turn(150, true);
  pass(1000);
  turn(2000, false);
  pass(1000);
  assert.deepEqual(asked, [SHARP]);

  turn(2000, true);
  assert.deepEqual(asked, [SHARP, { ...LOSSY, maxWidth: 501 }]);
  // Something on the page goes on moving by itself.
  for (let at = 0; at < 1000; at += 50) {
    pass(50);
    see(`${performance.now()}`);
  }
  assert.deepEqual(asked.slice(2), [SHARP]);
});
