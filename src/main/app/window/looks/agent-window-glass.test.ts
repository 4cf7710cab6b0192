import assert from "node:assert/strict";
import test from "node:test";
import type { Os, Point } from "../../../../platform/desktop.ts";
import { Signal } from "../../../../platform/signal.ts";
import { createAgentWindowGlass, NO_GLASS } from "./agent-window-glass.ts";
import { installWindowButtonAlignment } from "./window-button-alignment.ts";

const FROSTED = { mode: "frosted", level: 1 };

function glassOn(os: Os) {
  const world = { dashboard: true, broken: false };
  const looks = { material: null as string | null, colour: "solid" };
  const window = {
    setMaterial(material: string | null) {
      assert.ok(!(world.broken && material));
      looks.material = material;
    },
    setBackground: (colour: string) => Object.assign(looks, { colour }),
  };
  const glass = createAgentWindowGlass({
    os,
    window: () => window,
    isDashboardShown: () => world.dashboard,
    solidColour: () => "solid",
  });
  return { world, glass, seen: () => `${looks.material} ${looks.colour}` };
}

test("glass is the dashboard's: away while another pane shows, back unasked, and gone with its page", () => {
  const { world, glass, seen } = glassOn("darwin");
  assert.deepEqual(glass.apply(FROSTED), { ...FROSTED, ok: true, vibrancy: true });
  for (const wrong of [{ mode: "frosted", level: 101 }, { mode: "misty", level: 0 }, null]) {
    assert.deepEqual(glass.apply(wrong), NO_GLASS);
  }
  const after = [false, true].map((dashboard) => {
    world.dashboard = dashboard;
    glass.repaint();
    return seen();
  });
  glass.reset();
  assert.deepEqual([...after, seen()], ["null solid", "under-window #00000000", "null solid"]);
});

test("where there is no glass, or it fails, the window is never left transparent", () => {
  const windows = glassOn("win32");
  const broken = glassOn("darwin");
  broken.glass.apply({ mode: "clear", level: 50 });
  broken.world.broken = true;
  for (const { glass, seen } of [windows, broken])
    assert.deepEqual([glass.apply(FROSTED), seen()], [NO_GLASS, "null solid"]);
});

test("the window's buttons sit on the toolbar's middle at every zoom, and ignore a middle that can't be", () => {
  const zoomed = new Signal<[number]>();
  const heights: (number | undefined)[] = [];
  let level = 0;
  const align = installWindowButtonAlignment(
    { setWindowButtonPosition: (position: Point | null) => heights.push(position?.y) },
    { zoomLevel: () => level, onZoomChange: zoomed.listen },
  );
  for (const center of [22, 6.5, 61, Number.NaN, "30"]) align(center);
  level = 2;
  zoomed.emit(level);
  align(null);
  assert.deepEqual(heights, [15, 25, 15]);
});
