import assert from "node:assert/strict";
import { existsSync, mkdirSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { serveInstallers } from "../../src/main/clis/install/installers.fixture.ts";
import { shellQuote } from "../../src/main/clis/launch/posix-line.ts";
import { makeLaunchers } from "../../stand-ins/launchers.ts";
import { newComputer, openApp, realAgents } from "../app.ts";
import { until } from "../until.ts";
import { CONVERSATION, newChat, type Visitor, visit, visitAgents } from "./visitor.ts";

const claudeRow = '[data-cli="claude"]';

/** The stand-in takes the pasted code for the account's address. */
async function pasteCode(visitor: Visitor, address: string): Promise<void> {
  await visitor.sees("#agentLoginCode:focus");
  await visitor.fill(address);
  await visitor.reads("#agentLoginModal", `Signed in as ${address}.`);
}

test("on a computer with no agent, a newcomer installs one, signs in and is answered, all in the window", async (t) => {
  if (realAgents().length > 0) return t.skip("This computer has agents of its own.");
  const installer = `mkdir -p ~/.local/bin; ln -s ${shellQuote(join(makeLaunchers(), "claude"))} ~/.local/bin/claude`;
  const { env } = await serveInstallers(t, { "/install.sh": installer });
  const computer = await newComputer(t, { env: { ...env, PATH: process.env.PATH! } });
  rmSync(join(computer.dataDir, "onboarded.json"));
  rmSync(join(computer.home, ".profile"));
  writeFileSync(join(computer.home, ".claude-stand-in-login"), "");
  computer.stage.play({ claude: { turns: [[{ say: "Hello, Ada." }]] } });
  const open = await computer.open();

  const setup = await visit(await open.pane("onboarding"));
  await setup.sees(claudeRow);
  await setup.choose("Install Claude Code");
  await setup.sees("#agentLoginCode:focus");
  await setup.press("Shift+Tab");
  await setup.choose("Open sign-in page");
  await until(() => open.app.desktop.records.opened.includes("https://sign-in.example/start"), "the browser");
  await setup.press("Tab");
  await setup.fill("ada@home.example");
  await setup.reads(claudeRow, "ada@home.example");
  await setup.use("#setupContinue");

  const visitor = await visit(await open.dashboard());
  await visitor.sees("#agentComposerInput:focus");
  await visitor.type("hello there\n");
  await visitor.reads(CONVERSATION, "Hello, Ada.");
  assert.doesNotMatch(computer.log(), /\[(error|fatal|pages)\]/);
});

test("two logins are added, renamed, switched, pinned, signed out and removed, and the user's own stays", async (t) => {
  const open = await openApp(t);
  const { stage, home, dataDir } = open.computer;
  stage.play({ claude: { turns: [[{ say: "From the pinned login." }]] } });
  mkdirSync(join(home, ".claude"));
  writeFileSync(join(home, ".claude", "mine"), "");
  const loginFolders = () => readdirSync(join(dataDir, "agent-profiles", "claude"));
  const visitor = await visitAgents(open);
  const logins = `#agentLoginsList .agent-card-block:has(${claudeRow}) .agent-login`;
  const control = (login: string, key: string) => `${logins}[aria-label="${login}"] [data-focus$=":${key}"]`;
  const settled = () => visitor.sees('#agentLoginsList[aria-busy="false"]');
  const showLogins = () =>
    open.app.router.openDashboard("settings").then(() => visitor.use('[aria-controls="settings-agents"]'));

  await showLogins();
  for (const name of ["Work", "Side"]) {
    await settled();
    await visitor.use("#agentLoginsAdd");
    await visitor.sees(".t-menu");
    await visitor.enter();
    await visitor.sees("#agentLoginName:focus");
    await visitor.fill(name);
    await pasteCode(visitor, `ada@${name}.example`);
    await visitor.enter();
    await visitor.reads(logins, `ada@${name}.example`);
  }
  await visitor.use(control("Side", "rename"));
  await visitor.fill("Hobby");
  await visitor.use(control("Hobby", "pick"));
  await visitor.sees(`${control("Hobby", "pick")}[aria-pressed="true"]`);
  await settled();

  await visitAgents(open);
  await newChat(visitor);
  await visitor.type("/model\n");
  await visitor.use('[data-focus^="account-"][aria-label^="Work"]');
  await visitor.sees("#agentComposerInput:focus");
  await visitor.type("hello\n");
  await visitor.reads(CONVERSATION, "From the pinned login.");
  const [work] = loginFolders().sort();
  const turn = stage.calls("claude").find(({ input }) => input.join().includes("hello"));
  assert.equal(turn?.variables.CLAUDE_CONFIG_DIR, join(dataDir, "agent-profiles", "claude", work!));

  await showLogins();
  await visitor.use(control("Work", "sign"));
  await visitor.use(".t-dialog .t-btn--destructive");
  await visitor.reads(logins, "Not signed in");
  await settled();
  await visitor.readsAll(`${logins}__sub`, ["stand-in@example.com", "Not signed in", "ada@Side.example"]);
  await visitor.readsAll(".t-dialog", []);
  await visitor.use(control("Hobby", "remove"));
  await visitor.use(".t-dialog .t-btn--destructive");
  await visitor.readsAll(`${logins}__name`, ["Default", "Work"]);
  await visitor.sees(`${control("Default", "pick")}[aria-pressed="true"]`);
  assert.deepEqual([loginFolders(), existsSync(join(home, ".claude", "mine"))], [[work], true]);
});
