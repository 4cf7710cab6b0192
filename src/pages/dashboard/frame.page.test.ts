import "./dashboard.css";
import { ScriptedBridge } from "../../../test/pages/agents/bridge.ts";
import { assert, person, test } from "../../../test/pages/harness.ts";
import { h } from "../../design/elements.ts";
import { createFrame } from "./frame.ts";

const bridge = new ScriptedBridge();
const ALL_ON = { meetings: true, dictation: true, dictationOffered: true };

function open() {
  document.body.replaceChildren();
  document.body.className = "";
  bridge.reset();
  return createFrame({ agents: h("p", {}, "the agents") });
}

const shownScreens = () =>
  [...document.querySelectorAll(".screen")].filter((screen) => screen.checkVisibility()).map(({ id }) => id);
const railButtons = () =>
  [...document.querySelectorAll(".rail-button")]
    .filter((button) => button.checkVisibility())
    .map((button) => button.ariaLabel);

test("the keyboard alone changes the screen, and exactly one shows", async () => {
  open();
  assert.deepEqual(shownScreens(), ["view-today"]);
  for (const key of ["Tab", "Tab", "Enter"]) await person.press(key);
  assert.deepEqual(shownScreens(), ["view-agents"]);
  assert.ok(document.body.classList.contains("agents-mode"));
  assert.equal(document.querySelector("[aria-current]")?.ariaLabel, "Agents");
});

test("features that arrive take a person off a screen that is gone, and only off such a one", () => {
  const cases = [
    { on: "meetings", features: [{ ...ALL_ON, meetings: "yes" }], ends: "agents" },
    { on: "meetings", features: [null, "text"], ends: "meetings" },
    { on: "dictionary", features: [{ dictationOffered: false }], ends: "agents" },
    { on: "dictionary", features: [{ dictation: false }], ends: "dictation" },
    { on: "dictation", features: [ALL_ON, { ...ALL_ON, dictation: false }], ends: "agents" },
    { on: "scheduler", features: [ALL_ON, {}], ends: "scheduler" },
  ] as const;
  for (const { on, features, ends } of cases) {
    const frame = open();
    frame.showView(on);
    for (const sent of features) frame.applyAppFeatures(sent);
    assert.deepEqual(shownScreens(), [`view-${ends}`], JSON.stringify({ on, features }));
  }
});

test("a screen that is turned off has no button and can't be asked for", () => {
  const frame = open();
  assert.equal(railButtons().length, 7);
  frame.applyAppFeatures({});
  assert.deepEqual(railButtons(), ["Home", "Agents", "Scheduler", "Connectors", "Workspaces"]);
  frame.showView("meetings");
  assert.deepEqual(shownScreens(), ["view-agents"]);
});

test("a page that loads again returns to its screen", () => {
  open().showView("help");
  open().restoreView();
  assert.deepEqual(shownScreens(), ["view-help"]);
  assert.equal(document.querySelector("h1")?.textContent, "Help");
});

test("analytics hear of a screen once, and of its feature each time", () => {
  const frame = open();
  frame.showView("agents");
  frame.showView("agents");
  const exposed = ["feature_exposed", { feature_id: "agents", eligibility: "enabled" }];
  assert.deepEqual(bridge.calls("track"), [
    ["screen_viewed", { screen: "agents", previous_screen: "none" }],
    exposed,
    exposed,
  ]);
});
