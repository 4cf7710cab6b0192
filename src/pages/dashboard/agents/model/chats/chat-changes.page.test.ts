import { project } from "../../../../../../test/pages/agents/records.ts";
import { bridge, openAgentsView, toastText } from "../../../../../../test/pages/agents/view.ts";
import { assert, person, test, until } from "../../../../../../test/pages/harness.ts";
import { chat, chatButton, find, linesOf, messageBox } from "../../sidebar/sidebar.fixture.ts";
import { popupIsOpen } from "../popups.ts";
import { state } from "../state.ts";
import { draftOf } from "./message-box.ts";

const lines = () => linesOf("agentNavList");
const isAsking = () => document.activeElement?.matches(".t-dialog button");
const open = () =>
  openAgentsView({
    projects: [project("shop")],
    chats: [
      chat("Search", 1),
      chat("Cart", 30),
      chat("Old", 60, { agentName: "Untitled", title: "Please tidy imports" }),
    ],
    open: "Cart",
  });

async function pressOnRow(chatId: string, label: string): Promise<void> {
  await person.move(chatButton(chatId));
  await person.click(find(`#agentNavList [aria-label="${label}"]`));
}

async function choose(label: string): Promise<void> {
  const control = () =>
    [...document.querySelectorAll(".t-menu__item, .t-dialog button")].find(
      (each) => each.textContent === label,
    );
  await until(control);
  await Promise.allSettled(
    document
      .querySelector(".t-menu, .t-dialog")!
      .getAnimations()
      .map((each) => each.finished),
  );
  await person.click(control()!);
  await until(() => !document.querySelector(".t-menu, .t-scrim"));
}

test("a star takes its chat to the top and back, without opening it", async () => {
  await open();
  await pressOnRow("Old", "Bookmark tidy imports");
  await until(() => lines()[0] === "tidy imports");
  assert.deepEqual([bridge.chats.get("Old")?.bookmarked, state.activeChatId], [true, "Cart"]);

  chatButton("Old").focus();
  await person.press("ArrowRight");
  await person.press("ArrowRight");
  assert.deepEqual(
    [document.activeElement?.ariaLabel, document.activeElement?.ariaPressed],
    ["Remove bookmark from tidy imports", "true"],
  );
  await person.press(" ");
  await until(() => lines()[2] === "tidy imports");
  assert.equal(document.activeElement?.ariaLabel, "Bookmark tidy imports");
});

test("the star of a chat that was deleted elsewhere says so, and the row goes", async () => {
  await open();
  bridge.chats.delete("Search");
  await pressOnRow("Search", "Bookmark Search");
  await until(() => !lines().includes("Search"));
  assert.equal(toastText(), "That chat is gone.");
});

test("neither Return nor Escape deletes; Delete does, with the draft, and the next chat opens", async () => {
  await open();
  await person.type("Half a thought");
  for (const key of ["Enter", "Escape"]) {
    await pressOnRow("Cart", "Delete Cart");
    await until(isAsking);
    assert.equal(find(".t-dialog__title").textContent, 'Delete "Cart"?');
    await person.press(key);
    await until(() => !document.querySelector(".t-scrim"));
  }
  assert.deepEqual(bridge.calls("chatDelete"), []);

  await pressOnRow("Cart", "Delete Cart");
  await choose("Delete");
  await until(() => state.activeChatId === "Search" && !lines().includes("Cart"));
  assert.deepEqual([bridge.chats.has("Cart"), messageBox().value, draftOf("Cart").text], [false, "", ""]);
});

test("a chat that could not be deleted says why and keeps its draft", async () => {
  await open();
  await person.type("Half a thought");
  bridge.answer("chatDelete", () => ({ ok: false, error: "The folder is read-only." }));
  await pressOnRow("Cart", "Delete Cart");
  await choose("Delete");
  await until(() => toastText() === "The folder is read-only.");
  assert.deepEqual([lines().includes("Cart"), messageBox().value], [true, "Half a thought"]);
});

test("deleting by keyboard leaves the focus on the next row", async () => {
  await open();
  chatButton("Search").focus();
  for (const key of ["ArrowRight", "Enter"]) await person.press(key);
  await until(isAsking);
  for (const key of ["Shift+Tab", "Enter"]) await person.press(key);
  await until(() => !lines().includes("Search") && document.activeElement === chatButton("Cart"));
});

test("the menu pins a chat among the projects, and the keyboard unpins it", async () => {
  await open();
  await person.click(chatButton("Search"), { button: "right" });
  await choose("Pin");
  await until(() => toastText() === "Search pinned.");
  assert.deepEqual(linesOf("agentSpacesList"), ["Search", "# Projects", "shop", "Default"]);

  find("#agentSpacesList .agent-list-item").focus();
  await person.press("Shift+F10");
  await until(popupIsOpen);
  await person.type("u");
  await person.press("Enter");
  await until(() => toastText() === "Search unpinned.");
  assert.deepEqual(linesOf("agentSpacesList"), ["shop", "Default"]);
});

test("the menu copies a chat's summary, and says why there is none", async () => {
  await open();
  bridge.answer("chatExport", ({ mode }) => ({ ok: true, text: mode }));
  await person.click(chatButton("Search"), { button: "right" });
  await choose("Copy summary by Claude");
  await until(() => toastText() === "Summary copied.");
  assert.deepEqual(bridge.calls("copyText"), [["summary"]]);

  bridge.answer("chatExport", () => ({ ok: false, error: "Claude is signed out." }));
  await person.click(chatButton("Search"), { button: "right" });
  await choose("Copy summary by Claude");
  await until(() => toastText() === "Claude is signed out.");
});

test("a name is edited in place while the list holds still, and only a changed one is saved", async () => {
  await open();
  const begin = async () => {
    await person.click(chatButton("Old"), { button: "right" });
    await choose("Rename");
    await until(() => document.activeElement?.ariaLabel === "Agent name");
  };
  await begin();
  await person.press("Enter");
  await begin();
  await person.type("Dropped");
  await person.press("Escape");
  assert.deepEqual([bridge.calls("chatRename"), document.activeElement], [[], chatButton("Old")]);

  await begin();
  await person.type(" Imports ");
  bridge.begin("Cart").end("Done.");
  await until(() => state.chats[0]?.id === "Cart");
  assert.equal(lines()[0], "Search");
  await person.click(messageBox());
  await until(() => lines().join() === "Cart,Search,Imports");
  assert.equal(bridge.chats.get("Old")?.agentName, "Imports");
});

test("what is typed right after a chat was deleted goes into the next one, however long the lists take", async () => {
  await open();
  const listAll = bridge.hold("chatList");
  await pressOnRow("Cart", "Delete Cart");
  await choose("Delete");
  await until(() => !lines().includes("Cart"));
  await person.type("next task");
  const next = state.activeChatId!;
  listAll();
  await person.press("Enter");
  await until(() => bridge.calls("chatSend").length > 0);
  const [{ chatId, text }] = bridge.calls("chatSend")[0]!;
  assert.deepEqual([chatId === next, next === "Cart", text], [true, false, "next task"]);
});
