import assert from "node:assert/strict";
import { test } from "node:test";
import { menubarBounds } from "./menubar-position.ts";

test("the popover stands beside the click, inside the work area, and points at it", () => {
  const workArea = { x: 1000, y: 30, width: 1000, height: 740 };
  const display = { id: 2, bounds: { ...workArea, y: 0, height: 800 }, workArea, scaleFactor: 1 };
  for (const [click, expected] of [
    [{ x: 1500, y: 12 }, [1340, 30, "top", 160]],
    [{ x: 1990, y: 790 }, [1672, 318, "bottom", 318]],
    [{ x: 1004, y: 100 }, [1008, 102, "top", -4]],
    [null, [1668, 36, "top", 160]],
  ] as const) {
    const { bounds, anchor } = menubarBounds(display, click);
    assert.deepEqual([bounds.x, bounds.y, anchor.side, anchor.x], expected);
  }
});
