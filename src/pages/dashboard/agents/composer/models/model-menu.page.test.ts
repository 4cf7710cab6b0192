import { bridge } from "../../../../../../test/pages/agents/view.ts";
import { assert, frame, person, test, until } from "../../../../../../test/pages/harness.ts";
import type { ChatRecord } from "../../../../../common/contract/records/chat.ts";
import type { AgentStatus } from "../../../../../common/contract/records/clis.ts";
import { composerSettings } from "../../model/settings/composer-settings.ts";
import { refreshLogins } from "../../model/settings/logins.ts";
import { reloadModelCatalog } from "../../model/settings/model-catalog.ts";
import { answerModels, becomes, box, drawn, MODELS, model, openComposer, send } from "../composer.fixture.ts";

const MENU = ".agent-model-menu:not(.is-closing)";
const control = (key: string) => drawn(`${MENU} [data-focus="${key}"]`);
const focused = () => (drawn("body") && (document.activeElement as HTMLElement)).dataset.focus;
const rows = () => [...drawn(MENU).querySelectorAll('[role="option"]')].map((row) => row.ariaLabel);
const onDisk = () => bridge.chats.get("a")!;

/** Waits out the entrance, during which a control is not yet where it will be. */
async function openFrom(chip = "#agentModelBtn"): Promise<void> {
  await person.click(drawn(chip));
  await Promise.allSettled(
    drawn(MENU)
      .getAnimations()
      .map((animation) => animation.finished),
  );
}

async function openList(settings: Partial<ChatRecord> = {}): Promise<void> {
  await openComposer(settings);
  await openFrom();
  await person.click(control("name"));
}

test("the chip opens and closes the menu; Escape goes back one face at a time", async () => {
  await openComposer();
  // Faster than the menu's code can be there.
  for (const _ of "12") drawn("#agentModelBtn").click();
  await frame();
  assert.equal(drawn(MENU), null);
  await openFrom();
  assert.equal(focused(), "slider");
  await person.click(drawn("#agentModelBtn"));
  assert.equal(drawn(MENU), null);

  await openFrom();
  const walked = [];
  for (const _ of "1234") {
    await person.press("Tab");
    walked.push(focused() ?? document.activeElement?.textContent);
  }
  assert.deepEqual(walked, ["Agent", "bolt", "name", "slider"], "Tab stays in the menu");
  await person.click(control("name"));
  await person.type("son");
  for (const wanted of ["search", "slider"]) {
    await person.press("Escape");
    assert.equal(focused(), wanted);
  }
  await person.press("Escape");
  assert.deepEqual([drawn(MENU), document.activeElement?.id], [null, "agentModelBtn"]);
});

test("/model picks a model by the keys alone and hands them back to the box", async () => {
  await openComposer();
  await send("/Models");
  await person.type("codex");
  assert.deepEqual(rows(), ["Big 6", "Small 6"]);
  for (const key of ["ArrowDown", "ArrowDown", "Enter"]) await person.press(key);
  assert.deepEqual([drawn(MENU), document.activeElement, box().value], [null, box(), ""]);
  await until(() => onDisk().coderChoiceId === "codex:small");

  await send("/model");
  await person.type("haik");
  await person.press("Enter");
  assert.deepEqual([drawn(MENU), document.activeElement, box().value], [null, box(), ""]);
  await until(() => onDisk().coderChoiceId === "claude:haiku");
});

test("the arrows walk the rail and the rows", async () => {
  await openList();
  const walk = [
    ["ArrowDown", "model-claude:opus"],
    ["ArrowLeft", "rail-Claude Code"],
    ["ArrowDown", "rail-Codex"],
    ["ArrowRight", "model-codex:big"],
    ["ArrowUp", "search"],
    ["ArrowUp", "model-codex:small"],
    ["ArrowDown", "model-codex:small"],
  ] as const;
  for (const [key, wanted] of walk) {
    await person.press(key);
    assert.equal(focused(), wanted, key);
  }
});

test("a search without a match says so and can be cleared", async () => {
  await openList();
  await person.type(" <b>x");
  assert.equal(drawn(".agent-model-none p").textContent, 'No model matches "<b>x".');
  await person.click(drawn(".agent-model-none button"));
  assert.deepEqual([rows().length, focused()], [3, "search"]);
});

test("a pick moves its model up, and Recent holds it with the one it replaced", async () => {
  await openList();
  await person.click(control("model-claude:haiku"));
  assert.equal(control("name").ariaLabel, "Haiku 4.5, No effort. Change model");
  assert.deepEqual([control("slider").disabled, focused()], [true, "name"]);
  await person.click(control("name"));
  assert.deepEqual(rows(), ["Haiku 4.5", "Opus 5, 1M context", "Sonnet 5"]);
  await person.click(control("rail-recent"));
  assert.deepEqual(rows(), ["Haiku 4.5, Claude Code", "Opus 5, Claude Code"]);
});

test("Auto stands first whatever the picks, has no slider, and a pick by hand turns it off", async () => {
  await openList();
  answerModels([...MODELS, model("claude:auto", "Auto", "", { auto: true })]);
  await reloadModelCatalog();
  await person.click(control("model-claude:sonnet"));
  await person.click(control("name"));
  assert.deepEqual(rows().slice(0, 2), ["Auto, Tamsel picks for you", "Sonnet 5"]);

  await person.click(control("model-claude:auto"));
  assert.deepEqual(
    [control("name").ariaLabel, control("slider")],
    ["Auto, Each message. Change model", null],
  );
  await until(() => onDisk().coderAuto);
  await person.click(control("name"));
  await person.click(control("model-claude:sonnet"));
  await until(() => !onDisk().coderAuto);
});

test("an open list is left alone by the same catalogue, and takes a new model in where it is", async () => {
  await openList();
  await person.type("claude");
  await person.press("ArrowLeft");
  const row = control("model-claude:opus");
  await reloadModelCatalog();
  assert.equal(control("model-claude:opus"), row);

  answerModels([...MODELS, model("claude:next", "Next 6")]);
  await reloadModelCatalog();
  assert.deepEqual([rows().at(-1), focused()], ["Next 6, new", "search"]);
  assert.equal((document.activeElement as HTMLInputElement).selectionStart, 5);
});

test("every level of a ladder with gaps is reached by the keys", async () => {
  await openComposer({ coderChoiceId: "kimi:one", effort: "low" });
  await openFrom();
  const steps = [
    ["ArrowRight", "high"],
    ["ArrowRight", "max"],
    ["ArrowRight", "max"],
    ["Home", "low"],
  ] as const;
  for (const [key, wanted] of steps) {
    await person.press(key);
    assert.deepEqual([composerSettings().effort, focused()], [wanted, "slider"]);
  }
});

test("a knob let go on a level that the model lacks settles on the one below, and is saved once", async () => {
  await openComposer({ coderChoiceId: "claude:sonnet", effort: "low" });
  await openFrom();
  const [from, to] = [0, 3].map((step) => drawn(MENU).querySelectorAll(".agent-effort__dot")[step]!);
  await person.drag(from!, to!);
  await becomes(() => bridge.calls("chatSetModels").map(([{ effort }]) => effort), ["high"]);
});

test("the bolt switches fast mode, or leads to the speeds when there are two", async () => {
  await openComposer();
  await openFrom();
  await person.click(control("bolt"));
  await until(() => onDisk().fast);
  assert.equal(drawn("#agentModelFast").hidden, false);

  await openComposer({ coderChoiceId: "codex:big", fast: true });
  await openFrom();
  await person.click(control("bolt"));
  assert.deepEqual([focused(), drawn(".agent-speed-note").textContent], ["speed-fast", "Twice the usage"]);
  await person.click(control("speed-ultrafast"));
  await becomes(() => [onDisk().fast, onDisk().ultrafast], [false, true]);
});

test("with two logins the agent's models end with them, and a pick pins one on the chat", async () => {
  await openList();
  const login = (id: string) => ({ id, label: id, account: `${id}@shop.test`, active: id === "home" });
  const agent = { id: "claude", profiles: [login("work"), login("home")] } as AgentStatus;
  bridge.answer("authStatus", () => ({ ok: true, agents: [agent] }));
  await refreshLogins();
  assert.equal(control("account-home").ariaSelected, "true");
  await person.click(control("account-work"));
  await until(() => onDisk().accountId === "work");
  assert.match(drawn("#agentModelBtn").dataset.tip!, /\nAccount: work$/);

  agent.profiles = [login("default"), login("home")] as AgentStatus["profiles"];
  await refreshLogins();
  await until(() => drawn("#agentModelBtn").dataset.tip!.endsWith("\nAccount: default"));
});

test("with nothing to pick the menu says why, and fills when another look finds models", async () => {
  const broken = () => ({ ok: false, error: "No." }) as const;
  const prepare = () => {
    bridge.answer("listModels", broken);
    bridge.answer("listSavedModels", broken);
  };
  await openComposer({}, { prepare });
  await openFrom();
  const head = () => drawn(".agent-model-note__head")?.textContent;
  assert.equal(head(), "Could not load models.");

  answerModels(MODELS.map((choice) => ({ ...choice, available: false })));
  await person.click(drawn(".agent-model-note button"));
  await becomes(head, "No agent is installed.");
  answerModels(MODELS);
  await person.click(drawn(".agent-model-note button:last-child"));
  await until(() => control("slider"));
});

test("the Reviewer tab offers another agent's model, and turning review off keeps the menu by a chip", async () => {
  const noGit = { ok: true, hasRepositories: false, canCreateWorktree: false } as const;
  await openComposer({}, { prepare: () => bridge.answer("inspectWorktreeFolder", () => noGit) });
  await openFrom();
  await person.click(drawn(`${MENU} [data-value="reviewer"]`));
  assert.deepEqual(
    [control("name").ariaLabel, control("slider").disabled],
    ["Big 6, Off. Change model", true],
  );
  await person.click(control("review"));
  await becomes(() => [onDisk().reviewerChoiceId, onDisk().reviewerEffort], ["codex:big", "high"]);
  await until(() => drawn(MENU).textContent?.includes("This folder is not a Git repository"));

  await person.press("Escape");
  await openFrom("#agentReviewerBtn");
  await person.click(control("review"));
  assert.deepEqual([drawn("#agentReviewerBtn").hidden, drawn("#agentModelBtn").ariaExpanded], [true, "true"]);
  assert.deepEqual([composerSettings().reviewerChoiceId, control("review").ariaChecked], ["", "false"]);
});

test("the menu stays inside a small window and follows its chip", async () => {
  const { innerWidth, innerHeight } = window;
  await openList();
  await person.resize(640, 340);
  await until(() => {
    const { top, left, right, bottom } = drawn(MENU).getBoundingClientRect();
    return (
      top >= 0 && left >= 0 && right <= 640 && bottom <= drawn("#agentModelBtn").getBoundingClientRect().top
    );
  });
  await person.resize(innerWidth, innerHeight);
});
