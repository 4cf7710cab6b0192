import { assertAccessible } from "../../../../../../test/pages/accessibility.ts";
import { CATALOG } from "../../../../../../test/pages/agents/bridge.ts";
import { bridge } from "../../../../../../test/pages/agents/view.ts";
import { assert, person, picture, test, until } from "../../../../../../test/pages/harness.ts";
import type { ListedModel } from "../../../../../common/contract/records/clis.ts";
import { reloadModelCatalog } from "../../model/settings/model-catalog.ts";
import { checkedAgo } from "../../model/settings/model-refresh.ts";
import { answerModels, becomes, drawn, MODELS, model, openComposer, send } from "../composer.fixture.ts";

const line = () => drawn(".agent-model-status > span")?.textContent;

function answerRefresh(choices: ListedModel[], found: boolean, answered: boolean): void {
  bridge.answer("refreshModels", (cli) => ({
    ok: true,
    ...CATALOG,
    choices,
    refreshed: { cli, found, answered },
  }));
}

test("each step of an age rounds the one before", () => {
  const ages = [-9, 44, 45, 90, 59.5 * 60, 89 * 60 + 59, 23.5 * 3600, 36 * 3600].map((seconds) =>
    checkedAgo(0, seconds * 1000),
  );
  assert.deepEqual(ages, [
    "just now",
    "just now",
    "1 min ago",
    "2 min ago",
    "1 hour ago",
    "2 hours ago",
    "1 day ago",
    "2 days ago",
  ]);
});

test("the menu opens on the list it has while a live read is out", async () => {
  await openComposer();
  const release = bridge.hold("listModels");
  const read = reloadModelCatalog();
  await send("/model");
  await becomes(line, "Checking Claude Code...");
  assert.ok(drawn('[data-focus="model-claude:sonnet"]'));
  release();
  await read;
});

test("an agent whose install ends in the background is listed by itself", async () => {
  await openComposer();
  await send("/model");
  answerModels([...MODELS, model("grok:new", "Grok 5")]);
  bridge.push("onInstallState", { rows: { grok: { status: "installed" } } });
  await until(() => drawn('[data-focus="rail-Grok"]'));
});

test("Refresh asks once, tells what it found, and keeps the focus when its agent turns out to be gone", async () => {
  await openComposer();
  await send("/model");
  answerRefresh([...MODELS, model("claude:new", "Fable 6")], true, true);
  const release = bridge.hold("refreshModels");
  drawn('[data-focus="refresh-claude"]').focus();
  await person.press("Enter");
  await becomes(line, "Checking Claude Code...");
  await person.press("Enter");
  release();
  await becomes(line, "1 new model found");
  assert.equal(bridge.calls("refreshModels").length, 1);
  await assertAccessible("a model list with its status");
  await picture("model-status");

  answerRefresh(MODELS, true, false);
  await person.press("Enter");
  await becomes(line, "Claude Code did not answer. Showing its last list.");
  await reloadModelCatalog();
  await becomes(line, "");

  answerRefresh(
    MODELS.map((choice) => ({ ...choice, available: choice.cli !== "claude" })),
    false,
    false,
  );
  await person.press("Enter");
  await becomes(
    () => drawn(".agent-model-missing p")?.textContent.split(".")[0],
    "Tamsel looked just now and could not find Claude Code on this computer",
  );
  assert.equal(document.activeElement?.textContent, "Check again");
  await picture("model-missing");
});
