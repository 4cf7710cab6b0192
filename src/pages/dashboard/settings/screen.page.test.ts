import "../dashboard.css";
import { ScriptedBridge } from "../../../../test/pages/agents/bridge.ts";
import { assert, person, test } from "../../../../test/pages/harness.ts";
import { h } from "../../design/elements.ts";
import type { CreateScreen } from "../../shared/screen.ts";
import type { CreateCard } from "../../shared/settings-card.ts";
import { createFrame } from "../frame.ts";
import { SCREENS } from "../screens.ts";
import { createSettings } from "./screen.ts";
import { SECTIONS } from "./sections.ts";

const bridge = new ScriptedBridge();

/**
 * Opens Settings with the real sections, but with one test card in each section of `ids`. It notes what it is
 * told.
 */
function open(ids: string[], more: CreateCard[] = []) {
  const told: string[] = [];
  const card = (id: string) => () => ({
    element: h("p", {}, `row of ${id}`),
    show: () => told.push(`show ${id}`),
    hide: () => told.push(`hide ${id}`),
  });
  const table = SECTIONS.map((one) => ({
    ...one,
    cards: ids.includes(one.id) ? [...more, card(one.id)] : [],
  }));
  const createScreen: CreateScreen = (place, dashboard) => createSettings(table, place, dashboard);
  bridge.reset();
  const frame = createFrame({
    ...SCREENS,
    agents: { title: "Agents" },
    settings: { ...SCREENS.settings, load: async () => ({ createScreen }) },
  });
  return { frame, told };
}

const all = (selector: string) => [...document.querySelectorAll<HTMLElement>(`#view-settings ${selector}`)];
const seen = (selector: string) =>
  all(selector).flatMap((one) => (one.checkVisibility() ? one.textContent : []));
const openSection = () => [...seen("[aria-selected=true]"), ...seen("h2"), ...seen("[role=tabpanel] p")];

test("a section opens by name, and the rows of the others are in the page without being started", async () => {
  const { frame, told } = open(["general", "agents", "models"]);
  await frame.showView("settings", "agents");
  assert.deepEqual(seen("[role=tab]"), ["General", "Agents", "Models"]);
  assert.deepEqual(openSection(), ["Agents", "Agents", "row of agents"]);
  assert.deepEqual([all("[role=tabpanel] p").length, told], [3, ["show agents"]]);
  assert.deepEqual(bridge.calls("track").at(-1), ["settings_section_viewed", { section: "agents" }]);
});

test("cards hear when their section or the screen is left, and the last section comes back", async () => {
  const { frame, told } = open(["general", "models"]);
  await frame.showView("settings");
  await person.click(all("[role=tab]")[0]!);
  await person.press("ArrowDown");
  await frame.showView("help");
  await frame.showView("settings");
  assert.equal(told.join(), "show general,show general,hide general,show models,hide models,show models");
  assert.deepEqual(openSection(), ["Models", "Models", "row of models"]);
});

test("a section that is unknown, empty or not offered gives way to General, also while it is open", async () => {
  const { frame } = open(["general", "meetings", "voice"]);
  for (const id of ["nonsense", "models", "voice"]) {
    await frame.showView("settings", "meetings");
    assert.deepEqual(seen("h2"), ["Meetings"]);
    await frame.showView("settings", id);
    assert.deepEqual(seen("h2"), ["General"], id);
  }
  await frame.showView("settings", "meetings");
  frame.applyAppFeatures({ meetings: false, wren: true });
  assert.deepEqual(seen("[role=tab]"), ["General", "Wren"]);
  assert.deepEqual(openSection(), ["General", "General", "row of general"]);
});

test("a card that fails is reported, and costs only itself", async () => {
  const reported: unknown[] = [];
  const { reportError } = window;
  window.reportError = (error) => reported.push(error);
  const fail = () => {
    throw new Error("broken");
  };
  const { frame, told } = open(["general"], [fail, () => ({ element: h("hr"), show: fail })]);
  await frame.showView("settings");
  window.reportError = reportError;
  assert.deepEqual(
    [reported.length, told, seen("[role=tabpanel] p")],
    [2, ["show general"], ["row of general"]],
  );
});
