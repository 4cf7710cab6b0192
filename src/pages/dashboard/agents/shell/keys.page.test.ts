import { bridge } from "../../../../../test/pages/agents/view.ts";
import { assert, person, test, until } from "../../../../../test/pages/harness.ts";
import { dialog } from "../../../design/dialog.ts";
import { h } from "../../../design/elements.ts";
import { menu } from "../../../design/menu.ts";
import { add, justBeforePress, one } from "../../../design/page.fixture.ts";
import { initProfile } from "../../account-menu.ts";
import { becomes, box, openComposer, sent, startTurn } from "../composer/composer.fixture.ts";
import { openModelList } from "../composer/models/open-model-menu.ts";
import { focusComposer } from "../model/chats/message-box.ts";

const accountIsOpen = () => one(".rail-button").ariaExpanded === "true";

async function openAccountMenu(): Promise<void> {
  Object.assign(window.zpDash, { authStatus: async () => ({ authenticated: false }) });
  const place = add(h("div", { style: "position: fixed; left: 6px; bottom: 8px; z-index: 9" }));
  await initProfile({ place, showView() {}, setOwnerName() {} });
  await person.click(one(".rail-button"));
}

test("Ctrl+L closes the account menu, so that the arrow keys are the message box's again", async () => {
  await openComposer();
  await openAccountMenu();
  for (const key of ["Control+L", "ArrowUp"]) await person.press(key);
  assert.deepEqual([accountIsOpen(), document.activeElement === box()], [false, true]);
});

test("what opens over the account menu closes it, and Escape closes that and stops nothing", async () => {
  await openComposer();
  await startTurn();
  for (const open of [
    () => menu.open({ point: { x: 300, y: 100 }, items: [{ label: "Rename" }] }),
    () => dialog.open({ title: "Delete this chat?" }),
    openModelList,
  ]) {
    document.querySelector(".account")?.remove();
    await openAccountMenu();
    await open();
    assert.equal(accountIsOpen(), false);
    await person.press("Escape");
    assert.deepEqual([menu.isOpen(), dialog.isOpen(), bridge.calls("chatStop")], [false, false, []]);
  }
});

test("a key that a dialog takes doesn't also reach its field", async () => {
  await openComposer();
  const heard: string[] = [];
  for (const key of ["Enter", "Escape"]) {
    const field = h("input", { keydown: (event: KeyboardEvent) => heard.push(event.key) });
    dialog.open({ title: "Rename", body: field, buttons: [{ label: "Save", default: true }] });
    await until(() => document.activeElement === field);
    for (const pressed of ["a", key]) await person.press(pressed);
    assert.equal(dialog.isOpen(), false);
  }
  assert.deepEqual(heard, ["a", "a"]);
});

test("a half-written message goes on wherever one has clicked, and a button reached by Tab is pressed", async () => {
  await openComposer();
  const afterDialog = async () => {
    await person.click(one("#agentNewSpaceBtn"));
    await until(() => dialog.isOpen());
    await person.press("Escape");
    await until(() => document.activeElement === one("#agentNewSpaceBtn"));
  };
  for (const [key, text, click] of [
    [" ", "ab c", () => person.click(one("#agentListTab-all"))],
    ["ArrowLeft", "acb", () => person.click(one("#agentListTab-active"))],
    ["Home", "cab", () => person.click(one("#agentMinimiseBtn"))],
    [" ", "ab c", afterDialog],
  ] as const) {
    focusComposer();
    box().value = "ab";
    await click();
    assert.notEqual(document.activeElement, box());
    await person.press(key);
    await person.type("c");
    assert.equal(box().value, text);
  }

  await person.press("Tab");
  await person.press(" ");
  await person.type("d");
  assert.equal(box().value, "ab cd");

  one("#agentBell").focus();
  await person.press("Enter");
  await until(() => document.activeElement?.ariaLabel === "Close notifications");
  await person.press(" ");
  await until(() => document.activeElement === one("#agentBell"), "what has opened has the keys");
});

test("after a look at the answer, what is typed goes to where the caret was, and replaces nothing", async () => {
  const click = () => person.click(one(".agent-msg-text"));
  const select = () => {
    box().blur();
    getSelection()!.selectAllChildren(one(".agent-msg-text"));
  };
  for (const [look, from, to, text] of [
    [click, 4, 4, "See x, please"],
    [select, 4, 4, "See x, please"],
    [click, 0, 12, "See , pleasex"],
  ] as const) {
    await openComposer();
    await person.type("See , please");
    box().setSelectionRange(from, to);
    await look();
    await person.press("x");
    assert.equal(box().value, text);
  }
});

test("one Enter too many on a button doesn't send the draft that has the keyboard by then", async () => {
  await openComposer();
  await person.type("Delete all, but not");
  const button = add(h("button", { click: focusComposer }, "Allow"));
  const boxOverPage = add(h("iframe", { srcdoc: "<button>Cancel</button>" }));
  await until(() => boxOverPage.contentDocument?.querySelector("button"));
  for (const pressOnce of [
    async () => {
      button.focus();
      await person.press("Enter");
    },
    async () => {
      boxOverPage.contentDocument!.querySelector("button")!.focus();
      await person.press("Enter");
      focusComposer();
    },
    async () => {
      await person.press("Tab");
      assert.ok(document.activeElement?.matches("button"));
      focusComposer();
    },
  ]) {
    await justBeforePress(pressOnce);
    assert.equal(document.activeElement, box());
    await person.press("Enter");
  }
  await person.type(" these");
  button.focus();
  for (const key of ["Control+L", "Enter"]) await person.press(key);
  await becomes(sent, ["Delete all, but not these"]);
});

test("Enter pressed again and again on a button stays with it, and sends the draft after a rest", async () => {
  await openComposer();
  await person.type("Delete all, but not");
  let pressedAt = 0;
  const stop = () => {
    pressedAt = performance.now();
    focusComposer();
  };
  add(h("button", { click: stop }, "Stop")).focus();
  await person.press("Enter");
  const pressAfter = (seconds: number) => {
    const event = new KeyboardEvent("keydown", { key: "Enter", bubbles: true, cancelable: true });
    Object.defineProperty(event, "timeStamp", { value: pressedAt + seconds * 1000 });
    box().dispatchEvent(event);
  };
  for (const seconds of [0.5, 1, 2, 3]) pressAfter(seconds);
  box().value += " these";
  pressAfter(5);
  await becomes(sent, ["Delete all, but not these"]);
});
