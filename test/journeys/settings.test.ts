import assert from "node:assert/strict";
import { existsSync } from "node:fs";
import { test } from "node:test";
import { accountFolder } from "../../src/main/backend/index.ts";
import { OWNER, openApp } from "../app.ts";
import { isRunning } from "../processes.ts";
import { until } from "../until.ts";
import {
  COMMAND,
  CONVERSATION,
  makeProject,
  newChat,
  savedRows,
  type Visitor,
  visit,
  visitAgents,
  WORKING_LINE,
} from "./visitor.ts";

const SETTINGS = `${COMMAND}+,`;

async function searchSettings(visitor: Visitor, words: string): Promise<void> {
  await visitor.press(SETTINGS);
  await visitor.sees("#view-settings:not([hidden]) .settings");
  await visitor.press("Control+F");
  await visitor.type(words);
}

test("the settings", async (t) => {
  const first = await openApp(t, { env: { TAMSEL_CLOUD_IS_LOCAL: "" } });
  const before = await visit(await first.dashboard());
  // The keys must also work while the code of the Settings screen has yet to be read.
  await before.press(SETTINGS);
  // They go by way of the menu, and on a slow computer this typist would be quicker than that, as no person is.
  await before.sees("#view-settings:not([hidden])");
  await before.type("approval levels");
  await before.choose("Approval levels");
  await searchSettings(before, "ubuntu");
  await before.choose("Default");
  await before.press("ArrowRight");
  await before.sees(":root[data-agent-theme=light]");
  await searchSettings(before, "chat text size composer");
  await before.choose("Chat text size");
  await before.type("20");
  await first.quit();

  const open = await first.computer.open();
  const { stage, cloud, dataDir } = open.computer;
  const visitor = await visitAgents(open);
  const folder = await makeProject(open, visitor, "shop");

  await t.test("what was chosen holds after a restart, and under Ask a command waits", async () => {
    stage.play({ claude: { turns: [[{ run: "rm -r build" }, { say: "Cleaned." }]] } });
    await newChat(visitor);
    await visitor.sees(":root[data-agent-theme=light]");
    await visitor.use("#agentApprovalBtn:not([hidden])");
    await visitor.sees("[role=menu]");
    await visitor.press("Home");
    await visitor.enter();
    await visitor.sees("#agentApprovalBtn[data-level=ask]");
    await visitor.press("Control+L");
    await visitor.type("clean up\n");
    await visitor.reads(".agent-approval", "rm -r build");
    assert.deepEqual(await visitor.texts(".agent-msg-text"), []);
    await visitor.use(".agent-approval .t-btn--primary");
    await visitor.reads(CONVERSATION, "Cleaned.");
    assert.equal(
      await visitor.page.run("getComputedStyle(document.querySelector('.agent-msg-text')).fontSize"),
      "20px",
    );
  });

  await t.test("deleting the account ends its agents and data, and leaves the project", async () => {
    stage.play({ claude: { turns: [[{ say: "Working." }, { hang: true }]] } });
    const chatId = await newChat(visitor);
    await visitor.type("go\n");
    await visitor.reads(CONVERSATION, "Working.");
    await visitor.sees(WORKING_LINE);
    const own = accountFolder(dataDir, open.app.host.account.currentUser());
    await until(() => existsSync(own));

    await open.app.router.openDashboard("help");
    await visitor.use(".help > :not([hidden]) > .settings-row .t-btn");
    await visitor.fill("It hangs", "For ever.");
    await visitor.choose("Send ticket");
    await visitor.reads(".help-ticket", "It hangs");

    await searchSettings(visitor, "delete account");
    await visitor.sees("#settings-account .t-btn--destructive:enabled");
    await visitor.choose("Delete account");
    await visitor.sees("#deleteAccountWord:focus");
    await visitor.type("Delete");
    await visitor.choose("Delete account");
    await open.pane("onboarding");
    assert.deepEqual([cloud.accounts.has(OWNER.email), existsSync(own)], [false, false]);
    assert.deepEqual(stage.pids("claude").filter(isRunning), []);
    assert.deepEqual(savedRows(folder, chatId), ["go", "Working.", "meta"]);
    await until(() => open.app.backend.status.current() === "ready");
  });
});
