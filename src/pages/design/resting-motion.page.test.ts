import { assert, person, until } from "../../../test/pages/harness.ts";
import { h } from "./elements.ts";
import { add, timedTest } from "./page.fixture.ts";
import { ORBIT, restMotionWhenQuiet, slowerAtRest, wakeMotion } from "./resting-motion.ts";

const looping = (name: string) => add(h("div", { style: `animation: ${name} 30ms infinite` }, name));
const stateOf = (element: Element) => element.getAnimations()[0]?.playState;
const rounds = async (element: Element, count: number) => {
  for (let round = 0; round < count; round++)
    await new Promise((resolve) => element.addEventListener("animationiteration", resolve, { once: true }));
};

timedTest("pulses and the caret rest when nothing happens, and go on at news or a key", async (turn) => {
  restMotionWhenQuiet(window);
  const [pulse, ended, spinner] = [looping("t-pulse"), looping("t-live"), looping("t-spin")];
  const orbit = pulse.animate(
    { rotate: ["0turn", "1turn"] },
    { id: ORBIT, duration: 900, iterations: Infinity },
  );
  let reads = 0;
  const poll = slowerAtRest(3, () => reads++);
  const readsOfSixTicks = () => {
    reads = 0;
    for (let tick = 0; tick < 6; tick++) poll();
    return reads;
  };
  const field = add(h("input"));
  field.focus();

  await turn(7000);
  wakeMotion();
  await turn(7000);
  await rounds(spinner, 3);
  assert.equal(stateOf(pulse), "running");

  for (const wake of [wakeMotion, () => person.press("Shift")]) {
    await turn(8000);
    await until(() => stateOf(pulse) === "paused" && stateOf(ended) !== "running");
    await rounds(spinner, 3);
    await until(() => orbit.playState === "paused");
    const at = orbit.currentTime;
    await until(() => orbit.currentTime !== at, "what says that there is work to go on in steps");
    assert.equal(getComputedStyle(field).getPropertyValue("caret-animation"), "manual");
    assert.equal(readsOfSixTicks(), 2);

    ended.style.animation = "none";
    await wake();
    assert.deepEqual([pulse, ended].map(stateOf), ["running", undefined]);
    assert.equal(orbit.startTime, 0);
    assert.equal(getComputedStyle(field).getPropertyValue("caret-animation"), "auto");
    assert.equal(readsOfSixTicks(), 6);
  }
});
