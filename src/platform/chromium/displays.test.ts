import assert from "node:assert/strict";
import { test } from "node:test";
import { trayPlace } from "./displays.ts";

test("a click on the tray icon is where the icon is, whether the tray counts pixels or points", () => {
  const bounds = { x: 0, y: 0, width: 1280, height: 800 };
  const displays = [{ id: 1, bounds, workArea: bounds, scaleFactor: 1.5 }];
  const icon = { x: 1000, y: 780 };
  assert.deepEqual(trayPlace(icon, displays), icon);
  assert.deepEqual(trayPlace({ x: 1500, y: 1170 }, displays), icon);
});
