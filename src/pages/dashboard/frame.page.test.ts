import "./dashboard.css";
import { ScriptedBridge } from "../../../test/pages/agents/bridge.ts";
import { assert, person, test, until } from "../../../test/pages/harness.ts";
import { h } from "../design/elements.ts";
import type { CreateScreen } from "../shared/screen.ts";
import { takeEarlyWords } from "./agents/early-words.ts";
import { createFrame } from "./frame.ts";
import { SCREENS, type Screens } from "./screens.ts";
import { syncUsage } from "./usage-sync.ts";

const bridge = new ScriptedBridge();
const ALL_ON = { meetings: true, dictation: true, dictationOffered: true };

function open(rows: Partial<Screens> = {}) {
  document.body.replaceChildren();
  document.body.className = "";
  bridge.reset();
  const today = { title: "Home", icon: "home" } as const;
  return createFrame({
    ...SCREENS,
    today,
    agents: { ...SCREENS.agents, load: async () => ({ createScreen: () => ({}) }) },
    ...rows,
  });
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

test("what is typed before the Agents view has been read is kept for it", async () => {
  open({ agents: { ...SCREENS.agents, load: () => new Promise(() => {}) } });
  for (const key of ["Tab", "Tab", "Enter"]) await person.press(key);
  await person.type("fix it");
  assert.equal(takeEarlyWords(), "fix it");
});

test("features that arrive take a user off a screen that is gone, and only off such a one", () => {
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

test("the account's counts are sent when the page has started, and after each dictation", async () => {
  open();
  syncUsage();
  const sent = () => bridge.calls("syncUsageNow").length;
  await until(() => sent() === 1);
  for (const type of ["state", "dictation"]) bridge.push("onEvent", { type });
  assert.equal(sent(), 2);
});

/** A Dictation screen whose code arrives when the test says so. It notes everything that it is told. */
function slowScreen() {
  const told: string[] = [];
  const code = Promise.withResolvers<{ createScreen: CreateScreen }>();
  const load = () => {
    told.push("load");
    return code.promise;
  };
  const frame = open({ dictation: { ...SCREENS.dictation, load } });
  const createScreen: CreateScreen = () => {
    told.push("create");
    return {
      show: ({ tab, entered }) => told.push(`${entered ? "enter" : "again"} ${tab}`),
      hide: () => told.push("hide"),
      featuresChanged: () => told.push("features"),
    };
  };
  return { frame, told, arrive: () => code.resolve({ createScreen }), fail: code.reject };
}

test("a screen is loaded and made once, and then hears of each switch with its tab", async () => {
  const { frame, told, arrive } = slowScreen();
  frame.applyAppFeatures(ALL_ON);
  await frame.showView("help");
  assert.deepEqual(told, []);

  const switches = ["history", "dictionary", "dictation"] as const;
  const shown = Promise.all(switches.map((name) => frame.showView(name)));
  assert.deepEqual(shownScreens(), ["view-dictation"]);
  arrive();
  await shown;
  assert.deepEqual(told.splice(0), ["load", "create", "enter dictionary"]);

  await frame.showView("dictation", "expansions");
  await frame.showView("help");
  await frame.showView("today");
  frame.applyAppFeatures(ALL_ON);
  await frame.showView("dictation");
  assert.deepEqual(told, ["again expansions", "hide", "features", "enter undefined"]);
});

test("a screen that is asked for while the Agents view is still read waits for it", async () => {
  const told: string[] = [];
  const agents = Promise.withResolvers<void>();
  const row = (name: string, code = Promise.resolve()) => ({
    title: name,
    load: async () => {
      await code;
      told.push(name);
      return { createScreen: () => ({}) };
    },
  });
  const frame = open({ agents: row("agents", agents.promise), workspaces: row("workspaces") });
  const shown = frame.showView("workspaces");
  assert.deepEqual([told, shownScreens()], [[], ["view-workspaces"]]);
  agents.resolve();
  await Promise.all([shown, frame.loadAgents()]);
  assert.deepEqual([told, shownScreens()], [["agents", "workspaces"], ["view-workspaces"]]);
});

test("a screen that is left before its code arrives is not shown, and so starts nothing", async () => {
  const { frame, told, arrive } = slowScreen();
  const shown = frame.showView("history");
  await frame.showView("help");
  arrive();
  await shown;
  assert.deepEqual([told, shownScreens()], [["load", "create"], ["view-help"]]);
});

test("a screen that can't be loaded or made says so, is reported, and costs no other screen", async () => {
  const reported: string[] = [];
  const { reportError } = window;
  window.reportError = (error) => reported.push(error.message);
  const fail = (where: string) => () => {
    throw new Error(where);
  };
  const frame = open({
    scheduler: { title: "Scheduler", load: async () => fail("load")() },
    connectors: { title: "Connectors", atStart: fail("create") },
    workspaces: { title: "Workspaces", atStart: () => ({ show: fail("show"), hide: fail("hide") }) },
  });
  for (const name of ["scheduler", "connectors"] as const) {
    await frame.showView(name);
    assert.match(document.querySelector(`#view-${name}`)!.textContent, /could not be opened.Reload$/);
  }
  await frame.showView("workspaces");
  await frame.showView("help");
  window.reportError = reportError;
  assert.deepEqual([reported, shownScreens()], [["create", "load", "show", "hide"], ["view-help"]]);
});

test("a screen's own class lays it out, and not the frame", async () => {
  const sheet = document.head.appendChild(h("style", {}, ".beside { grid-template-columns: 90px 1fr }"));
  const atStart: CreateScreen = (place) => {
    place.classList.add("beside");
    return {};
  };
  await open({ scheduler: { title: "Scheduler", atStart } }).showView("scheduler");
  assert.match(getComputedStyle(document.querySelector("#view-scheduler")!).gridTemplateColumns, /^90px /);
  sheet.remove();
});

test("the title bar is empty over a screen that names itself", () => {
  const frame = open();
  const barTitles = (["scheduler", "agents", "meetings", "settings"] as const).map((name) => {
    void frame.showView(name);
    return document.querySelector("#barTitle")!.textContent;
  });
  assert.deepEqual(barTitles, ["Scheduler", "", "", ""]);
});

test("with large text in a small window every button of the rail is in sight", async () => {
  await person.resize(370, 260);
  open();
  const buttons = [...document.querySelectorAll<HTMLElement>(".rail-button")];
  const outside = buttons.filter((button) => {
    button.focus();
    const { top, bottom } = button.getBoundingClientRect();
    return top < 0 || bottom > innerHeight || bottom - top < 16;
  });
  const moved = document.scrollingElement!.scrollTop;
  await person.resize(1000, 700);
  assert.deepEqual([outside.map(({ ariaLabel }) => ariaLabel), moved], [[], 0]);
});
