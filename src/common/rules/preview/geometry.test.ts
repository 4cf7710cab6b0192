import assert from "node:assert/strict";
import test from "node:test";
import { clampImageZoom, imageZoomScroll, pinchImageZoom, previewMaxWidth, stepImageZoom } from "./sizes.ts";
import { previewWindowBounds, type WindowFacts } from "./window-bounds.ts";

test("a tab's window opens where it can be seen and dragged", () => {
  const areas = [
    { x: 0, y: 25, width: 1440, height: 900 },
    { x: 1440, y: 0, width: 400, height: 900 },
  ];
  const saved = { x: 10, y: 40, width: 800, height: 500 };
  const cases: [string, Partial<WindowFacts>, number[]][] = [
    ["first", {}, [170, 75, 1100, 800]],
    ["third", { open: 2 }, [218, 123, 1100, 800]],
    ["end of the cascade", { open: 20 }, [340, 125, 1100, 800]],
    ["as the last", { saved }, [10, 40, 800, 500]],
    ["its screen is gone", { saved: { ...saved, x: 5000 } }, [170, 75, 1100, 800]],
    ["too large", { saved: { ...saved, width: 2000, height: 1200 } }, [0, 25, 1440, 900]],
    ["on the main window's narrow screen", { near: { ...saved, x: 1200 } }, [1440, 50, 400, 800]],
    ["dragged out", { saved, open: 2, at: { x: 500, y: 300 } }, [360, 278, 800, 500]],
  ];
  for (const [name, facts, expected] of cases) {
    const { x, y, width, height } = previewWindowBounds({ areas, ...facts });
    assert.deepEqual([x, y, width, height], expected, name);
  }
  assert.deepEqual(previewWindowBounds({ areas: [], saved }), { width: 1100, height: 800 });
});

test("the chat keeps 360 pixels, or a fifth of a wide window", () => {
  assert.deepEqual(
    [500, 1200, 3000, Number.NaN].map((shared) => previewMaxWidth(shared, 360)),
    [360, 840, 2400, 360],
  );
});

test("a picture's zoom stops at its fit, stays in bounds and holds the point under the pointer", () => {
  assert.deepEqual(
    [stepImageZoom(1, 1, 0.6), stepImageZoom(0.75, -1, 0.6), stepImageZoom(8, 1, 1)],
    [1.5, 0.6, 8],
  );
  assert.equal(stepImageZoom(0.75, -1, 0.505), 0.5);
  assert.equal(clampImageZoom(0.001, 0.025), 0.025);
  assert.equal(pinchImageZoom(1, -500, 1), Math.E);
  const scrolled = imageZoomScroll({ left: 0, top: 10 }, { x: 100, y: 0 }, { x: 20, y: 40 }, [1, 2]);
  assert.deepEqual(scrolled, { left: 80, top: 0 });
});
