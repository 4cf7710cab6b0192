import { assertAccessible } from "../../../../../test/pages/accessibility.ts";
import { bridge, reloadAgentsView, toastText } from "../../../../../test/pages/agents/view.ts";
import { assert, frame, person, picture, test, until } from "../../../../../test/pages/harness.ts";
import { one } from "../../../design/page.fixture.ts";
import { removeChat } from "../model/chats/chat-changes.ts";
import { messageBox, replaceDraft } from "../model/chats/message-box.ts";
import { openInSplit } from "../model/chats/split.ts";
import { paneForChat, paneSlots } from "../model/panes.ts";
import { all, menuItems, openTabMenu, openTabs, pickFromMenu, strip, tab } from "../tabs/tabs.fixture.ts";
import { approval } from "../turns/approval/approval.fixture.ts";
import { splitGrid } from "./grid.ts";

/** The panes' chats in order, the focused one in capitals. */
const panes = () =>
  paneSlots.panes.map(({ chatId, isFocused }) => (isFocused ? chatId?.toUpperCase() : chatId)).join("");
const panesBecome = (wanted: string) => until(() => panes() === wanted, `the panes ${wanted}`);
const box = (id: string) => messageBox(paneForChat(id)!);

async function openSplit(letters: string): Promise<void> {
  await person.resize(1440, 900);
  await openTabs("abcde", letters[0]);
  for (const id of letters.slice(1)) await openInSplit(id);
  await frame();
}

test("columns wrap into rows where a pane would be too narrow, and the last pane fills its row", () => {
  const cases = [
    [2, 704, 2, 1],
    [2, 703, 1, 1],
    [3, 1052, 3, 1],
    [3, 716, 2, 2],
    [4, 3000, 2, 1],
    [1, 200, 1, 1],
  ] as const;
  for (const [count, width, ...wanted] of cases) {
    const { cols, lastSpan } = splitGrid(count, width);
    assert.deepEqual([cols, lastSpan], wanted, `${count} in ${width}`);
  }
});

test("with four chats at work, typing and Escape reach only the focused pane", async () => {
  await openSplit("abcd");
  for (const id of "abcd") bridge.begin(id).stream(`Words of ${id}`);
  await until(() => [..."abcd"].every((id) => paneForChat(id)!.root.textContent.includes(`Words of ${id}`)));
  await person.click(paneForChat("b")!.part("agentChatScroll"));
  await person.type("for b");
  await person.press("Control+Alt+ArrowLeft");
  await person.press("Control+Alt+ArrowLeft");
  await person.type("for d");
  assert.deepEqual(
    [..."abcd"].map((id) => box(id).value),
    ["", "for b", "", "for d"],
  );
  await picture("split-four");
  await assertAccessible("four panes");
  await person.press("Escape");
  assert.deepEqual(
    bridge.calls("chatStop").map(([{ chatId }]) => chatId),
    ["d"],
  );
  for (const id of "abc") bridge.turns.get(id)!.end("Done.");
});

test("a request in another pane takes neither the caret nor a key, and one click answers it for its own chat", async () => {
  await openSplit("ab");
  const turn = bridge.begin("a");
  turn.save(approval());
  const allow = () => all(".agent-approval button").find((button) => button.textContent === "Allow");
  await until(allow);
  await person.press("Enter");
  await person.press("Escape");
  assert.deepEqual([panes(), bridge.calls("chatApproval"), bridge.calls("chatStop")], ["aB", [], []]);
  await person.click(allow()!);
  await until(() => bridge.calls("chatApproval").length > 0);
  assert.deepEqual([panes(), bridge.calls("chatApproval")[0]![0].chatId], ["Ab", "a"]);
  turn.end("Done.");
});

test("in a low pane a long draft with files leaves room for the chat, and stays in its pane", async () => {
  await openSplit("ab");
  await person.resize(720, 700);
  const attachments = ["one.txt", "two.txt"].map((name) => ({ path: `/tmp/${name}`, name }));
  replaceDraft("a", { text: "a line\n".repeat(20), attachments, pastes: [] });
  await frame();
  const pane = paneForChat("a")!;
  const bottomOf = (element: HTMLElement) => element.getBoundingClientRect().bottom;
  await picture("split-low");
  assert.ok(pane.part("agentChatScroll").clientHeight > 60);
  assert.ok(bottomOf(pane.part("agentComposer")) <= bottomOf(pane.root));
});

test("closing a pane, the focused one too, leaves its tab and its draft", async () => {
  await openSplit("abc");
  for (const id of "cab") {
    await person.click(box(id));
    await person.type(`draft ${id}`);
  }
  await person.press("Control+W");
  assert.deepEqual([panes(), document.activeElement === box("c")], ["aC", true]);
  await person.click(paneForChat("a")!.part("agentPaneClose"));
  await frame();
  assert.deepEqual([panes(), strip(), one("#agentSplit").className], ["C", "abCde", ""]);
  for (const id of "abc") {
    await person.click(tab(id));
    assert.equal(box(id).value, `draft ${id}`);
  }
});

test("a chat is never shown twice, and its pane goes with its tab or with the chat", async () => {
  await openSplit("abc");
  await person.click(tab("a"));
  assert.equal(panes(), "Abc");
  await pickFromMenu("b", "Close tab");
  await panesBecome("Ac");
  await removeChat("a");
  assert.equal(panes(), "C");
});

test("a chat that can't be read gets no pane, and the user is told", async () => {
  await openSplit("ab");
  bridge.answer("chatOpen", () => ({ ok: false, error: "That chat is gone." }));
  await openInSplit("c");
  assert.deepEqual([panes(), toastText()], ["aB", "That chat could not be opened."]);
});

test("a dragged chat gets a pane of its own, and with four open takes the place of the one under it", async () => {
  await openSplit("ab");
  await pickFromMenu("c", "Open in split view");
  await panesBecome("abC");
  await person.drag(one('[data-chat-id="d"]'), box("a"));
  await panesBecome("abcD");
  await openTabMenu("e");
  assert.deepEqual(
    [menuItems()[0]!.textContent, menuItems()[0]!.ariaDisabled],
    ["Split view holds 4 chats", "true"],
  );
  await person.press("Escape");
  await person.drag(tab("e"), paneForChat("b")!.root);
  await panesBecome("aEcd");
  assert.deepEqual([box("a").value, document.getElementById("agentSplitDrop")], ["", null]);
});

test("panes, their focus and their drafts come back after a restart, without a chat that is gone", async () => {
  await openSplit("cabd");
  await person.click(box("a"));
  await person.type("still here");
  await frame();
  bridge.chats.delete("b");
  await reloadAgentsView();
  assert.deepEqual([panes(), box("a").value, box("c").value], ["cAd", "still here", ""]);
  assert.match(paneForChat("d")!.root.textContent, /Answer of d/);
  await person.resize(720, 700);
  await until(() => paneForChat("c")!.root.offsetLeft === paneForChat("a")!.root.offsetLeft);
  const bottomOf = (selector: string) => one(`.is-focused ${selector}`).getBoundingClientRect().bottom;
  const ends = [
    bottomOf(".agent-chat-tools > :last-child"),
    bottomOf(".agent-chat-tools"),
    bottomOf(".agent-chat-stage"),
  ];
  assert.deepEqual(
    ends.toSorted((one, other) => one - other),
    ends,
    "the chat's tools lie on their column, and that above the message box",
  );
  await picture("split-narrow");

  await person.resize(1440, 700);
  await person.click(box("d"));
  await person.resize(720, 700);
  const bottom = () => box("d").getBoundingClientRect().bottom;
  await until(() => bottom() < innerHeight, "the pane in use stays in sight");
});
