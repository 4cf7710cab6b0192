import { assert } from "../../../test/pages/harness.ts";
import { agentMarkElement } from "./agent-marks.ts";
import { h } from "./elements.ts";
import { isLeaving, leave, stay } from "./leave.ts";
import { restart, wait } from "./motion.ts";
import { add, timedTest } from "./page.fixture.ts";

const effectOf = (element: Element) => element.getAnimations()[0]?.effect as KeyframeEffect;

timedTest("a leaving element gives up its ids at once, but its drawings keep their gradients", async () => {
  const card = h("div", { id: "card" }, agentMarkElement("codex"));
  const panel = add(h("div", { id: "panel" }, card));
  const gone = leave(panel, { kind: "fade", also: card });
  assert.deepEqual(
    [...document.querySelectorAll("[id]")].map(({ tagName }) => tagName),
    ["linearGradient"],
  );
  assert.deepEqual([isLeaving(panel), panel.dataset.leaving, panel.style.pointerEvents], [true, "", "none"]);
  assert.deepEqual(
    [panel, card].map((one) => effectOf(one).getKeyframes()[1]?.transform),
    [undefined, "scale(0.98)"],
  );
  assert.deepEqual([await gone, panel.isConnected, isLeaving(panel)], [true, false, false]);
});

timedTest("an exit that is cancelled half way leaves the element as it was", async (turn) => {
  const panel = add(h("div", { id: "panel", style: "display: flex; pointer-events: auto" }, "Notes"));
  const before = panel.style.cssText;
  const gone = leave(panel, { hide: true });
  const [animation] = panel.getAnimations();
  animation!.currentTime = 60;
  assert.deepEqual([panel.hidden, getComputedStyle(panel).display], [true, "flex"]);
  assert.ok(Number(getComputedStyle(panel).opacity) < 1);

  assert.deepEqual([stay(panel), stay(panel), await gone], [true, false, false]);
  await turn(1000);
  assert.deepEqual(
    [panel.hidden, panel.id, panel.style.cssText, getComputedStyle(panel).opacity],
    [false, "panel", before, "1"],
  );
});

timedTest("a second exit takes over, and lands even in a window that has stopped drawing", async (turn) => {
  const panel = add(h("div"));
  const exits = [leave(panel, { hide: true }), leave(panel, { hide: true })];
  panel.getAnimations()[0]?.pause();
  await turn(200);
  assert.deepEqual([await Promise.all(exits), panel.checkVisibility()], [[false, true], false]);
});

timedTest("an element under a scale of its own shrinks from there", () => {
  const panel = add(h("div", { style: "transform: scale(0.5)" }));
  void leave(panel);
  const resting = "matrix(0.5, 0, 0, 0.5, 0, 0)";
  assert.deepEqual(
    effectOf(panel)
      .getKeyframes()
      .map(({ transform }) => transform),
    [resting, `${resting} scale(0.98)`],
  );
});

timedTest("nothing plays for what is gone or hidden already, or under reduced motion", async () => {
  const [hidden, shown] = [add(h("div", { hidden: true })), add(h("div"))];
  const exits = [leave(null), leave(h("div")), leave(hidden, { hide: true })];
  document.documentElement.dataset.motion = "reduced";
  exits.push(leave(shown));
  assert.deepEqual([isLeaving(hidden), shown.isConnected], [false, false]);
  assert.deepEqual(await Promise.all(exits), [true, true, true, true]);
});

timedTest("slow motion stretches waits, exits and the sheets' durations alike", async (turn) => {
  document.documentElement.dataset.motion = "slow";
  const [leaving, entering] = [add(h("div")), add(h("div", { class: "t-enter" }))];
  let waited = false;
  void leave(leaving);
  void wait(100).then(() => {
    waited = true;
  });
  assert.deepEqual(
    [leaving, entering].map((one) => effectOf(one).getTiming().duration),
    [600, 750],
  );
  await turn(499);
  assert.equal(waited, false);
  await turn(1);
  assert.equal(waited, true);
});

timedTest("an animation that has ended can be played again", () => {
  const row = add(h("div", { class: "t-enter" }));
  row.getAnimations()[0]?.finish();
  restart(row, "t-enter");
  assert.equal(row.getAnimations().length, 1);
});
