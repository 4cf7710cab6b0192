import { assert, person, test, until } from "../../../test/pages/harness.ts";
import { h } from "./elements.ts";
import { type MenuItem, type MenuOptions, menu } from "./menu.ts";
import { add, buttonAt, one, restingBox, timedTest } from "./page.fixture.ts";

const items: MenuItem[] = [
  { header: true, label: "Chat" },
  { label: "Duplicate" },
  { label: "Deploy", disabled: true },
  "-",
  { label: "Delete" },
  { label: "Export" },
];
const highlighted = () => document.querySelector(".is-active")?.textContent;

timedTest("a menu keeps to its anchor or point, and inside the window", () => {
  type Edges = Partial<Record<"left" | "top" | "right" | "bottom", number>>;
  const cases: [MenuOptions["placement"] | "point", number, number, Edges, string][] = [
    ["bottom-start", 300, 300, { left: 300, top: 338 }, "top left"],
    ["bottom-start", 300, 660, { left: 300, bottom: 652 }, "bottom left"],
    ["bottom-start", 890, 300, { right: 992, top: 338 }, "top left"],
    ["bottom-end", 300, 660, { right: 400, bottom: 692 }, "top right"],
    ["bottom-end", 0, 300, { left: 8, top: 338 }, "top right"],
    ["top-start", 300, 300, { left: 300, bottom: 292 }, "bottom left"],
    ["top-start", 300, 20, { left: 300, top: 58 }, "top left"],
    ["top-end", 300, 300, { right: 400, bottom: 292 }, "bottom right"],
    ["top-end", 300, 20, { right: 400, top: 58 }, "top right"],
    ["point", 300, 300, { left: 300, top: 300 }, "top left"],
    ["point", 950, 650, { right: 950, bottom: 650 }, "bottom right"],
  ];
  for (const [placement, x, y, edges, origin] of cases) {
    const where = placement === "point" ? { point: { x, y } } : { placement };
    const element = menu.open({ anchor: buttonAt(x, y), items, ...where });
    const box = restingBox(element).toJSON();
    for (const [edge, wanted] of Object.entries(edges))
      assert.equal(box[edge], wanted, `${placement} at ${x}, ${y}: ${edge}`);
    assert.equal(element.style.getPropertyValue("--origin"), origin);
  }
});

test("an open menu follows its window into a smaller size", async () => {
  const element = menu.open({ anchor: buttonAt(300, 600), items, placement: "top-start" });
  const { innerWidth: width, innerHeight: height } = window;
  await person.resize(width, 400);
  await until(() => element.getBoundingClientRect().bottom <= 400);
  menu.close();
  await person.resize(width, height);
});

timedTest("a choice menu lays its checked choice over the button, highlighted only for the keyboard", () => {
  const choices = ["Low", "Medium", "High"].map((label) => ({ label, checked: label === "High" }));
  const options = { anchor: buttonAt(300, 300), items: choices, placement: "over" } as const;
  assert.equal(restingBox(menu.open(options)).width, 180);
  const { left, top, height } = one('[aria-checked="true"]').getBoundingClientRect();
  assert.deepEqual([left, top + height / 2, highlighted()], [300, 315, undefined]);
  menu.open({ ...options, keyboard: true });
  assert.equal(highlighted(), "High");
});

timedTest("a menu taller than the window scrolls to the highlighted item", async () => {
  const many = Array.from({ length: 40 }, (_, index) => ({ label: `Model ${index}` }));
  const { top, bottom } = restingBox(menu.open({ anchor: buttonAt(300, 300), items: many }));
  await person.press("End");
  assert.deepEqual([top, bottom], [8, 692]);
  assert.ok(one(".is-active").getBoundingClientRect().bottom <= bottom);
});

timedTest("a long menu opens with its checked choice in sight", () => {
  const many = Array.from({ length: 40 }, (_, index) => ({ label: `Model ${index}`, checked: index === 35 }));
  const { bottom } = restingBox(menu.open({ anchor: buttonAt(300, 300), items: many, placement: "over" }));
  assert.ok(one('[aria-checked="true"]').getBoundingClientRect().bottom <= bottom);
});

timedTest("keys move among the enabled items and wrap", async () => {
  const element = menu.open({ anchor: buttonAt(300, 300), items });
  const steps = [
    ["ArrowUp", "Export"],
    ["ArrowDown", "Duplicate"],
    ["ArrowDown", "Delete"],
    ["Home", "Duplicate"],
    ["ArrowUp", "Export"],
  ] as const;
  for (const [key, wanted] of steps) {
    await person.press(key);
    assert.deepEqual(
      [highlighted(), element.ariaActiveDescendantElement?.textContent],
      [wanted, wanted],
      key,
    );
  }
});

timedTest("typing finds an item, and a pause begins a new search", async (turn) => {
  menu.open({ anchor: buttonAt(300, 300), items });
  for (const [pause, key, wanted] of [
    [0, "d", "Duplicate"],
    [699, "e", "Delete"],
    [0, "z", "Delete"],
    [701, "e", "Export"],
  ] as const) {
    await turn(pause);
    await person.press(key);
    assert.equal(highlighted(), wanted, key);
  }
});

timedTest("a double click acts once, after the menu has closed and the focus is back", async (turn) => {
  const anchor = buttonAt(300, 300);
  const told: unknown[] = [];
  const act = () => told.push(["act", menu.isOpen(), document.activeElement === anchor]);
  const element = menu.open({
    anchor,
    items: [
      { label: "<b>Off</b>", disabled: true, act },
      { label: "Run", act },
    ],
    onClose: () => told.push("close"),
    onPick: ({ label }) => told.push(label),
  });
  restingBox(element);
  assert.equal(element.querySelector("b"), null);
  for (const row of [element.firstElementChild, element.lastElementChild, element.lastElementChild])
    await person.click(row!);
  await turn(110);
  assert.deepEqual(told, ["close", "Run", ["act", false, true]]);
  assert.ok(element.matches(".is-closing"));
  await turn(180);
  assert.equal(element.isConnected, false);
});

timedTest("a pick that is still flashing doesn't close the menu opened after it", async (turn) => {
  let closings = 0;
  const first = menu.open({ anchor: buttonAt(300, 300), items, keyboard: true, onClose: () => closings++ });
  await person.press("Enter");
  const second = menu.open({ anchor: buttonAt(500, 300), items });
  assert.equal(first.isConnected, false);
  await turn(1000);
  assert.deepEqual([menu.element() === second, closings], [true, 1]);
});

timedTest("Tab, Escape, a press outside and the anchor's own click each close it", async () => {
  const anchor = buttonAt(300, 300);
  anchor.addEventListener("click", () => menu.toggle(anchor, () => menu.open({ anchor, items })));
  const closers = [
    () => person.press("Tab"),
    () => person.press("Escape"),
    () => person.click({ x: 20, y: 20 }),
    () => person.click(anchor),
  ];
  for (const close of closers) {
    await person.click(anchor);
    assert.equal(anchor.ariaExpanded, "true");
    await close();
    assert.deepEqual([menu.isOpen(), anchor.ariaExpanded], [false, "false"], String(close));
  }
});

timedTest("a popover leaves its keys to its fields, but for Escape, which goes no further", async () => {
  const before = add(h("input"));
  const heard: string[] = [];
  const field = h("input", { keydown: ({ key }: KeyboardEvent) => heard.push(key) });
  before.focus();
  assert.equal(menu.open({ point: { x: 300, y: 300 }, content: field }).role, "dialog");
  for (const key of ["Tab", "Enter", "Escape"]) await person.press(key);
  assert.deepEqual([heard, menu.isOpen(), document.activeElement === before], [["Enter"], false, true]);
});
