import "./tessel/styles.css";
import { assert, person, test } from "../../../test/pages/harness.ts";
import { h } from "./elements.ts";
import { spinnerElement } from "./markup.ts";
import { add, timedTest } from "./page.fixture.ts";

test("no rule uses a token that nothing declares", () => {
  const rules = [...document.styleSheets]
    .flatMap((sheet) => [...sheet.cssRules].map(({ cssText }) => cssText))
    .join();
  const withoutFallback = new Set(Array.from(rules.matchAll(/var\((--[\w-]+)\)/g), ([, token]) => token));
  const givenPerElement = ["--p", "--c"];
  assert.ok(withoutFallback.size > 100);
  assert.deepEqual(
    [...withoutFallback].filter((token) => !rules.includes(`${token}:`)).sort(),
    givenPerElement.sort(),
  );
});

test("the keyboard's ring outranks the older reset", async () => {
  const button = add(h("button", { class: "t-btn" }));
  await person.press("Tab");
  const { outlineStyle, outlineWidth } = getComputedStyle(button);
  assert.deepEqual([outlineStyle, outlineWidth], ["solid", "2px"]);
});

timedTest("under reduced motion a menu only fades and ornaments stop, while a spinner turns on", () => {
  document.documentElement.dataset.motion = "reduced";
  const menu = add(h("div", { class: "t-menu" }));
  assert.deepEqual(
    [getComputedStyle(menu).opacity, menu.getBoundingClientRect().width],
    ["0", menu.offsetWidth],
  );
  menu.remove();
  for (const cls of ["t-skeleton", "t-shimmer", "t-dot t-dot--live", "t-keycap is-recording"])
    add(h("div", { class: cls }));
  for (const cls of ["is-active", "t-bar--indet"])
    add(h("div", { class: `t-bar ${cls}` }, h("i", { class: "t-bar__fill" })));
  add(spinnerElement());
  const running = document.getAnimations().map((one) => (one as CSSAnimation).animationName);
  assert.deepEqual(running, ["t-indet-fade", "t-spin"]);
});

test("a side sheet that is away takes neither clicks nor the focus", () => {
  const inside = h("button");
  const scrim = add(h("div", { class: "t-sheet-scrim" }, h("div", { class: "t-sheet" }, inside)));
  function reached(): boolean[] {
    for (const animation of document.getAnimations()) animation.finish();
    inside.focus();
    return [document.elementFromPoint(10, 10) === scrim, document.activeElement === inside];
  }
  assert.deepEqual(reached(), [false, false]);
  scrim.classList.add("is-on");
  assert.deepEqual(reached(), [true, true]);
});

test("the system's setting for reduced motion sets the same tokens as the page's own", () => {
  const rules = [...document.styleSheets].flatMap((sheet) => [...sheet.cssRules]);
  const tokensUnder = (head: string) =>
    rules.find(({ cssText }) => cssText.startsWith(head))?.cssText.match(/--[\w-]+: [^;]+/g);
  const ofPage = tokensUnder(':root[data-motion="reduced"]');
  assert.ok(ofPage?.includes("--reduced-motion: 1"));
  assert.deepEqual(tokensUnder("@media (prefers-reduced-motion: reduce)"), ofPage);
});
