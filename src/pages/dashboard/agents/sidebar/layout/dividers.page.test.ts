import { project } from "../../../../../../test/pages/agents/records.ts";
import { openAgentsView, reloadAgentsView } from "../../../../../../test/pages/agents/view.ts";
import { assert, person, test, until } from "../../../../../../test/pages/harness.ts";
import { element } from "../../model/frame.ts";
import { fitting } from "../list/fit-names.ts";
import { NAV_WIDTH_KEY, PANE_SPLIT_KEY } from "./dividers.ts";

const sizeOf = (selector: string) => document.querySelector(selector)!.getBoundingClientRect();
const width = () => sizeOf(".agent-nav-pane").width;
const split = () => sizeOf(".agent-pane-section").height;
const open = (stored = {}) => openAgentsView({ projects: [project("shop")], stored });

test("the sidebar is dragged within its limits, stepped by keys, and put back by a double click", async () => {
  await open();
  const grip = element("agentNavResizer")!;
  await person.drag(grip, { x: 800, y: 300 });
  await until(() => localStorage.getItem(NAV_WIDTH_KEY) === "380");
  await person.drag(grip, { x: 60, y: 300 });
  await until(() => localStorage.getItem(NAV_WIDTH_KEY) === "176");
  grip.focus();
  for (const key of ["ArrowRight", "ArrowUp"]) await person.press(key);
  assert.equal(width(), 192);
  await person.click(grip, { count: 2 });
  assert.deepEqual([width(), localStorage.getItem(NAV_WIDTH_KEY)], [238, null]);
});

test("a width that doesn't fit is held back on screen only, and returns with the room", async () => {
  await open({ [NAV_WIDTH_KEY]: "360" });
  await person.resize(652, 700);
  await until(() => width() === 240);
  element("agentPaneRule")!.focus();
  await person.press("ArrowDown");
  await person.resize(1000, 700);
  await until(() => width() === 360);
});

test("minimising gives the room to the projects, lasts, and gives the chosen split back", async () => {
  await open({ [PANE_SPLIT_KEY]: "200" });
  await person.click(element("agentMinimiseBtn")!);
  assert.equal(document.activeElement, element("agentBar"));
  await until(() => !document.querySelector(".agent-sessions-section")!.checkVisibility() && split() > 500);
  await reloadAgentsView();
  assert.ok(element("agentBar")!.checkVisibility());
  await person.click(element("agentBar")!);
  assert.deepEqual([split(), document.activeElement], [200, element("agentMinimiseBtn")]);
});

test("names wait to be cut while a divider is held, and a drag ends without a failure", async () => {
  await open();
  const grip = element("agentNavResizer")!;
  const seen: unknown[] = [];
  const watch = new AbortController();
  window.addEventListener("error", ({ message }) => seen.push(message), watch);
  window.addEventListener("pointerup", () => seen.push(fitting.held), watch);
  await person.drag(grip, { x: 340, y: 300 });
  await until(() => localStorage.getItem(NAV_WIDTH_KEY) !== null);
  watch.abort();
  assert.deepEqual([...seen, fitting.held], [true, false]);
});
