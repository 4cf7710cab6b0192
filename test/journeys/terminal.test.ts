import assert from "node:assert/strict";
import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import type { AgentTerminal } from "../../src/common/contract/records/terminals.ts";
import { openApp } from "../app.ts";
import { repository } from "../git.ts";
import { savePicture } from "../page-runner.ts";
import { until } from "../until.ts";
import { makeProject, type Visitor, visitAgents } from "./visitor.ts";

const SCREEN = ".agent-shell-screen:not([hidden]) .xterm-rows";
const CARET = ".agent-shell-screen textarea:focus";
const VIM = "/usr/bin/vim";
const skip = ![VIM, "/bin/bash"].every((path) => existsSync(path)) && "needs vim and bash";

async function reload({ page, use }: Visitor): Promise<void> {
  await page.run("window.isOld = true");
  page.reload();
  await until(async () => (await page.run("window.isOld").catch(() => true)) !== true, "the new page");
  await use(".rail [data-view=agents]");
}

test("vim runs in the project's terminal, follows a resize, and outlasts a reload with the scrollback", {
  skip,
}, async (t) => {
  const open = await openApp(t, { env: { SHELL: "/bin/bash" } });
  const visitor = await visitAgents(open);
  const { page } = visitor;
  const folder = await makeProject(open, visitor, "shop");
  const rows = async () => (await visitor.texts(`${SCREEN} > div`)).map((row) => row.trim());
  const hasEmulator = () =>
    page.run(`[...document.styleSheets, ...document.adoptedStyleSheets].some((sheet) =>
    [...sheet.cssRules].some((rule) => /xterm|agentRightCol/.test(rule.cssText)))`);
  assert.equal(await hasEmulator(), false, "nothing of the column is read before it is opened");

  await visitor.use("#agentCrumbTerminal");
  await visitor.sees(CARET);
  assert.equal(await hasEmulator(), true);
  await visitor.type("seq 1 500\n");
  await visitor.reads(SCREEN, "499");
  // The application menu has this key too, but here it belongs to the shell.
  await visitor.press("Control+R");
  await visitor.reads(SCREEN, "reverse-i-search");
  await visitor.press("Control+G");
  // After Ctrl+V the shell shows the next key, in place of what it does.
  await visitor.press("Control+V");
  await visitor.press("Control+\\");
  await visitor.reads(SCREEN, "^\\");
  await visitor.press("Control+U");

  await visitor.type(`${VIM} -u NONE -N note.txt\n`);
  await visitor.reads(SCREEN, '"note.txt" [');
  await visitor.use("#agentCrumbBrowser");
  // The preview's code is still being read. What is typed meanwhile must not be lost.
  await visitor.type("localhost");
  await until(() => page.run(`document.querySelector("#agentPreviewAddress:focus")?.value === "localhost"`));
  await until(async () => (await rows()).length < 20, "the terminal has made room for the preview");
  const lines = (await rows()).length;

  await reload(visitor);
  await visitor.reads(SCREEN, "~");
  await until(async () => (await rows()).length > lines, "the terminal has the column to itself");
  await page.run(`document.querySelector(".agent-shell-screen textarea").focus()`);
  await visitor.type("ilines");
  await visitor.press("Escape");
  await visitor.type(":put =&lines\n:wq\n");
  const note = join(folder, "note.txt");
  const written = await until(() => existsSync(note) && readFileSync(note, "utf8"), "the saved file");
  assert.equal(written, `lines\n${(await rows()).length}\n`);

  await visitor.reads(SCREEN, "500");
  const numbers = new Set<string>();
  await until(async () => {
    for (const row of (await rows()).reverse()) if (/^\d+$/.test(row)) numbers.add(row);
    const [top] = await rows();
    if (numbers.has("1")) return true;
    await visitor.press("Shift+PageUp");
    await until(async () => (await rows())[0] !== top, "the page above");
  }, "the top of the scrollback");
  assert.deepEqual(
    [...numbers].map(Number),
    Array.from({ length: 500 }, (_, at) => 500 - at),
  );
});

test("an agent in a terminal has its change reviewed, hears of the fault and mends it", async (t) => {
  const open = await openApp(t, { agents: ["claude", "codex"] });
  const { home, stage } = open.computer;
  const repoPath = repository(join(home, "code", "shop"));
  const fault = { severity: "CRITICAL", file: "cart.ts", line: 1, title: "The total is a cent too high" };
  const verdict = (status: string, ...issues: object[]) => [{ say: JSON.stringify({ status, issues }) }];
  stage.play({
    claude: {
      turns: [
        [{ until: "first" }, { write: "cart.ts", content: "let total = 1;\n" }, { say: "Added." }],
        [{ until: "second" }, { edit: "cart.ts", old: "= 1", new: "= 0" }, { say: "Mended." }],
      ],
    },
    codex: { reviews: [verdict("CHANGES_REQUESTED", fault), verdict("APPROVED")] },
  });
  const visitor = await visitAgents(open);
  const { page } = visitor;
  const wanted = {
    cwd: repoPath,
    agentName: "Cart",
    coderChoiceId: "claude:claude-fable-5-1",
    reviewerChoiceId: "codex:gpt-5.5",
  };
  const made = await page.run(`zpAgent.createTerminal(${JSON.stringify(wanted)})`);
  await visitor.reads(SCREEN, "a stand-in");
  await visitor.sees(CARET);
  await visitor.type("Add a total\n");
  // The app must have seen the agent at work. Otherwise it doesn't notice the turn's end.
  const isBusy = '#agentShellTabs [data-state="busy"]';
  await visitor.sees(isBusy);
  stage.release("first");
  await visitor.reads("#toast", "Reviewer asked for 1 fix, sent back to the coder.");
  await savePicture(page, "agent-terminal-finding");
  await visitor.reads(SCREEN, "The total is a cent too high");
  await visitor.sees(isBusy);
  stage.release("second");
  await visitor.reads("#toast", "Reviewer approved the diff.");
  await savePicture(page, "agent-terminal-approved");
  await reload(visitor);
  await visitor.reads(SCREEN, "Mended.");
  const { cwd } = (made as { terminal: AgentTerminal }).terminal;
  assert.equal(readFileSync(join(cwd, "cart.ts"), "utf8"), "let total = 0;\n");
});
