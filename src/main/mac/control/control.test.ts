import assert from "node:assert/strict";
import { test } from "node:test";
import { turnedClock } from "../../../../test/clock.ts";
import type { ControlEvent } from "../../../common/contract/records/voice.ts";
import type { Display, Point } from "../../../platform/desktop.ts";
import type { NoticeOptions } from "../../notifications/index.ts";
import { createWrenControl } from "./control.ts";

const bounds = { x: 0, y: 0, width: 1000, height: 800 };
const DISPLAY: Display = { id: 1, bounds, workArea: bounds, scaleFactor: 2 };

function openControl() {
  const clock = turnedClock();
  const user = { mouse: { x: 10, y: 10 } as Point, refusal: "", isAllowed: true };
  const cards: (NoticeOptions & { closed?: string })[] = [];
  const events: ControlEvent[] = [];
  const sent: object[] = [];
  let pressedEscape: (() => void) | undefined;
  let answer: (body: Record<string, unknown>) => unknown = () => ({ ok: true });
  const control = createWrenControl({
    clock,
    screen: { all: () => [DISPLAY], cursor: async () => user.mouse },
    shortcuts: {
      async register(_, pressed) {
        pressedEscape = pressed;
        return true;
      },
      unregister: () => (pressedEscape = undefined),
    },
    async request(body) {
      sent.push(body);
      return answer(body as Record<string, unknown>);
    },
    refusal: () => user.refusal,
    isAllowed: () => user.isAllowed,
    promptAccess: async () => sent.push({ prompted: true }),
    openAccessSettings: async () => sent.push({ opened: true }),
    showCard(card) {
      const shown: (typeof cards)[number] = card;
      cards.push(shown);
      return { close: (reason = "closed") => (shown.closed = reason) };
    },
    appName: "Tamsel",
    notify: (event) => events.push(event),
    onEnd() {},
  });
  return {
    control,
    clock,
    user,
    cards,
    events,
    sent,
    pressEscape: () => pressedEscape?.(),
    answerWith: (next: typeof answer) => (answer = next),
    lastEnd: () => events.findLast((event) => event.type === "stopped")?.reason,
  };
}

const CLICK = { step: "click", x: 500, y: 400 };

test("the bar is up while something acts, and whatever the user does then ends it", async () => {
  const { control, clock, user, cards, events, pressEscape, lastEnd } = openControl();
  const act = async () => {
    const { controlling } = (await control.step(CLICK)) as { controlling?: boolean };
    assert.equal(controlling, true);
    await clock.turn(100);
  };

  await control.step({ step: "read" });
  assert.equal(cards.length, 0);
  await control.step(CLICK, { agent: true, who: "A Tamsel agent" });
  await act();
  assert.deepEqual(
    cards.map(({ title }) => title),
    ["A Tamsel agent is using your Mac"],
  );
  user.mouse = { x: 16, y: 10 };
  await clock.turn(100);
  assert.equal(control.isActive(), true);
  user.mouse = { x: 17, y: 10 };
  await clock.turn(100);
  assert.deepEqual([lastEnd(), cards[0]?.closed], ["mouse", "answered"]);

  await act();
  pressEscape();
  assert.equal(lastEnd(), "esc");
  await act();
  cards.at(-1)?.onClick?.();
  assert.equal(lastEnd(), "stop");
  await act();
  cards.at(-1)?.onClose?.("dismissed");
  assert.equal(lastEnd(), "stop");
  await act();
  await clock.turn(44_000);
  await control.step({ step: "list" });
  await clock.turn(44_000);
  assert.equal(control.isActive(), true);
  await clock.turn(1000);
  assert.equal(lastEnd(), "idle");
  control.end();
  assert.equal(events.length, 10);
});

test("the backend's own mouse and Esc are not taken for the user's", async () => {
  const { control, clock, user, answerWith, pressEscape, lastEnd } = openControl();
  answerWith(async ({ step }) => {
    if (step === "click") user.mouse = { x: 500, y: 400 };
    await clock.turn(200);
    return { ok: true };
  });
  await control.step(CLICK);
  await clock.turn(200);
  await control.step({ step: "key", keys: " Escape " });
  await clock.turn(300);
  pressEscape();
  assert.equal(control.isActive(), true);
  await clock.turn(200);
  pressEscape();
  assert.equal(lastEnd(), "esc");
});

test("a yes counts once, for the very step that was asked about, and never from an agent", async () => {
  const { control, sent, answerWith } = openControl();
  answerWith(({ confirmed }) =>
    confirmed ? { ok: true } : { ok: false, needsConfirm: true, what: "press Send" },
  );
  const press = { step: "press", n: 4, list: "a" };
  const isDone = async (step: object, options?: { agent: boolean }) =>
    (await control.step({ ...step, confirmed: true }, options)).ok;

  assert.equal(await isDone(press), false, "nobody was asked yet");
  assert.equal(await isDone(press, { agent: true }), false);
  assert.equal(await isDone(press), false, "the agent's step came between");
  assert.equal(await isDone({ ...press, n: 5 }), false, "another step");
  assert.equal(await isDone({ ...press, n: 5 }), true);
  assert.equal(await isDone({ ...press, n: 5 }), false, "the same yes again");
  control.end("stop");
  assert.equal(await isDone({ ...press, n: 5 }), false, "stopped meanwhile");
  assert.equal(sent.filter((body) => "confirmed" in body).length, 1);
});

test("a step that can't be is refused before the bar opens", async () => {
  const { control, user, cards, sent } = openControl();
  const cases: [object, string][] = [
    [{ step: "access" }, "Unknown step access."],
    [{ step: "toString" }, "Unknown step toString."],
    [{ step: "click" }, "Give the spot as two numbers."],
    [{ step: "click", x: "5", y: 5 }, "Give the spot as two numbers."],
    [{ step: "click", x: 1000, y: 5 }, "That spot is off the screen. Look again."],
    [{ step: "drag", n: 1, to: 2, x2: -1, y2: 0 }, "That spot is off the screen. Look again."],
  ];
  for (const [step, error] of cases) assert.deepEqual(await control.step(step), { ok: false, error });
  user.isAllowed = false;
  assert.deepEqual(await control.step(CLICK), { ok: false, needsConsent: true });
  user.refusal = "Not here.";
  assert.deepEqual(await control.step(CLICK), { ok: false, error: "Not here." });
  assert.deepEqual([cards, sent], [[], []]);
  assert.equal((await control.step(CLICK, { agent: true })).ok, true);
});

test("without Accessibility the control ends, and Wren hears when the user has turned it on", async () => {
  const { control, clock, sent, answerWith, events, lastEnd } = openControl();
  let isOn = false;
  answerWith(({ step }) => (step === "access" ? { access: isOn } : { ok: false, needsAccess: true }));
  assert.deepEqual(await control.step(CLICK), { ok: false, needsMacAccess: true, appName: "Tamsel" });
  assert.equal(lastEnd(), "access");
  assert.deepEqual(sent.slice(-2), [{ prompted: true }, { opened: true }]);
  await clock.turn(5000);
  isOn = true;
  await clock.turn(1000);
  assert.deepEqual(events.at(-1), { type: "access-on" });
  assert.equal(clock.waiting(), 0);
});

test("a backend that says nothing is no success", async () => {
  const { control, answerWith } = openControl();
  answerWith(() => undefined);
  assert.deepEqual(await control.step(CLICK), {
    ok: false,
    error: "The helper did not answer. Try again.",
    controlling: true,
  });
});
