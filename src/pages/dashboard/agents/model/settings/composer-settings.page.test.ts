import { CATALOG } from "../../../../../../test/pages/agents/bridge.ts";
import { bridge, toastText } from "../../../../../../test/pages/agents/view.ts";
import { assert, person, test, until } from "../../../../../../test/pages/harness.ts";
import type { OpenedChat } from "../../../../../common/contract/records/chat.ts";
import { MODEL_PREFS_KEY } from "../../../../../common/rules/clis/agent-model-prefs.ts";
import {
  answerModels,
  becomes,
  box,
  drawn,
  MODELS,
  openComposer,
  openWelcome,
  send,
  startTurn,
} from "../../composer/composer.fixture.ts";
import { createUntitledAgent } from "../actions/new-chat.ts";
import { loadChat } from "../chats/chat-loading.ts";
import { redraw } from "../redraw.ts";
import { composerSettings } from "./composer-settings.ts";
import { loadModelCatalog, reloadModelCatalog } from "./model-catalog.ts";
import { catalog, choiceFor } from "./model-choices.ts";
import { pickModel, setEffort, setMode, setSpeed } from "./settings-changes.ts";

const chip = () => drawn("#agentModelBtn").ariaLabel;
const lastModels = (values: object) => ({ tamsel_agent_last_models: JSON.stringify(values) });
const menuRows = () => [...document.querySelectorAll<HTMLElement>(".t-menu:not(.is-closing) .t-menu__item")];

test("the chip shows what the chat's next turn will really run with", async () => {
  const cases: [Partial<OpenedChat>, string][] = [
    [{}, "Opus 5, High"],
    // A chat made before the first list of models was there.
    [{ coderChoiceId: "" }, "Opus 5, High"],
    [{ effort: "xhigh", coderChoiceId: "claude:sonnet" }, "Sonnet 5, High"],
    [{ effort: "ultra" }, "Opus 5, Ultra (Ultracode)"],
    [{ effort: "max", coderChoiceId: "claude:haiku" }, "Haiku 4.5"],
    [{ effort: "max", coderChoiceId: "claude:fable" }, "Fable, Max"],
    // A chat that came with its project's folder and names no level begins with the one last used.
    [{ isForeign: true }, "Opus 5, Low"],
    [{ isForeign: true, effort: "high" }, "Opus 5, High"],
  ];
  for (const [settings, wanted] of cases) {
    await openComposer(settings, { stored: lastModels({ effort: "low" }) });
    assert.equal(chip(), `Agent: ${wanted}`);
    assert.equal(drawn("#agentComposer").matches(".is-top-effort"), wanted.includes("Ultra"));
  }
});

test("a message leaves the chat's levels alone on a model that lacks them, and keeps Auto as Auto", async () => {
  const levels = { effort: "xhigh", reviewerEffort: "max" } as const;
  await openComposer({ coderChoiceId: "claude:sonnet", reviewerChoiceId: "claude:sonnet", ...levels });
  const { effort, reviewerEffort } = composerSettings();
  assert.deepEqual({ effort, reviewerEffort }, levels);
  await openComposer({ coderChoiceId: "claude:haiku", effort: "max", fast: true });
  assert.deepEqual(["effort" in composerSettings(), composerSettings().fast], [false, false]);
  await openComposer({ coderAuto: true });
  assert.deepEqual([composerSettings().coderChoiceId, composerSettings().coderAuto], ["claude:auto", true]);
});

test("a read that began before a change doesn't bring the old settings back", async () => {
  await openComposer();
  const stale = structuredClone(bridge.chats.get("a")!);
  bridge.answer("chatOpen", () => ({ ok: true, chat: stale }));
  const letThrough = bridge.hold("chatOpen");
  const reading = loadChat("a", { live: true });
  pickModel("agent", choiceFor("codex:big")!);
  setEffort("agent", "low");
  letThrough();
  await reading;
  assert.equal(chip(), "Agent: Big 6, Low");
});

test("another agent clears the pinned login, and a model without the speed turns it off", async () => {
  await openComposer({ accountId: "work", fast: true });
  const onDisk = () => [bridge.chats.get("a")!.accountId, bridge.chats.get("a")!.fast];
  pickModel("agent", choiceFor("claude:sonnet")!);
  await becomes(onDisk, ["work", false]);
  pickModel("agent", choiceFor("codex:big")!);
  await becomes(onDisk, ["", false]);
});

test("a pick of a model leaves the stored level, which shows as the nearest that the model has", async () => {
  await openComposer({ effort: "xhigh" });
  const chips = ["claude:sonnet", "claude:haiku", "claude:opus"].map((id) => {
    pickModel("agent", choiceFor(id)!);
    return chip();
  });
  assert.deepEqual(chips, [
    "Agent: Sonnet 5, High",
    "Agent: Haiku 4.5",
    "Agent: Opus 5, X-High (Extra high)",
  ]);
  assert.equal(bridge.chats.get("a")!.effort, "xhigh");
});

test("a chat not made yet starts on the model last used, or on what the preferences say", async () => {
  const cases: [last: string, prefs: object, wanted: string][] = [
    ["codex:small", {}, "Small 6, Low"],
    ["grok:gone", {}, "Opus 5, Low"],
    ["codex:small", { newAgent: "default" }, "Big 6, High"],
    ["codex:small", { disabledClis: ["codex", "claude"] }, "Kimi One, High"],
  ];
  for (const [coderChoiceId, prefs, wanted] of cases) {
    const stored = {
      ...lastModels({ coderChoiceId, effort: "low" }),
      [MODEL_PREFS_KEY]: JSON.stringify(prefs),
    };
    await openWelcome({ stored });
    assert.equal(chip(), `Agent: ${wanted}`);
  }
});

test("what is picked before the first chat makes that chat; the next one starts without its speed", async () => {
  await openWelcome();
  pickModel("agent", choiceFor("codex:big")!);
  setEffort("agent", "xhigh");
  setSpeed("agent", "ultrafast");
  setMode("planner");
  await send("first");
  await until(() => bridge.turns.size === 1);
  await createUntitledAgent();
  const made = bridge
    .calls("chatCreate")
    .map(([chat]) => [chat.coderChoiceId, chat.effort, chat.ultrafast, chat.mode]);
  assert.deepEqual(made, [
    ["codex:big", "xhigh", true, "planner"],
    ["codex:big", "xhigh", false, "planner"],
  ]);
});

test("a new chat has the reviewer last chosen, at the level last chosen", async () => {
  await openComposer(
    {},
    {
      stored: {
        ...lastModels({ coderChoiceId: "claude:opus", reviewerEffort: "low" }),
        [MODEL_PREFS_KEY]: '{"newReviewer":"last"}',
        tamsel_agent_reviewer_model: "codex:big",
      },
    },
  );
  const made = await createUntitledAgent();
  assert.deepEqual([made?.reviewerChoiceId, made?.reviewerEffort], ["codex:big", "low"]);
});

test("new defaults replace a pick for the chat not made yet; hiding a model doesn't", async () => {
  await openWelcome({ stored: { [MODEL_PREFS_KEY]: '{"newAgent":"default"}' } });
  pickModel("agent", choiceFor("codex:small")!);
  const change = (prefs: object) => {
    localStorage.setItem(MODEL_PREFS_KEY, JSON.stringify({ newAgent: "default", ...prefs }));
    window.dispatchEvent(new Event("tamsel:model-prefs-changed"));
  };
  change({ hidden: ["claude:haiku"] });
  assert.match(chip()!, /Small 6/);
  change({ disabledClis: ["codex"] });
  assert.match(chip()!, /Opus 5/);
});

test("no new chat starts on an agent that is switched off", async () => {
  await openComposer({}, { stored: { [MODEL_PREFS_KEY]: '{"disabledClis":["claude"]}' } });
  assert.equal((await createUntitledAgent())?.coderChoiceId, "codex:big");
  localStorage.setItem(MODEL_PREFS_KEY, '{"disabledClis":["claude","codex","kimi"]}');
  assert.equal(await createUntitledAgent(), undefined);
  assert.equal(toastText(), "Enable an agent type in Settings > Models before starting a new chat.");
});

test("the saved list shows while the live one is read; a read is shared, and not repeated at once", async () => {
  await openWelcome();
  catalog.choices = [];
  bridge.reset();
  bridge.answer("listSavedModels", () => ({ ok: true, ...CATALOG, choices: MODELS.slice(3) }));
  const letThrough = bridge.hold("listModels");
  const reads = [reloadModelCatalog(), loadModelCatalog()];
  assert.equal(chip(), "Agent: Loading models");
  await becomes(chip, "Agent: Big 6, High");

  // A model is picked that the live list no longer has.
  pickModel("agent", choiceFor("kimi:one")!);
  letThrough();
  await Promise.all(reads);
  await loadModelCatalog();
  assert.deepEqual([bridge.calls("listModels").length, composerSettings().coderChoiceId], [1, "kimi:one"]);
});

test("coming back to the window starts no agent that has listed its models, unless none can run or Settings asked again", async () => {
  await openComposer();
  const { now } = Date;
  let minutes = 0;
  async function comeBack() {
    bridge.reset();
    minutes += 1;
    Date.now = () => now() + minutes * 60_000;
    window.dispatchEvent(new Event("focus"));
    await until(() => bridge.calls("listModels").length > 0);
    await catalog.request;
    return bridge.calls("listModels");
  }
  try {
    assert.deepEqual(await comeBack(), [[{ newOnly: true }]]);
    document.body.classList.remove("agents-mode");
    window.dispatchEvent(new Event("tamsel:agents-rechecked"));
    document.body.classList.add("agents-mode");
    assert.deepEqual(await comeBack(), [[]]);
    catalog.choices = MODELS.map((choice) => ({ ...choice, available: false }));
    assert.deepEqual(await comeBack(), [[]]);
  } finally {
    Date.now = now;
  }
});

test("a failed read keeps the list in use, and the main process's word that models changed reads again", async () => {
  await openComposer();
  bridge.answer("listModels", () => Promise.reject(new Error("broken")));
  await reloadModelCatalog();
  assert.deepEqual([catalog.error, catalog.choices.length], ["Could not load models.", MODELS.length]);
  answerModels(MODELS.slice(0, 2));
  bridge.push("onModelsChanged", { models: [] });
  await until(() => catalog.choices.length === 2);
});

test("Shift+Tab steps through the model's levels and wraps; without levels it moves the focus", async () => {
  await openComposer({ coderChoiceId: "kimi:one" });
  for (const wanted of ["Max", "Low"]) {
    await person.press("Shift+Tab");
    assert.equal(chip(), `Agent: Kimi One, ${wanted}`);
  }
  await openComposer({ coderChoiceId: "claude:haiku" });
  await person.press("Shift+Tab");
  assert.notEqual(document.activeElement, box());
});

test("the mode is chosen in its menu and saved; with its switch off every chat builds", async () => {
  await openComposer();
  await person.click(drawn("#agentModeBtn"));
  await person.click(menuRows()[1]!);
  await until(() => bridge.chats.get("a")!.mode === "planner");
  assert.equal(drawn("#agentModeBtn").textContent, "Planner");

  await openComposer({ mode: "planner" }, { switches: { agentModePicker: false } });
  assert.deepEqual([drawn("#agentModeBtn").hidden, composerSettings().mode], [true, "build"]);
});

async function chooseApproval(place: number): Promise<void> {
  await person.click(drawn("#agentApprovalBtn"));
  await person.click(menuRows()[place]!);
}

const approval = () => drawn("#agentApprovalBtn").textContent;

test("a level or mode that is chosen while the agent works says when it begins to count", async () => {
  await openComposer({}, { switches: { agentApprovalPicker: true } });
  setMode("planner");
  assert.equal(toastText(), "");
  await startTurn();
  await chooseApproval(1);
  await becomes(toastText, "From your next message, Claude runs on Approve for me.");
  assert.deepEqual([approval(), bridge.chats.get("a")!.approvalLevel], ["Approve for me", "auto"]);
  setMode("build");
  assert.equal(toastText(), "From your next message, Claude is in Build.");

  await openComposer();
  bridge.tell("a", { kind: "background-wait", items: [{ name: "Scout", shell: false, startedAt: 1 }] });
  setMode("planner");
  assert.equal(
    toastText(),
    "From your next message, Claude is in Planner. Its background work goes on as it began.",
  );
});

test("an approval level can be chosen before the first list of models says which agent there is", async () => {
  await openWelcome({ switches: { agentApprovalPicker: true } });
  catalog.choices = [];
  redraw.composer();
  await chooseApproval(0);
  await becomes(approval, "Ask for approval");
  assert.equal(drawn("#agentApprovalBtn").dataset.tip?.includes("can't"), false);
});

test("an approval level that could not be saved is not left on the button", async () => {
  await openComposer({}, { switches: { agentApprovalPicker: true } });
  bridge.answer("chatSetModels", () => ({ ok: false, error: "The disk is full." }));
  await chooseApproval(0);
  await becomes(toastText, "Could not change the approval level. The disk is full.");
  await becomes(approval, "Full access");
});

test("a chat that asks shows so and can be changed while the button is switched off", async () => {
  await openComposer({ approvalLevel: "ask" }, { switches: { agentApprovalPicker: false } });
  assert.deepEqual([approval(), composerSettings().approvalLevel], ["Ask for approval", "ask"]);
  await chooseApproval(2);
  await becomes(() => drawn("#agentApprovalBtn").hidden, true);
});

test("an agent that can't ask never shows full access where less was chosen, and says so when it is picked", async () => {
  const agy = { ...MODELS[0]!, id: "agy:one", cli: "agy" as const, label: "One" };
  answerModels([...MODELS, agy]);
  await openComposer({ approvalLevel: "ask" }, { switches: { agentApprovalPicker: true } });
  pickModel("agent", agy);
  await becomes(
    toastText,
    'Agy can\'t work at "Ask for approval". Choose another agent, Planner or Full access.',
  );
  await person.click(drawn("#agentApprovalBtn"));
  assert.deepEqual(
    [approval(), menuRows().map((row) => row.ariaDisabled)],
    ["Ask for approval", ["true", "true", null]],
  );
});
