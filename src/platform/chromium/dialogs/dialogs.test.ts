import assert from "node:assert/strict";
import { existsSync, mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { basename, join } from "node:path";
import { after, before, beforeEach, test } from "node:test";
import { setTimeout as sleep } from "node:timers/promises";
import { openTestDesktop } from "../../../../test/desktop.ts";
import { answerDialog } from "../../../../test/dialogs.ts";
import { type Person, personAt } from "../../../../test/person.ts";
import { until } from "../../../../test/until.ts";
import type { AppWindow, Page } from "../../desktop.ts";
import type { ChromiumDesktop } from "../desktop.ts";

const pages = mkdtempSync(join(tmpdir(), "tamsel-dialogs-"));
let desktop: ChromiumDesktop;
let window: AppWindow;
let page: Page;
let person: Person;
/** A folder of the test's own. */
let folder: string;

before(async () => {
  writeFileSync(join(pages, "test.html"), `<!doctype html><textarea autofocus>ab</textarea>`);
  desktop = await openTestDesktop(pages);
});
beforeEach(async () => {
  for (const old of desktop.windows.all()) old.destroy();
  folder = mkdtempSync(join(pages, "files-"));
  window = desktop.windows.create({ width: 800, height: 600 });
  page = desktop.windows.createPage({ kind: "dashboard", file: "test.html" });
  const loaded = new Promise<void>((resolve) => page.onLoaded(resolve));
  window.addView(page);
  await loaded;
  person = await personAt(page);
});
after(async () => {
  await desktop.close();
  rmSync(pages, { recursive: true, force: true });
});

/** Waits as a user does who looks into a folder. The box takes a quicker Enter for a mistake. */
const look = () => sleep(800);

const openBoxes = () => desktop.records.dialogs.map((box) => box.text);
const opened = (text: string) => until(() => openBoxes().includes(text), `"${text}" is open`);

interface Node {
  backendNodeId: number;
  nodeName: string;
  nodeValue: string;
  children?: Node[];
  shadowRoots?: Node[];
}

/** What the window's own boxes are made of, which no script of a page can see. */
async function drawnNodes(): Promise<Node[]> {
  const all = (node: Node): Node[] => [
    node,
    ...[...(node.children ?? []), ...(node.shadowRoots ?? [])].flatMap(all),
  ];
  const { root } = (await page.debugger.send("DOM.getDocument", { depth: -1, pierce: true })) as {
    root: Node;
  };
  return all(root);
}

const shows = (text: string) =>
  until(async () => (await drawnNodes()).some((node) => node.nodeValue === text), `"${text}" is shown`);

async function clickOn(text: string, count = 1): Promise<void> {
  await shows(text);
  const node = (await drawnNodes()).find((other) => other.nodeValue === text)!;
  const places = await page.debugger.send("DOM.getContentQuads", { backendNodeId: node.backendNodeId });
  const [x, y] = (places as { quads: number[][] }).quads[0]!;
  await person.click({ x: x! + 3, y: y! + 3 }, { count });
}

test("a message has the keyboard to itself, is answered by keys, and gives the keyboard back", async () => {
  const pressed: string[] = [];
  desktop.menu.setApplication([{ accelerator: "Enter", click: () => pressed.push("menu") }]);
  await page.run(
    "{ const field = document.querySelector('textarea'); field.focus(); field.setSelectionRange(1, 1) }",
  );
  const buttons = ["Save", "Don't save", "Cancel"];
  const answer = desktop.dialog.message(window, { message: "Save it?", buttons, defaultId: 0, cancelId: 2 });
  await opened("Save it?");
  page.focus();
  await person.click({ x: 10, y: 10 });
  await person.type("x");
  // From left to right: Don't save, Cancel, Save.
  await person.press("Tab");
  await person.press("ArrowRight");
  await person.press("Enter");
  assert.equal(await answer, 2);
  assert.deepEqual(pressed, []);
  await until(() => page.run("document.hasFocus()"), "the page has the keyboard");
  await person.type("y");
  await until(
    async () => (await page.run("document.querySelector('textarea').value")) === "ayb",
    "y went to its place",
  );
  desktop.menu.setApplication([]);
});

test("a page that moves its cursor behind a box doesn't take the box's keys, and has the cursor there afterwards", async () => {
  const answer = desktop.dialog.message(window, {
    message: "Quit?",
    buttons: ["Cancel", "Quit"],
    cancelId: 0,
  });
  await opened("Quit?");
  await person.press("Tab");
  await page.run("document.body.appendChild(document.createElement('input')).focus()");
  await until(() => page.run("!document.hasFocus()"), "the box has the keyboard again");
  await person.press("Enter");
  assert.equal(await answer, 1);
  await until(() => page.run("document.hasFocus() && document.activeElement.matches('input')"), "the cursor");
});

test("Return and Escape answer as the message says, one box after the other", async () => {
  const cases = [
    { options: { message: "Plain" }, key: "Enter", answer: 0 },
    {
      options: { message: "Default", buttons: ["One", "Two", "Three"], defaultId: 1 },
      key: "Enter",
      answer: 1,
    },
    {
      options: { message: "Cancel", buttons: ["One", "Two", "Three"], cancelId: 1 },
      key: "Escape",
      answer: 1,
    },
    { options: { message: "Last", buttons: ["One", "Two", "Three"] }, key: "Escape", answer: 2 },
  ];
  const answers = cases.map(({ options }) => desktop.dialog.message(window, options));
  for (const [index, { options, key, answer }] of cases.entries()) {
    await opened(options.message);
    assert.deepEqual(openBoxes(), [options.message]);
    await person.press(key);
    assert.equal(await answers[index], answer, options.message);
  }
});

test("boxes of a window that closes are answered as cancelled, waiting ones too", async () => {
  const answers = Promise.all([
    desktop.dialog.message(window, { message: "Sure?", buttons: ["Cancel", "Yes"], cancelId: 0 }),
    desktop.dialog.open(window, { kind: "file" }),
    desktop.dialog.save(window, {}),
  ]);
  await opened("Sure?");
  window.close();
  assert.deepEqual(await answers, [0, [], null]);
  assert.deepEqual(openBoxes(), []);
});

test("boxes are there again after the page that drew them, or the whole browser, has died", async () => {
  const sheet = desktop.dialog.message(window, { message: "Still there?", buttons: ["No", "Yes"] });
  const alone = desktop.dialog.open(null, { kind: "folder", title: "You too?" });
  await opened("Still there?");
  page.debugger.send("Page.crash").catch(() => {});
  await until(() => page.isCrashed(), "the page has died");
  await opened("Still there?");
  await opened("You too?");
  const [browser] = await desktop.app.shellProcessIds();
  process.kill(browser!, "SIGKILL");
  await until(() => openBoxes().length === 0, "the browser has died");
  await answerDialog(desktop, "Still there?", "Yes");
  await answerDialog(desktop, "You too?", folder);
  assert.deepEqual([await sheet, await alone], [1, [folder]]);
});

test("without a window to be seen a box has one of its own, which the app never meets", async () => {
  const heard: string[] = [];
  desktop.windows.onFocus(() => heard.push("focus"));
  desktop.windows.onAllClosed(() => heard.push("all closed"));
  window.hide();
  const answers = Promise.all([
    desktop.dialog.message(null, { message: "First", buttons: ["No", "Yes"] }),
    desktop.dialog.open(window, { kind: "folder", title: "Second" }),
  ]);
  await opened("First");
  await opened("Second");
  await assert.rejects(answerDialog(desktop, "First", "Maybe"), /only: Yes, No/);
  await answerDialog(desktop, "First", "Yes");
  await answerDialog(desktop, "Second", [folder]);
  assert.deepEqual(await answers, [1, [folder]]);
  assert.deepEqual(desktop.windows.all(), [window]);
  assert.deepEqual(heard, []);
});

test("a folder is chosen by walking there with the keyboard", async () => {
  mkdirSync(join(folder, "alpha"));
  mkdirSync(join(folder, "projects/tamsel/inner"), { recursive: true });
  writeFileSync(join(folder, "projects/a file"), "");
  const answer = desktop.dialog.open(window, { kind: "folder", defaultPath: join(folder, "alpha") });
  await shows("This folder is empty");
  await person.press("Backspace");
  await shows("projects");
  await person.type("pr\n");
  await shows("tamsel");
  await person.press("ArrowDown");
  await person.press("Enter");
  await shows("inner");
  await look();
  await person.press("Enter");
  assert.deepEqual(await answer, [join(folder, "projects/tamsel")]);
});

test("a folder that one goes back to is taken itself, and not the one that one comes from", async () => {
  mkdirSync(join(folder, "shop/packages"), { recursive: true });
  const ways = {
    typed: async () => {
      await person.press("Control+l");
      await person.type(`${join(folder, "shop")}\n`);
    },
    up: () => person.press("Backspace"),
    path: () => clickOn("shop"),
  };
  for (const [way, goBack] of Object.entries(ways)) {
    const answer = desktop.dialog.open(window, {
      kind: "folder",
      defaultPath: join(folder, "shop/packages"),
    });
    await shows("This folder is empty");
    await goBack();
    await shows("packages");
    await clickOn("Choose");
    assert.deepEqual(await answer, [join(folder, "shop")], way);
  }
});

test("a mouse goes by the path and into folders, and a double click chooses", async () => {
  mkdirSync(join(folder, "letters"));
  mkdirSync(join(folder, "empty"));
  writeFileSync(join(folder, "letters/first"), "");
  const answer = desktop.dialog.open(window, { kind: "file", defaultPath: join(folder, "empty") });
  await shows("This folder is empty");
  await clickOn(basename(folder));
  await clickOn("letters", 2);
  await clickOn("first", 2);
  assert.deepEqual(await answer, [join(folder, "letters/first")]);
});

test("a new folder can be made on the way, unless its name is taken", async () => {
  mkdirSync(join(folder, "taken"));
  const answer = desktop.dialog.open(window, { kind: "folder", defaultPath: folder, canCreateFolder: true });
  await shows("taken");
  await person.press("Control+Shift+n");
  await person.type("taken\n");
  await shows("Something here already has this name.");
  await person.press("Control+a");
  await person.type("made\n");
  await shows("This folder is empty");
  await look();
  await person.press("Enter");
  assert.deepEqual(await answer, [join(folder, "made")]);
  assert.ok(existsSync(join(folder, "made")));
});

test("a new file gets its ending, and another one is replaced only when the user says so", async () => {
  writeFileSync(join(folder, "chat.md"), "old");
  const answer = desktop.dialog.save(window, {
    defaultPath: join(folder, "Notes 3.5"),
    filters: [{ name: "Markdown", extensions: ["md"] }],
  });
  await opened("Save");
  await shows("chat.md");
  await person.press("Control+a");
  await person.type("chat\n");
  await opened("Replace “chat.md”?");
  await person.press("Enter");
  await opened("Save");
  await person.press("Enter");
  await opened("Replace “chat.md”?");
  await person.press("Tab");
  await person.press("Enter");
  assert.equal(await answer, join(folder, "chat.md"));

  const next = desktop.dialog.save(window, {
    defaultPath: join(folder, "Notes 3.5"),
    filters: [{ name: "Markdown", extensions: ["md"] }],
  });
  await shows("chat.md");
  await person.press("Enter");
  assert.equal(await next, join(folder, "Notes 3.5.md"));
  assert.equal(existsSync(join(folder, "Notes 3.5.md")), false);
});

test("a name is shown as the text it is, and hidden or unfit files only when asked for", async () => {
  const name = "<img src=x onerror=alert(1)>.md";
  for (const file of [name, ".hidden.md", "photo.png"]) writeFileSync(join(folder, file), "");
  const filters = [{ name: "Markdown", extensions: ["md"] }];
  const answer = desktop.dialog.open(window, { kind: "file", defaultPath: folder, filters });
  await shows(name);
  const nodes = await drawnNodes();
  assert.deepEqual(
    nodes.filter(({ nodeName, nodeValue }) => nodeName === "IMG" || /hidden.md|photo/.test(nodeValue)),
    [],
  );
  await person.press("Control+h");
  await shows(".hidden.md");
  await person.press("Home");
  await person.press("Enter");
  assert.deepEqual(await answer, [join(folder, ".hidden.md")]);
});

test("a typed or pasted path leads there, and what can't be opened is said in plain words", async () => {
  symlinkSync("loop", join(folder, "loop"));
  writeFileSync(join(folder, "there"), "");
  const answer = desktop.dialog.open(window, { kind: "file" });
  await opened("Open a file");
  for (const [path, problem] of [
    ["nowhere", "There is nothing at this place."],
    ["loop", "You can't open this folder."],
  ]) {
    await person.press("Control+l");
    await person.press("Control+a");
    await person.type(`${join(folder, path!)}\n`);
    await shows(problem!);
  }
  // Tab completes what was typed, in place of leaving it.
  await person.press("Control+a");
  await person.type(join(folder, "lo"));
  await person.press("Tab");
  await shows(join(folder, "loop"));
  await person.press("Escape");
  await desktop.clipboard.writeText(`${join(folder, "there")}\n`);
  const paste = { type: "rawKeyDown", modifiers: 2, key: "v", commands: ["paste"] };
  await page.debugger.send("Input.dispatchKeyEvent", paste);
  await person.press("Enter");
  await shows("there");
  await person.press("Enter");
  assert.deepEqual(await answer, [join(folder, "there")]);
});

test("ten thousand files are a list of a few rows that reaches them all", async () => {
  for (let index = 1; index <= 10_000; index++) writeFileSync(join(folder, `file ${index}`), "");
  const answer = desktop.dialog.open(window, { kind: "file", defaultPath: folder, multiple: true });
  await shows("file 1");
  assert.ok((await drawnNodes()).length < 1000);
  await person.press("End");
  await person.press("Shift+ArrowUp");
  await shows("file 10000");
  await person.press("Enter");
  assert.deepEqual(await answer, [join(folder, "file 9999"), join(folder, "file 10000")]);
});
