import assert from "node:assert/strict";
import test from "node:test";
import type { AppWindow } from "../../../platform/desktop.ts";
import { callsFrom } from "../../base/page-calls.fixture.ts";
import { registerWindowOperations } from "./window-operations.ts";

function makeWindow({ fullScreen = false, destroyed = false } = {}) {
  const state = { x: 100, y: 50, fullScreen, destroyed };
  const window = {
    isDestroyed: () => state.destroyed,
    isFullScreen: () => state.fullScreen,
    setFullScreen: (on: boolean) => {
      state.fullScreen = on;
    },
    getPosition: () => ({ x: state.x, y: state.y }),
    setPosition: (x: number, y: number) => Object.assign(state, { x, y }),
  } as unknown as AppWindow;
  const calls = callsFrom("dashboard", (registry) =>
    registerWindowOperations(registry, {
      mainWindow: () => window,
      glass: { apply: () => ({ mode: "frosted", level: 1, ok: true, vibrancy: true }) },
      alignButtons() {},
    }),
  );
  return { state, ...calls };
}

test("the window follows the pointer from press to release", () => {
  const { state, notice } = makeWindow();
  const place = () => [state.x, state.y];

  notice("zpDash.winDragMove", { x: 900, y: 900 });
  assert.deepEqual(place(), [100, 50], "no press yet");

  notice("zpDash.winDragStart", { x: 400, y: "60" });
  notice("zpDash.winDragMove", { x: 410.6, y: "55" });
  assert.deepEqual(place(), [111, 45]);
  notice("zpDash.winDragMove", { x: 400, y: 60 });
  assert.deepEqual(place(), [100, 50], "measured from the press, so nothing adds up");

  notice("zpDash.winDragEnd");
  notice("zpDash.winDragMove", { x: 0, y: 0 });
  assert.deepEqual(place(), [100, 50]);
});

test("a drag without a place on the screen or a window that can move doesn't happen", () => {
  for (const point of [
    undefined,
    null,
    {},
    { x: 1 },
    { x: null, y: 2 },
    { x: "", y: 2 },
    { x: "left", y: 2 },
  ]) {
    const { state, notice } = makeWindow();
    notice("zpDash.winDragStart", { x: 1, y: 1 });
    notice("zpDash.winDragMove", point);
    assert.equal(state.x, 100);
    notice("zpDash.winDragStart", point);
    notice("zpDash.winDragMove", { x: 9, y: 9 });
    assert.equal(state.x, 100, "a start that is refused ends the drag before it");
  }
  for (const made of [makeWindow({ fullScreen: true }), makeWindow({ destroyed: true })]) {
    made.notice("zpDash.winDragStart", { x: 1, y: 1 });
    Object.assign(made.state, { fullScreen: false, destroyed: false });
    made.notice("zpDash.winDragMove", { x: 9, y: 9 });
    assert.equal(made.state.x, 100);
  }
});

test("the zoom button goes to full screen and back, and says when there is no window", async () => {
  const { state, request } = makeWindow();
  assert.equal(await request("zpDash.winZoom"), true);
  assert.equal(state.fullScreen, true);
  await request("zpDash.winZoom");
  assert.equal(state.fullScreen, false);
  assert.equal(await makeWindow({ destroyed: true }).request("zpDash.winZoom"), false);
});
