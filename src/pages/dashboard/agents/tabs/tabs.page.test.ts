import { assertAccessible } from "../../../../../test/pages/accessibility.ts";
import { bridge, reloadAgentsView, toastText } from "../../../../../test/pages/agents/view.ts";
import { assert, frame, person, picture, test, until } from "../../../../../test/pages/harness.ts";
import type { ChatRecord } from "../../../../common/contract/records/chat.ts";
import { dialog } from "../../../design/dialog.ts";
import { one } from "../../../design/page.fixture.ts";
import { TEXT_SIZE_CHANGE } from "../../../shared/text-sizes.ts";
import { closeTab } from "../model/chats/close-tabs.ts";
import { state } from "../model/state.ts";
import { followArrowKeys } from "./arrow-keys.ts";
import {
  all,
  chatNamed,
  deleted,
  menuItems,
  opens,
  openTabMenu,
  openTabs,
  pickFromMenu,
  strip,
  stripBecomes,
  tab,
} from "./tabs.fixture.ts";

const blank = (more: Partial<ChatRecord> = {}) =>
  chatNamed("z", { agentName: "Untitled", messages: [], ...more });

test("Ctrl+W closes the open tab and opens a neighbour, and Ctrl+Shift+T brings tabs back, the last first", async () => {
  await openTabs("abc", "b");
  for (const [keys, wanted] of [
    ["Control+W", "aC"],
    ["Control+W", "A"],
    ["Control+W", ""],
    ["Control+Shift+T", "A"],
    ["Control+Shift+T", "aC"],
  ] as const) {
    await person.press(keys);
    await stripBecomes(wanted);
  }
  assert.deepEqual([deleted(), bridge.calls("chatStop")[0]![0].closeTab], [[], true]);
  await reloadAgentsView();
  assert.equal(strip(), "aC");
  await person.press("Control+Shift+T");
  await person.press("Control+Shift+T");
  await until(() => toastText() === "No closed tabs in this project.");
});

test("a closed tab's chat is deleted only when it holds nothing", async () => {
  const variable = { name: "KEY", secret: true, value: "" };
  const holdings: Record<string, () => unknown> = {
    draft: () => person.type("half a thought"),
    notes: () => Object.assign(bridge.chats.get("z")!, { notes: "remember" }),
    "a message from another window": () =>
      Object.assign(bridge.chats.get("z")!, { messages: chatNamed("a").messages }),
    variable: () => bridge.answer("envList", () => ({ ok: true, vars: [variable] })),
    "unknown variables": () => bridge.answer("envList", () => ({ ok: false, error: "No." })),
    nothing() {},
  };
  for (const [what, hold] of Object.entries(holdings)) {
    await openTabs("a", "z", { chats: [blank()] });
    await hold();
    await closeTab("z");
    await stripBecomes("A");
    assert.deepEqual(deleted(), what === "nothing" ? ["z"] : [], what);
  }
});

test("the menu closes several tabs, and one whose agent can't be let go stays and opens", async () => {
  await openTabs("abcde", "e");
  await openTabMenu("a");
  const disabled = menuItems().filter((item) => item.ariaDisabled);
  assert.deepEqual(
    disabled.map((item) => item.textContent),
    ["Close left tabs"],
  );
  await person.press("Escape");
  await pickFromMenu("c", "Close right tabs");
  await stripBecomes("abC");

  bridge.answer("chatStop", ({ chatId }) =>
    chatId === "a" ? { ok: false, error: "Stuck." } : { ok: true, stopped: false },
  );
  await pickFromMenu("b", "Close all tabs");
  await stripBecomes("A");
  assert.equal(toastText(), "Stuck.");
});

test("digits and the bound buttons and keys reach tabs, unless a dialog is open", async () => {
  const chord = { kind: "key", code: "KeyK", ctrl: true };
  await openTabs("abc", "a", { stored: { tamsel_agent_chat_navigation: JSON.stringify({ next: chord }) } });
  const back = () => person.click(one("#agentChatScroll"), { button: "back" });
  const chordEvent = () =>
    new KeyboardEvent("keydown", { code: "KeyK", key: "k", ctrlKey: true, bubbles: true });
  for (const [act, wanted] of [
    [() => person.press("Control+2"), "b"],
    [() => person.press("Control+5"), "b"],
    [() => person.press("Control+9"), "c"],
    [() => document.body.dispatchEvent(chordEvent()), "a"],
    [back, "c"],
    [back, "b"],
  ] as const) {
    await act();
    assert.equal(state.activeChatId, wanted, String(act));
  }
  dialog.open({ title: "Sure?" });
  for (const key of "1w") window.dispatchEvent(new KeyboardEvent("keydown", { key, ctrlKey: true }));
  dialog.close(true);
  assert.deepEqual([state.activeChatId, bridge.calls("chatStop")], ["b", []]);
});

test("an arrow key that macOS would keep is asked for only while it can open a tab, and then does", async () => {
  const previous = { kind: "key", code: "ArrowLeft", ctrl: true };
  await openTabs("abc", "b", { stored: { tamsel_agent_chat_navigation: JSON.stringify({ previous }) } });
  const isAskedFor = () => bridge.calls("syncChatNavigation").at(-1)?.[0].enabled;
  followArrowKeys();
  await until(() => isAskedFor() === true);
  bridge.push("onChatNavigationKey", { code: "ArrowLeft" });
  assert.equal(state.activeChatId, "a");
  dialog.open({ title: "Sure?" });
  await until(() => isAskedFor() === false).finally(() => dialog.close(true));
});

test("a double click renames a tab, and neither news nor a tab key takes the field away", async () => {
  await openTabs("ab");
  await person.click(tab("b"), { count: 2 });
  await person.type("Check");
  bridge.begin("a").end("Done.");
  await person.press("Control+1");
  await frame();
  await person.type("out");
  await person.press("Enter");
  await until(() => tab("b").textContent === "Checkout");
  assert.deepEqual([strip(), bridge.chats.get("b")!.agentName], ["aB", "Checkout"]);
});

test("a dragged order outlasts a restart, and a reopened tab goes to the end", async () => {
  await openTabs("abc");
  // The open tab loses its dot, and the others move up.
  await until(
    () =>
      !document.querySelector(".active.has-status") &&
      one("#agentTabs").getAnimations({ subtree: true }).length === 0,
  );
  const { left, top } = tab("a").getBoundingClientRect();
  await person.drag(tab("c"), { x: left + 4, y: top + 10 });
  await stripBecomes("cAb");
  await reloadAgentsView();
  assert.equal(strip(), "cAb");
  await closeTab("c");
  await person.press("Control+Shift+T");
  await stripBecomes("abC");
});

test("a tab shows its loader while its chat works, and then a dot until the answer is seen", async () => {
  await openTabs("ab");
  const before = tab("b");
  const turn = bridge.begin("b");
  turn.stream("Working");
  await until(() => tab("b").ariaDescription === "Answering now");
  const moving = () => tab("b").querySelector(".agent-tab-working")!.getAnimations({ subtree: true }).length;
  assert.equal(moving(), 1);
  await picture("tabs-working");
  await assertAccessible("tabs");
  turn.end("All done.");
  await until(() => tab("b").ariaDescription === "Last answer complete");
  assert.equal(moving(), 0);
  await person.click(tab("b"));
  await until(() => tab("b").ariaDescription === null);
  assert.ok(tab("b") === before);
});

test("tabs that don't fit scroll, with the open one and the + in sight", async () => {
  await openTabs("abcdefghijklmnopqrstuvwx");
  await person.press("Control+9");
  const scroller = one(".agent-tab-scroller");
  await until(() => tab("x").getBoundingClientRect().right <= scroller.getBoundingClientRect().right + 1);
  assert.ok(one("#agentNewTab").getBoundingClientRect().right <= innerWidth);
  assert.deepEqual(
    [..."hix"].map((id) => tab(id).dataset.tip!.slice(22)),
    [" (Ctrl+8)", "", " (Ctrl+9)"],
  );
  await picture("tabs-overflowing");
  const { scrollLeft } = scroller;
  await person.click(one('[aria-label="Scroll chats left"]'));
  assert.ok(scroller.scrollLeft < scrollLeft);
});

test("a long name is cut in its middle, also when the text size was changed on another screen", async () => {
  await openTabs("a", "a", { chats: [chatNamed("b", { agentName: "The long catalogue of everything" })] });
  const label = () => tab("b").querySelector(".agent-tab-label")!.textContent;
  await until(() => label().includes("…"));
  document.querySelector("main")!.hidden = true;
  window.dispatchEvent(new Event(TEXT_SIZE_CHANGE));
  await frame();
  await frame();
  document.querySelector("main")!.hidden = false;
  await until(() => label().includes("…"));
});

test("a fork stands after its source with that as its context, and says so only when it was stored", async () => {
  await openTabs("ab");
  await person.press("Control+F");
  await until(() => toastText() === "New chat, carrying the one you forked from as context.");
  await until(() => all(".agent-tab")[1]?.textContent === "Chat a fork");
  const fork = state.activeChatId!;
  assert.deepEqual(bridge.chats.get(fork)!.contextChatIds, ["a"]);

  await person.press("Control+F");
  await until(() => all(".agent-tab")[2]?.textContent === "Chat a fork fork");
  const second = bridge.chats.get(state.activeChatId!)!;
  await until(() => second.contextChatIds.length === 2, "it also knows what its source was told");
  assert.deepEqual(second.contextChatIds, ["a", fork]);
  await pickFromMenu("a", "Fork");
  await until(() => tab(state.activeChatId!).textContent === "Chat a fork 2");

  bridge.answer("chatSetContext", () => ({ ok: false }));
  const theirs = { cwd: "/elsewhere", worktreeId: "row" };
  // The next draw takes the tab away, since it is a worktree's by then.
  await openTabMenu("b");
  Object.assign(state.chats.find(({ id }) => id === "b")!, theirs);
  const allows = { approvalLevel: "ask", mode: "planner", threadLogin: "work" };
  Object.assign(bridge.chats.get("b")!, { ...theirs, ...allows });
  await person.click(menuItems().find((item) => item.textContent.startsWith("Fork"))!);
  await until(() => toastText() === "The new chat could not be given the old one as context.");
  const { approvalLevel, mode, accountId, cwd, worktreeId, repoPath } = bridge.chats.get(
    state.activeChatId!,
  )!;
  assert.deepEqual([cwd, worktreeId], [repoPath, ""], "in no folder that is not the project's");
  assert.deepEqual([approvalLevel, mode], ["ask", "planner"], "allowed no more than its source");
  assert.equal(accountId, "work", "on the login that heard the talk");
});

test("the switcher walks the chats last looked at while the key is held", async () => {
  await openTabs("abc", "c");
  for (const id of "ba") await person.click(tab(id));
  const step = (dir = 1) => bridge.push("onChatSwitch", "step", { dir, held: true });
  const marked = () =>
    document.querySelector("[role=option][aria-selected=true] .agent-switcher-name")?.textContent;

  step();
  bridge.push("onChatSwitch", "release", {});
  await opens("b");
  step();
  step();
  await until(() => marked() === "Chat c");
  await picture("switcher");
  await assertAccessible("the switcher");
  bridge.push("onChatSwitch", "cancel", {});
  assert.deepEqual([state.activeChatId, marked()], ["b", undefined]);
  step(-1);
  bridge.push("onChatSwitch", "release", {});
  await opens("c");

  await openTabs("a");
  step();
  assert.deepEqual(
    [toastText(), bridge.calls("chatSwitchDone").length],
    ["This is your only chat so far.", 1],
  );
});
