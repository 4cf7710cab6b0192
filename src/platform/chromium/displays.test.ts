import assert from "node:assert/strict";
import { test } from "node:test";
import { readDisplays, trayPlace } from "./displays.ts";

test("a click on the tray icon is where the icon is, whether the tray counts pixels or points", () => {
  const bounds = { x: 0, y: 0, width: 1280, height: 800 };
  const displays = [{ id: 1, bounds, workArea: bounds, scaleFactor: 1.5 }];
  const icon = { x: 1000, y: 780 };
  assert.deepEqual(trayPlace(icon, displays), icon);
  assert.deepEqual(trayPlace({ x: 1500, y: 1170 }, displays), icon);
});

test("the primary display comes first, also when the browser names a laptop's own before it", async () => {
  const screenInfos = [
    { id: "1", isPrimary: false },
    { id: "2", isPrimary: true },
    { id: "3", isPrimary: false },
  ];
  const displays = await readDisplays({ send: async () => ({ screenInfos }) });
  assert.deepEqual(
    displays.map(({ id }) => id),
    [2, 1, 3],
  );
});
