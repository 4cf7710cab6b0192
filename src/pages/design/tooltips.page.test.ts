import { assert, person } from "../../../test/pages/harness.ts";
import { dialog } from "./dialog.ts";
import { h } from "./elements.ts";
import { menu } from "./menu.ts";
import { buttonAt, one, restingBox, timedTest } from "./page.fixture.ts";
import { tooltips } from "./tooltips.ts";

const NOWHERE = { x: 600, y: 500 };
const shown = () => document.querySelector(".t-tip.is-on")?.textContent;

function tooltipTest(
  name: string,
  /** Null leaves the pointer where it is. */
  run: (hover: (place: Element | typeof NOWHERE | null, ms: number) => Promise<unknown>) => unknown,
): void {
  timedTest(name, async (turn) => {
    await person.move(NOWHERE);
    const stop = tooltips.install();
    try {
      await run(async (place, ms) => {
        if (place) await person.move(place);
        await turn(ms);
        return shown();
      });
    } finally {
      tooltips.hide();
      stop();
    }
  });
}

tooltipTest("the first tooltip waits, and the next shows at once while it is warm", async (hover) => {
  const copy = buttonAt(100, 100, { "data-tip": "Copy", "data-kbd": "⌘C" });
  const paste = buttonAt(300, 100, { "data-tip": "<Paste>" });
  const steps = [
    [paste, 399, undefined],
    [copy, 399, undefined],
    [copy, 1, "Copy⌘C"],
    [paste, 0, "<Paste>"],
    [NOWHERE, 599, undefined],
    [copy, 0, "Copy⌘C"],
    [NOWHERE, 600, undefined],
    [paste, 399, undefined],
  ] as const;
  for (const [index, [place, ms, wanted]] of steps.entries())
    assert.equal(await hover(place, ms), wanted, `step ${index}`);
});

tooltipTest("a press, a key and a scroll hide it and leave no warmth", async (hover) => {
  const [first, second] = [
    buttonAt(100, 100, { "data-tip": "One" }),
    buttonAt(300, 100, { "data-tip": "Two" }),
  ];
  for (const hide of [
    () => person.click(first),
    () => person.press("a"),
    () => first.dispatchEvent(new Event("scroll")),
  ]) {
    assert.equal(await hover(first, 400), "One");
    await hide();
    assert.equal(shown(), undefined, String(hide));
    assert.equal(await hover(second, 399), undefined);
  }
});

tooltipTest("what slides under a resting pointer waits until somebody points at it", async (hover) => {
  const first = buttonAt(100, 100, { "data-tip": "One" });
  assert.equal(await hover(first, 400), "One");
  const second = buttonAt(100, 100, { "data-tip": "Two" });
  await new Promise((arrived) => second.addEventListener("pointerover", arrived));
  assert.equal(await hover(null, 400), undefined);
  assert.equal(await hover(NOWHERE, 400), undefined);
  assert.equal(await hover({ x: 110, y: 110 }, 400), "Two");
});

tooltipTest("it follows a control that says something else meanwhile", async (hover) => {
  const control = buttonAt(100, 100, { "data-tip": "Connecting..." });
  assert.equal(await hover(control, 400), "Connecting...");
  for (const text of ["Listening", ""]) {
    control.setAttribute("data-tip", text);
    await Promise.resolve();
    assert.equal(shown(), text || undefined);
  }
});

tooltipTest("none shows for an empty text, or beside a menu or dialog", async (hover) => {
  const hindrances: ((control: HTMLElement) => unknown)[] = [
    (control) => control.setAttribute("data-tip", ""),
    () => menu.open({ point: NOWHERE, items: [] }),
    () => dialog.open({ title: "Sure?" }).scrim.remove(),
  ];
  for (const [index, hinder] of hindrances.entries()) {
    const control = buttonAt(110 * index, 10, { "data-tip": "Copy" });
    hinder(control);
    assert.equal(await hover(control, 400), undefined, String(hinder));
  }
});

tooltipTest("a menu's own titles are left to the browser", async (hover) => {
  menu.open({ point: { x: 100, y: 100 }, items: [{ label: "Branch", disabled: true, tip: "Needs Git" }] });
  const item = one(".t-menu__item");
  assert.equal(await hover(item, 400), undefined);
  assert.equal(item.title, "Needs Git");
});

tooltipTest("it goes to the side that was asked for, unless the window ends there", async (hover) => {
  const cases = [
    ["bottom", 300, 100, "top", 138],
    ["top", 300, 200, "bottom", 192],
    ["right", 300, 300, "left", 410],
    ["left", 300, 400, "right", 290],
    ["bottom", 300, 665, "bottom", 657],
    ["left", 0, 100, "left", 8],
    ["right", 900, 100, "right", 992],
  ] as const;
  for (const [side, x, y, edge, wanted] of cases) {
    await hover(buttonAt(x, y, { "data-tip": "Copy", "data-tip-side": side }), 400);
    assert.equal(Math.round(restingBox(one(".t-tip"))[edge]), wanted, `${side} at ${x}, ${y}`);
  }
});

tooltipTest("what lies in a row has its tooltip where the row asks for it", async (hover) => {
  const row = buttonAt(100, 100, { "data-tip-side": "right" });
  const name = row.appendChild(h("span", { title: "checkout-that-fails" }, "check…fails"));
  await hover(name, 400);
  assert.ok(restingBox(one(".t-tip")).left >= row.getBoundingClientRect().right);
});

tooltipTest(
  "a title is shown as a tooltip, is kept from the browser meanwhile, and is not lost",
  async (hover) => {
    const row = buttonAt(100, 100, { title: "Working" });
    assert.equal(await hover(row, 400), "Working");
    assert.equal(row.title, "");
    row.title = "Done";
    await Promise.resolve();
    assert.equal(row.title, "");
    await hover(NOWHERE, 0);
    assert.equal(row.title, "Done");
  },
);
