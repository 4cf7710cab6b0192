import { assert, frame, person } from "../../../test/pages/harness.ts";
import { busy } from "./busy.ts";
import { dialog } from "./dialog.ts";
import { h } from "./elements.ts";
import { hud, inlineResult } from "./hud.ts";
import { menu } from "./menu.ts";
import { add, buttonAt, one, restingBox, timedTest, timeToSee } from "./page.fixture.ts";
import { installDesign } from "./ui.ts";

const focused = () => document.activeElement?.id || document.activeElement?.textContent;

/** Opens a sheet whose buttons keep it open and note that they were pressed. */
function openSheet() {
  const ran: string[] = [];
  const act = (button: HTMLElement) => {
    ran.push(button.textContent);
    return false;
  };
  const api = dialog.open({
    title: "New project",
    body: '<input id="unseen" hidden><input id="name"><textarea id="notes"></textarea>',
    buttons: [
      { label: "Cancel", cancel: true, act },
      { spacer: true },
      { label: "Create", default: true, act },
    ],
  });
  return { ...api, ran };
}

timedTest(
  "Return runs the default button unless a text area or a button has it; Escape runs cancel",
  async (turn) => {
    const { ran, buttons } = openSheet();
    await turn(0);
    assert.equal(focused(), "name", "from the first letter on");
    for (const key of ["Enter", "Tab", "Enter", "Tab", "Enter", "Escape"]) await person.press(key);
    assert.deepEqual(ran, ["Create", "Cancel", "Cancel"]);
    assert.equal(one<HTMLTextAreaElement>("#notes").value, "\n");
    const deleteWord = { key: "w", ctrlKey: true, bubbles: true, cancelable: true };
    const closesWindow = one("#notes").dispatchEvent(new KeyboardEvent("keydown", deleteWord));
    assert.equal(closesWindow, false, "Ctrl+W closes the window over the form");

    one("#name").focus();
    one("#name").dispatchEvent(
      new KeyboardEvent("keydown", { key: "Enter", isComposing: true, bubbles: true }),
    );
    buttons[1]!.disabled = true;
    void busy(buttons[0]!, 1000);
    for (const key of ["Enter", "Escape"]) await person.press(key);
    assert.deepEqual([ran.length, dialog.isOpen()], [3, true]);
  },
);

timedTest(
  "the first focus goes where the dialog wants it, and not away from where the user has put it",
  async (turn) => {
    const open = () =>
      dialog.open({
        title: "Properties",
        body: '<input id="about"><button id="close">Close</button>',
        firstFocus: () => one("#close"),
      });
    open();
    await turn(0);
    assert.equal(focused(), "close");
    open();
    one("#about").focus();
    await turn(1000);
    assert.equal(focused(), "about");
  },
);

timedTest("Tab goes round inside the dialog, past what is hidden", async () => {
  buttonAt(0, 0).focus();
  openSheet();
  const stops = [];
  for (const key of ["Shift+Tab", "Tab", "Tab", "Shift+Tab", "Shift+Tab"]) {
    await person.press(key);
    stops.push(focused());
  }
  assert.deepEqual(stops, ["Create", "name", "notes", "name", "Create"]);
});

timedTest("a dialog that took its opener away leaves the keyboard at what stands there now", async (turn) => {
  const row = (id: string) => h("li", {}, h("button", { id }, id));
  add(h("ul", {}, row("first"), row("second")));
  one("#second").focus();
  dialog.open({
    title: "Delete it?",
    buttons: [{ label: "Delete", act: () => one("#second").parentElement!.remove() }],
  });
  await turn(0);
  await person.press("Enter");
  await turn(0);
  assert.equal(focused(), "first");
});

timedTest(
  "a dialog replaces the menu or dialog before it, and the focus ends at the first opener",
  async (turn) => {
    const anchor = buttonAt(0, 0, { id: "opener" });
    menu.open({ anchor, items: [{ label: "Rename" }] });
    const first = openSheet();
    await turn(30);
    const { el, scrim } = dialog.open({
      kind: "alert",
      title: "<i>Sure?</i>",
      buttons: [{ label: "Remove" }, { label: "Keep", default: true }],
    });
    await turn(30);
    assert.deepEqual(
      [menu.isOpen(), first.el.isConnected, el.role, focused()],
      [false, false, "alertdialog", "Keep"],
    );
    assert.equal(el.ariaLabelledByElements?.[0]?.textContent, "<i>Sure?</i>");
    await person.press("Escape");
    assert.deepEqual([dialog.isOpen(), scrim.isConnected, focused()], [false, true, "opener"]);
    await turn(220);
    assert.equal(scrim.isConnected, false);
  },
);

timedTest("a button whose action opens another dialog leaves that one open", async (turn) => {
  const { buttons } = dialog.open({
    title: "First",
    buttons: [{ label: "Next", act: () => dialog.open({ title: "Second" }) }],
  });
  buttons[0]!.click();
  await turn(1000);
  assert.deepEqual([dialog.isOpen(), one(".t-dialog").textContent], [true, "Second"]);
});

timedTest("a dialog that is closing runs no button a second time", async (turn) => {
  let runs = 0;
  dialog.open({ title: "Send?", buttons: [{ label: "Send", act: () => runs++ }] });
  await turn(30);
  for (const key of ["Enter", "Enter"]) await person.press(key);
  assert.deepEqual([runs, dialog.isOpen()], [1, false]);
});

timedTest("a menu opened from a dialog takes Return and Escape for itself", async () => {
  const { ran, buttons } = openSheet();
  menu.open({ anchor: buttons[0], items: [{ label: "Choice" }] });
  for (const key of ["Enter", "Escape"]) await person.press(key);
  assert.deepEqual([ran, menu.isOpen(), dialog.isOpen()], [[], false, true]);
});

timedTest(
  "a press on the backdrop nudges, and neither closes nor takes the keyboard; under reduced motion it does nothing",
  async (turn) => {
    const { el, scrim } = openSheet();
    await turn(30);
    const nudges: number[] = [];
    restingBox(el);
    scrim.addEventListener("pointerdown", () => {
      nudges.push(el.getAnimations().length);
      restingBox(el);
    });
    await person.click({ x: 10, y: 690 });
    document.documentElement.dataset.motion = "reduced";
    await person.click({ x: 30, y: 690 });
    assert.deepEqual([nudges, dialog.isOpen(), focused()], [[1, 0], true, "name"]);
  },
);

timedTest("each toast leaves on its own timer", async (turn) => {
  const look = (toast: Element) => (toast.isConnected ? toast.className : "gone");
  const first = hud("Key saved");
  await turn(1000);
  const second = hud("Copied", { icon: "copy" });
  await frame();
  await turn(700);
  assert.deepEqual([first, second].map(look), ["t-hud", "t-hud is-on"]);
  await turn(400);
  assert.deepEqual([first, second].map(look), ["gone", "t-hud is-on"]);
});

timedTest("an inline result replaces the one before, as text", () => {
  const slot = add(h("div"));
  inlineResult(slot, "Saved");
  const result = inlineResult(slot, "<b>No</b>", { error: true });
  assert.deepEqual(
    [slot.textContent, result.className, result.role],
    ["<b>No</b>", "t-inline-err", "status"],
  );
});

timedTest("an Escape that only drops what an input method was composing closes nothing", () => {
  const { ran } = openSheet();
  const dropComposing = () =>
    one("#name").dispatchEvent(
      new KeyboardEvent("keydown", { key: "Escape", isComposing: true, bubbles: true }),
    );
  dropComposing();
  menu.open({ point: { x: 300, y: 300 }, content: h("input") });
  dropComposing();
  assert.deepEqual([ran, menu.isOpen()], [[], true]);
});

timedTest("a double click runs a slow action once, and a refused one can be tried again", async (turn) => {
  const answers: ((closes: boolean) => void)[] = [];
  const act = () => new Promise((resolve) => answers.push(resolve));
  const { buttons } = dialog.open({ title: "Delete?", buttons: [{ label: "Delete", act }] });
  buttons[0]!.click();
  buttons[0]!.click();
  assert.equal(answers.length, 1);
  answers[0]!(false);
  await turn(0);
  buttons[0]!.click();
  assert.equal(answers.length, 2);
});

timedTest("a dialog that closes takes the menu along that was opened from it", () => {
  const opener = buttonAt(0, 0, { id: "opener" });
  opener.focus();
  const { buttons, close } = openSheet();
  menu.open({ anchor: buttons[0], items: [{ label: "Choice" }] });
  close();
  assert.deepEqual([menu.isOpen(), focused()], [false, "opener"]);
});

timedTest("Escape closes an open list in a dialog, and only the next one the dialog", async (turn) => {
  installDesign(window);
  const choice = h("select", {}, h("option", {}, "Daily"), h("option", {}, "Weekly"));
  dialog.open({ title: "Repeat", body: choice, buttons: [{ label: "Save", default: true }] });
  await turn(30);
  choice.focus();
  for (const key of ["ArrowDown", "ArrowDown", "Escape"]) await person.press(key);
  assert.deepEqual([dialog.isOpen(), choice.value], [true, "Daily"]);
  for (const key of ["ArrowDown", "ArrowDown", "Enter"]) await person.press(key);
  assert.deepEqual([dialog.isOpen(), choice.value], [true, "Weekly"]);
  await person.press("Escape");
  assert.equal(dialog.isOpen(), false);
});

timedTest("a dialog that comes while its user writes takes no key until they pause", async (turn) => {
  installDesign(window);
  add(h("textarea")).focus();
  await person.type("Send it");
  const { ran } = openSheet();
  await turn(30);
  for (const key of ["o", "Enter", "Escape"]) await person.press(key);
  assert.deepEqual([ran, one<HTMLInputElement>("#name").value], [[], ""]);
  await timeToSee();
  await person.press("Enter");
  assert.deepEqual(ran, ["Create"]);
});

timedTest(
  "who writes on after a message was sent presses no button of the question that comes up",
  async (turn) => {
    installDesign(window);
    add(h("textarea")).focus();
    await person.type("Send it");
    await person.press("Enter");
    const ran: string[] = [];
    dialog.open({
      kind: "alert",
      title: "Use the settings?",
      buttons: [{ label: "No", default: true, act: () => ran.push("No") }],
    });
    await turn(30);
    for (const key of ["a", "n", "d", " ", "Enter"]) await person.press(key);
    assert.deepEqual(ran, []);
    await timeToSee();
    await person.press(" ");
    assert.deepEqual(ran, ["No"]);
  },
);
