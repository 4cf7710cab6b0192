import { assertAccessible } from "../../../../test/pages/accessibility.ts";
import { CATALOG } from "../../../../test/pages/agents/bridge.ts";
import { assert, person, picture, test, until } from "../../../../test/pages/harness.ts";
import type { ListedModel } from "../../../common/contract/records/clis.ts";
import { MODELS, model } from "../../dashboard/agents/composer/composer.fixture.ts";
import { bridge, control, openSettings, seen, texts } from "../../dashboard/settings/settings.fixture.ts";
import { changePrefs, readPrefs } from "./card-parts.ts";

const AUTO = model("claude:auto", "Auto", "", { auto: true });
const installed = { claude: "/bin/claude", codex: "/bin/codex", kimi: "/bin/kimi" };
const listed = (choices: ListedModel[], more = {}) => ({
  ok: true as const,
  ...CATALOG,
  installed,
  checks: {},
  choices,
  ...more,
});
const says = (cli: string, text: string) =>
  until(() => texts(`[data-cli="${cli}"] [role=status]`)[0] === text, `${cli} says "${text}"`);

async function open() {
  const frame = await openSettings("models", {
    prepare: () => bridge.answer("listModels", () => listed([...MODELS, AUTO])),
  });
  await says("claude", "3 models.");
  return frame;
}

async function pick(button: string, item: string): Promise<void> {
  await person.click(control(button));
  await person.click(
    seen(".t-menu:not(.is-closing) .t-menu__item").find((each) => each.textContent.startsWith(item))!,
  );
}

test("defaults and hidden models are stored, the default always shows, and the focus outlasts each drawing", async () => {
  await open();
  await assertAccessible("models");
  await picture("settings-models");
  const opus = () => control("Show Opus 5 (1M) in the model picker");
  await person.click(opus());
  assert.equal(opus().ariaChecked, "true");

  await pick("Claude Code default model: Opus 5 (1M)", "Sonnet 5");
  await until(() => readPrefs().defaults.claude);
  assert.deepEqual(readPrefs().defaults.claude, { choiceId: "claude:sonnet", effort: "high" });
  assert.equal(document.activeElement, control("Claude Code default model: Sonnet 5"));
  await person.click(opus());
  await says("claude", "3 models, 1 hidden.");
  assert.deepEqual([readPrefs().hidden, document.activeElement === opus()], [["claude:opus"], true]);

  await pick("Claude Code default model: Sonnet 5", "Auto");
  await until(() => texts(".agent-models__quiet").includes("Picked each time"));
  changePrefs(({ defaults }) =>
    Object.assign(defaults, { codex: { choiceId: "codex:retired", effort: "" } }),
  );
  assert.match(
    texts('[data-cli="codex"]').join(),
    /retired is no longer offered\. Codex uses Big 6 until you pick another\./,
  );
  await person.click(control("Enable Codex"));
  await says("codex", "Hidden from the model picker and sign-in options.");
  assert.deepEqual(
    [seen('[data-cli="codex"] button').length, readPrefs().defaults.codex?.choiceId],
    [1, "codex:retired"],
  );
});

test("the lists are read when the section opens, at most once a minute", async () => {
  const { now } = Date;
  let time = now();
  Date.now = () => time;
  try {
    const frame = await open();
    const readsAfterReturn = async () => {
      await frame.showView("settings", "general");
      await frame.showView("settings", "models");
      return bridge.calls("listModels").length;
    };
    assert.equal(await readsAfterReturn(), 1);
    time += 60_000;
    assert.equal(await readsAfterReturn(), 2);
  } finally {
    Date.now = now;
  }
});

test("a Refresh tells what changed, and Refresh all names who did not answer", async () => {
  await open();
  const newer = [
    ...MODELS.filter(({ id }) => id !== "codex:small"),
    model("codex:a", "A 7"),
    model("codex:b", "B 7"),
  ];
  bridge.answer("refreshModels", (cli) =>
    listed(newer, {
      refreshed: { cli, found: true, answered: true },
      checks: { kimi: { at: 1, ok: false } },
    }),
  );
  await person.click(control("Refresh", '[data-cli="codex"]'));
  await says("codex", "2 new models found, 1 no longer offered");
  assert.deepEqual(texts('[data-cli="codex"] li:has(.t-badge--accent)'), ["A 7New", "B 7New"]);

  await person.click(control("Refresh all"));
  await until(
    () => texts(".t-inline-err")[0] === "Checked 3 agents, no new models. Kimi Code did not answer.",
  );
  assert.ok(control("Try again", '[data-cli="kimi"]'));
});

test("a first read that fails says so, and a list that was not read again is not said to be checked", async () => {
  const prepare = () => {
    for (const name of ["listModels", "listSavedModels"] as const)
      bridge.answer(name, () => ({ ok: false, error: "" }));
  };
  await openSettings("models", { prepare });
  await until(() => texts("#agentModelsList")[0]?.startsWith("Could not read the model lists."));
  const at = Date.now();
  bridge.answer("listModels", () =>
    listed(MODELS, { checks: { claude: { at, ok: true }, codex: { at, ok: false } } }),
  );
  await person.click(control("Try again"));
  await says("grok", "Not set up on this computer.");
  await says("claude", "3 models. Checked just now.");
  await says("codex", "2 models.");
});
