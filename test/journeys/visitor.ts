/** A person in front of one of the running app's pages: what they see, and what they do with the keyboard. */
import assert from "node:assert/strict";
import { mkdirSync, readFileSync } from "node:fs";
import { basename, join } from "node:path";
import { isDeepStrictEqual } from "node:util";
import type { ChatRecord } from "../../src/common/contract/records/chat.ts";
import type { Point } from "../../src/common/contract/records/geometry.ts";
import type { Page } from "../../src/platform/desktop.ts";
import type { OpenApp } from "../app.ts";
import { answerDialog } from "../dialogs.ts";
import { personAt } from "../person.ts";
import { until } from "../until.ts";

export const CONVERSATION = "#agentChatMessages";
export const QUESTIONS = ".agent-question";
export const WORKING_LINE = "#agentWorkingLine";
/** The turn is over, and all of it is on disk. Its working line goes a moment earlier. */
export const AT_REST = "#agentStopBtn[hidden]";
/** The key that the app's menu has for its commands on this computer. */
export const COMMAND = process.platform === "darwin" ? "Meta" : "Control";
const MENU_ITEM = ".t-menu:not(.is-closing) .t-menu__item";
const MOST_TABS = 60;
const FOCUSABLE = "a, button, input, select, summary, textarea, [contenteditable], [tabindex]";

export type Visitor = Awaited<ReturnType<typeof visit>>;

export async function visit(page: Page) {
  const person = await personAt(page);
  const all = (selector: string) => `[...document.querySelectorAll(${JSON.stringify(selector)})]`;
  const texts = (selector: string) =>
    page.run(`${all(selector)}.map((node) => node.textContent)`) as Promise<string[]>;
  const nameOf = "((node) => node.ariaLabel ?? node.innerText)";
  const focused = () => page.run(`${nameOf}(document.activeElement)`);
  const sees = (selector: string) => until(async () => (await texts(selector)).length > 0, selector);
  /**
   * Run in the page. Nobody can press a control that is disabled, or that lies behind a dialog or in one that
   * is closing.
   */
  const isInReach = `(node) => node.checkVisibility() && !node.matches(":disabled") &&
    node.closest(".t-scrim") === document.querySelector(".t-scrim.is-on")`;
  // The page may close before the key is let go.
  const enter = () => person.press("Enter").catch((error) => assert.ok(page.isDestroyed(), error));
  /**
   * Presses Enter on the control that has the focus. Answers false if that control was drawn anew just before:
   * the key then went nowhere.
   */
  async function pressControl(): Promise<boolean> {
    await page.run(`window.isPressLost = false;
      addEventListener("keydown", ({ target }) => { isPressLost = target === document.body; }, { capture: true, once: true })`);
    await enter();
    // A page that the press has closed can't be asked.
    return !(await page.run("window.isPressLost").catch(() => false));
  }

  return {
    ...person,
    page,
    texts,
    sees,
    enter,
    /** Waits for the next frame. Until what was asked for is drawn, the page keeps all keys for whoever types ahead. */
    seesFrame: () => page.run("new Promise(requestAnimationFrame)"),
    /** Waits until an element holds this text. */
    reads: (selector: string, text: string) =>
      until(
        async () => (await texts(selector)).some((held) => held.includes(text)),
        `"${text}" in ${selector}`,
      ),
    /** Waits until the elements hold exactly these texts; with none, until they are gone. */
    readsAll: (selector: string, wanted: string[]) =>
      until(async () => isDeepStrictEqual(await texts(selector), wanted), `${selector} reads ${wanted}`),
    /** Puts the focus on a control and presses it. */
    async use(selector: string) {
      const focuses = `${all(selector)}.slice(0, 1).filter(${isInReach}).map((node) => node.focus()).length`;
      await until(async () => (await page.run(focuses)) && pressControl(), `${selector} to press`);
    },
    /** Tabs to the control of that name and presses it. */
    async choose(name: string) {
      const isThere = `${all(FOCUSABLE)}.filter(${isInReach}).some((node) =>
        ${nameOf}(node) === ${JSON.stringify(name)})`;
      do {
        await until(() => page.run(isThere), `"${name}" to tab to`);
        for (let presses = 0; (await focused()) !== name; presses++) {
          assert.ok(presses < MOST_TABS, `Tab never reaches "${name}"`);
          await person.press("Tab");
        }
      } while (!(await pressControl()));
    },
    /** Types into one field after the other, and sends the form. */
    async fill(...entries: string[]) {
      for (const [at, text] of entries.entries()) {
        if (at > 0) await person.press("Tab");
        await person.type(text);
      }
      await enter();
    },
  };
}

/** Leaves the agents step of set-up as it is. */
export async function passSetup(open: OpenApp): Promise<void> {
  await (await visit(await open.pane("onboarding"))).use("#setupContinue");
}

/** Goes to the Agents screen, with the caret in the message box. */
export async function visitAgents(open: OpenApp): Promise<Visitor> {
  const visitor = await visit(await open.dashboard());
  await visitor.use(".rail [data-view=agents]");
  await visitor.sees("#agentComposer:not([hidden])");
  await visitor.press("Control+L");
  await visitor.sees("#agentComposerInput:focus");
  return visitor;
}

/** Makes a folder unless it is there, and a project of it through the dialog. Returns the folder. */
export async function makeProject(
  { app, computer }: OpenApp,
  visitor: Visitor,
  path: string,
): Promise<string> {
  const folder = join(computer.home, "code", path);
  mkdirSync(folder, { recursive: true });
  await visitor.use("#agentNewSpaceBtn");
  await visitor.sees("#agentProjectName:focus");
  await visitor.choose("Add folders Tamsel can read and edit");
  await answerDialog(app.desktop, "Add source folders", [folder]);
  await visitor.sees(".agent-folder-row");
  await visitor.enter();
  await visitor.readsAll("#agentCrumbProject", [basename(path)]);
  await visitor.readsAll(".agent-folder-row", []);
  return folder;
}

export const projectRow = (name: string) => `.agent-space-item:has([data-full="${name}"])`;

export function middleOf({ page }: Visitor, selector: string): Promise<Point> {
  return page.run(`(({ x, y, width, height }) => ({ x: x + width / 3, y: y + height / 2 }))(
    document.querySelector(${JSON.stringify(selector)}).getBoundingClientRect())`) as Promise<Point>;
}

/**
 * Picks from a row's menu, which the mouse opens. The lists may change their order just before the press, so
 * the row must still be in its place afterwards.
 */
export async function pickFromMenu(visitor: Visitor, row: string, label: string): Promise<void> {
  await visitor.readsAll(".t-scrim", []);
  await until(async () => {
    const spot = await middleOf(visitor, row);
    await visitor.click(spot, { button: "right" });
    const isThere = (await visitor.texts(MENU_ITEM)).some((text) => text.includes(label));
    return isThere && isDeepStrictEqual(await middleOf(visitor, row), spot);
  }, `"${label}" in the menu of ${row}`);
  await pickItem(visitor, label);
}

/** Picks by keyboard from the menu that is opening, once the item can be picked. */
export async function pickItem(visitor: Visitor, label: string): Promise<void> {
  await visitor.reads(`${MENU_ITEM}:not([aria-disabled])`, label);
  await until(async () => {
    if ((await visitor.texts(`${MENU_ITEM}.is-active`))[0] === label) return true;
    await visitor.press("ArrowDown");
  }, `"${label}" to be highlighted`);
  await visitor.enter();
}

/** Makes a worktree of a project that has Git, and waits until it is the open place. */
export async function makeWorktree(visitor: Visitor, project: string, name: string): Promise<void> {
  await nameWorktree(visitor, project, name);
  await visitor.reads("#agentCrumbBranchName", name);
}

/** Orders a new worktree, and doesn't wait until Git has made it. */
export async function nameWorktree(visitor: Visitor, project: string, name: string): Promise<void> {
  await pickFromMenu(visitor, projectRow(project), "New worktree...");
  await visitor.sees("#agentWorktreeName:focus");
  await visitor.sees("#agentWorktreeSave:enabled");
  await visitor.type(`${name}\n`);
}

/** Says yes on the page that the app has opened in the browser, to connect an account. */
export async function allowAccount({ app }: OpenApp): Promise<void> {
  const page = await until(() => app.desktop.records.opened.at(-1), "the browser");
  await (await fetch(`${page}&email=ada@mail.example&answer=allow`)).text();
}

/** A new chat in the open project, with the caret in its box. Returns its id. */
export async function newChat(visitor: Visitor): Promise<string> {
  const before = await openChatId(visitor);
  await visitor.press("Control+T");
  const id = await until(async () => {
    const now = await openChatId(visitor);
    return now !== before && now;
  }, "the new chat");
  await visitor.sees("#agentComposerInput:focus");
  return id as string;
}

export async function openChatId({ page }: Visitor): Promise<string> {
  return String(
    await page.run("document.querySelector('[data-chat-id][aria-current]')?.dataset.chatId ?? ''"),
  );
}

export function savedChat(folder: string, chatId: string): ChatRecord {
  return JSON.parse(readFileSync(join(folder, ".tamsel", "chats", `${chatId}.json`), "utf8"));
}

/** A chat's file in short: the words that were said, and of every other row its kind. */
export function savedRows(folder: string, chatId: string): string[] {
  return savedChat(folder, chatId).messages.map(({ kind, text }) => (kind === "text" ? text : kind));
}
