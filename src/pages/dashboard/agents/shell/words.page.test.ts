/** What is typed lands in the message box, whatever was pressed or chosen before, unless it can be meant for a field. */
import { bridge, toastText } from "../../../../../test/pages/agents/view.ts";
import { assert, person, test, until } from "../../../../../test/pages/harness.ts";
import { menu } from "../../../design/menu.ts";
import { element } from "../model/frame.ts";
import { openChangedShop, turnFile } from "../outputs/outputs.fixture.ts";
import { click, control, openShop, settled } from "../preview/column.fixture.ts";
import { openTabs } from "../tabs/tabs.fixture.ts";

/**
 * Looked up at each call, because several tests open the view again in a loop and an element kept
 * from the first round would be stale.
 */
const box = () => element<HTMLTextAreaElement>("agentComposerInput")!;
/**
 * Rows can be in the page without being shown, hence the check of visibility. The result is
 * undefined until a fitting row shows, which is what lets the tests wait on it.
 */
const row = (text: string) =>
  [...document.querySelectorAll<HTMLElement>(".agent-model-row")].find(
    (one) => one.checkVisibility() && one.textContent.includes(text),
  );

test("after a choice of model by mouse or by keys, one writes on in the message box", async () => {
  for (const how of ["mouse", "keys"]) {
    await openShop();
    await person.type("Build it");
    await person.click(element("agentModelBtn")!);
    await until(() => menu.isOpen());
    await person.click(document.querySelector('[data-focus="name"]')!);
    await until(() => row("Sonnet"));
    if (how === "mouse") await person.click(row("Sonnet")!);
    else await person.type("sonnet\n");
    // The choice moves the focus to the slider for the level, by mouse and by keys alike. Typing
    // before that would test another state.
    await until(() => document.activeElement?.matches('[type="range"]'));
    const level = () => (document.activeElement as HTMLInputElement).value;
    const before = level();
    // The arrow has to move the slider, which shows that the slider really holds the focus and
    // keeps the keys it needs. Only the letters after it may go to the message box.
    await person.press("ArrowLeft");
    assert.notEqual(level(), before);
    await person.type(" with a map");
    // The words join what was typed before the menu opened, and the menu closes by itself. The
    // last argument names the round that failed.
    assert.deepEqual([box().value, menu.isOpen()], ["Build it with a map", false], how);
  }
});

test("over a panel with a text field nothing typed or pasted becomes a message, whatever was pressed there", async () => {
  const fields = () => [...menu.element()!.querySelectorAll("input")].map(({ value }) => value);
  await openShop();
  await person.click(element("agentEnvBtn")!);
  await until(() => document.activeElement?.ariaLabel === "Variable name");
  // The same press comes before both words, yet the first has to land in the first field and the
  // second in the next one. The message box stays empty, so a password can't slip into a message.
  for (const word of ["DB_PASSWORD", "hunter2"]) {
    await person.click(control("This chat"));
    await person.type(word);
  }
  assert.deepEqual([fields(), box().value], [["DB_PASSWORD", "hunter2"], ""]);

  await openShop();
  await person.click(element("agentModelBtn")!);
  await until(() => menu.isOpen());
  await person.click(document.querySelector('[data-focus="name"]')!);
  await until(() => row("Sonnet"));
  // The focus is put on a button, not on the field, so the letters have to find their own way to
  // the search field.
  document.querySelector<HTMLElement>(".agent-model-menu__face button")!.focus();
  await person.type("son");
  assert.deepEqual([fields(), box().value], [["son"], ""]);
});

test("the address typed after a press on Browser is no message, also when the preview was closed", async () => {
  await openShop();
  // Opened and closed once, so that the later press starts from a closed preview, the case that
  // the test's name speaks of.
  await click("Open a web page in the preview");
  await click("Close preview");
  // The sentence is left unfinished on purpose. If the address went astray it would be added to
  // these words, and its Enter would send them to the agent.
  await person.type("Delete the old invoices, but not");
  await click("Open a web page in the preview");
  await person.type("localhost:5173\n");
  assert.equal(box().value, "Delete the old invoices, but not");
  assert.deepEqual(bridge.calls("chatSend"), []);
});

test("after a click on what can only be read beside the chat, one writes on in the message box", async () => {
  await openChangedShop([[turnFile("src/cart.ts")]]);
  await click("Open diff");
  // Found anew at each call: the first calls wait for the diff to be drawn, the last one gives the
  // line to press.
  const line = () => document.querySelector(".agent-diff-list .agent-line-code");
  await until(line);
  await person.click(line()!);
  await person.type("Not this line");
  assert.equal(box().value, "Not this line");

  await click("New browser tab");
  // These letters belong to the new tab, which is why the message at the end lacks them.
  await person.type("local");
  const { left, bottom } = element("agentPreviewDom")!.getBoundingClientRect();
  // A point 20 pixels in from the lower left corner of the preview lies in its content, away from
  // the controls at the top. After this press the letters belong to the message box again.
  await person.click({ x: left + 20, y: bottom - 20 });
  await person.type(", please");
  assert.equal(box().value, "Not this line, please");
});

test("the word that is looked for in a diff goes to no agent", async () => {
  await openChangedShop([[turnFile("src/cart.ts")]]);
  await click("Open diff");
  const line = () => document.querySelector(".agent-diff-list .agent-line-code");
  await until(line);
  // The press on the line would send plain letters to the message box, as the test before shows.
  // The shortcut that follows has to change that.
  await person.click(line()!);
  await person.press("Control+F");
  // Without a hold on the keys after the shortcut, the word would land in the message box and its
  // Enter would send it. Instead a toast says that the diff can't search.
  await person.type("TODO\n");
  assert.deepEqual([box().value, bridge.calls("chatSend")], ["", []]);
  assert.match(toastText(), /can't search/);
});

test("no other panel of the message box takes its letters, but a text field in one does", async () => {
  for (const id of ["agentConnectorsBtn", "agentContextMeter"]) {
    await openShop();
    await person.type("Build it");
    await person.click(element(id)!);
    await until(() => menu.element()?.role === "dialog", id);
    await settled();
    // An input without a type is a text field, so switches and sliders with a type are passed
    // over. A panel may have no such field, and then the next step is left out.
    const field = menu.element()!.querySelector<HTMLElement>("textarea, input:not([type])");
    if (field) {
      field.focus();
      await person.type("x");
      assert.ok(menu.isOpen());
      // The focus goes back to the panel itself, so that the next keys start outside the field.
      // The "x" stays in the field and is missing from the message below.
      menu.element()!.focus();
    }
    // An accent would be lost if the focus moved before its letter.
    await person.press("Dead");
    assert.ok(menu.isOpen());
    // The first letter closes the panel, and it must arrive as well: the text has to be "Build it
    // with a map" without a gap.
    await person.type(" with a map");
    assert.deepEqual([box().value, menu.isOpen()], ["Build it with a map", false], id);
  }
});

test("whoever picks a mode by keys and types at once loses no letter, and no space", async () => {
  // The second round begins with a space, since a space on a focused button or menu item would
  // normally press it instead of being written.
  for (const words of ["hello", " with a map"]) {
    await openShop();
    await person.type("Build it");
    delete document.documentElement.dataset.motion;
    element("agentModeBtn")!.focus();
    await person.press("Enter");
    await until(() => menu.isOpen());
    await person.press("ArrowUp");
    await person.press("Enter");
    // There is no wait after the Enter that chooses, so the letters come while the menu may still
    // be closing. A wait here would hide a lost first letter.
    await person.type(words);
    await settled();
    assert.deepEqual([box().value, element("agentModeBtn")!.textContent], [`Build it${words}`, "Planner"]);
  }
});

test("words typed at once after a choice that opens a dialog are the dialog's, from the first letter on", async () => {
  await openShop();
  await person.click(element("agentWorkspaceBtn")!);
  await until(() => menu.isOpen());
  const items = [...menu.element()!.querySelectorAll<HTMLElement>(".t-menu__item")];
  await person.click(items.find(({ textContent }) => textContent.includes("New workspace"))!);
  // Typed without waiting for the dialog, so the first letters may come before its field exists.
  // They must be kept for it, and none may fall into the message box.
  await person.type("Acme");
  // Undefined while the dialog is not there yet, so the wait below covers both its opening and the
  // arrival of the letters.
  const name = () => element<HTMLInputElement>("workspaceNameField")?.value;
  await until(() => name() === "Acme");
  assert.equal(box().value, "");
  await person.press("Escape");
});

test("a double click on a chat in the list renames it, also one that it opens first", async () => {
  // Chat "a" is open already, while "b" is opened by the first click of the two. The rename has to
  // survive the drawing that this opening causes.
  for (const id of ["a", "b"]) {
    await openTabs("abc", "a");
    await person.click(document.querySelector(`.agent-list-item[data-chat-id="${id}"]`)!, { count: 2 });
    await until(() => document.activeElement?.matches(".agent-row-rename"), "the name's field");
    await settled();
    await person.type("Better name\n");
    await until(() => bridge.calls("chatRename").length > 0);
    // The first call is read in both rounds, so this relies on openTabs clearing the calls of the
    // round before.
    const { chatId } = bridge.calls("chatRename")[0]![0];
    assert.deepEqual([chatId, box().value, bridge.calls("chatSend")], [id, "", []]);
  }
});
