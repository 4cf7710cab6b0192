import { exchange, project } from "../../../../../../test/pages/agents/records.ts";
import { bridge, openAgentsView, reloadAgentsView } from "../../../../../../test/pages/agents/view.ts";
import { assert, person, test, until } from "../../../../../../test/pages/harness.ts";
import { attachFile } from "../../composer/files/attaching.ts";
import { chat, chatButton, find, messageBox } from "../../sidebar/sidebar.fixture.ts";
import { AGENTS_MODE } from "../frame.ts";
import { focusedPane } from "../panes.ts";
import { state } from "../state.ts";
import { cursorFreeAfterAnswer, drafts, readComposer, replaceDraft, storePaste } from "./message-box.ts";
import { openChat } from "./open-chat.ts";

const held = () => readComposer(focusedPane());

const scene = () => ({
  projects: [project("shop")],
  chats: [chat("Cart", 9, { messages: exchange("Why?", "Because.") }), chat("Search", 1)],
});
const storedDrafts = () => Object.keys(localStorage).filter((key) => key.startsWith("tamsel-composer-draft"));

test("half-written words stay with their chat over a switch and a new start", async () => {
  await openAgentsView({ ...scene(), open: "Cart" });
  await person.type("Empty the cart wh");
  replaceDraft(state.activeChatId!, {
    ...held(),
    attachments: [{ path: "/tmp/cart.png", name: "cart.png" }],
  });
  await person.click(chatButton("Search"));
  assert.deepEqual([messageBox().value, held().attachments], ["", []]);
  await person.type("Rank by");
  await person.click(chatButton("Cart"));
  await person.type("en paid");
  assert.deepEqual([messageBox().value, held().attachments.length], ["Empty the cart when paid", 1]);

  await reloadAgentsView();
  assert.equal(messageBox().value, "Empty the cart when paid");
  await person.click(chatButton("Search"));
  assert.equal(messageBox().value, "Rank by");
});

test("a long paste in a draft is still the whole text after a new start", async () => {
  await openAgentsView({ ...scene(), open: "Cart" });
  const held = {
    token: "[Pasted text #1 +300 lines]",
    text: "line\n".repeat(300),
    name: "line.txt",
    path: "",
  };
  replaceDraft("Cart", { text: `See ${held.token}`, attachments: [], pastes: [held] });
  storePaste(Object.assign(held, { path: "/agent-pastes/1" }));
  const content = held.text;
  bridge.answer("previewReadFile", () => ({ ok: true, content }) as never);

  await reloadAgentsView();
  await until(() => readComposer(focusedPane()).pastes[0]?.text === content);
  await person.press("Enter");
  await until(() => bridge.turns.has("Cart"));
  assert.match(JSON.stringify(bridge.calls("chatSend")), /#1 \+300 lines, file: \/agent-pastes\/1\]/);
  assert.equal(
    Object.keys(localStorage).find((key) => key.startsWith("tamsel-composer-pastes")),
    undefined,
  );
});

test("an attached file is still there after a new start, under its own name, and the agent gets both", async () => {
  await openAgentsView({ ...scene(), open: "Cart" });
  const path = "/home/ada/Téléchargements/отчёт.md";
  bridge.answer("pickFile", () => ({ ok: true, path, paths: [path] }));
  bridge.answer("stageDroppedPath", () => ({ ok: true, path: "/tmp/drops/1-.md" }));
  await attachFile(focusedPane());

  await reloadAgentsView();
  const tile = () => document.querySelector<HTMLElement>("#agentAttachments .agent-tile__face");
  await until(() => tile());
  assert.deepEqual([tile()?.dataset.tip, tile()?.textContent], [path, "отчёт.md MD"]);
  await person.type("Shorten it");
  await person.press("Enter");
  await until(() => bridge.turns.has("Cart"));
  const [{ text, attachments }] = bridge.calls("chatSend")[0]!;
  assert.match(text, /^\/tmp\/drops\/1-\.md .*\/home\/ada\/Téléchargements\/отчёт\.md.*\n\nShorten it$/);
  assert.equal(attachments?.[0]?.path, path);
});

test("words that were sent, and mere spaces, leave no draft behind", async () => {
  await openAgentsView({ ...scene(), open: "Cart" });
  await person.type("Go on");
  assert.equal(storedDrafts().length, 1);
  await person.press("Enter");
  await until(() => bridge.turns.has("Cart"));
  await person.click(chatButton("Search"));
  await person.type("  ");
  await person.click(chatButton("Cart"));
  assert.deepEqual([messageBox().value, storedDrafts(), drafts.byChat.size], ["", [], 0]);
});

test("opening the chat on screen again leaves the box alone", async () => {
  await openAgentsView({ ...scene(), open: "Cart" });
  await person.type("  ");
  await openChat("Cart");
  assert.equal(messageBox().value, "  ");
});

test("a chat counts as read from the click on, and is marked only when something came", async () => {
  await openAgentsView(scene());
  const face = () => chatButton("Cart").querySelector<HTMLElement>(".t-agent-icon")!.dataset.state;
  assert.equal(face(), "unread");
  bridge.hold("chatMarkRead");
  await openChat("Cart");
  assert.equal(face(), "idle");
  await openChat("Search");
  await openChat("Cart");
  assert.deepEqual(
    bridge.calls("chatMarkRead").map(([{ repoPath, chatId }]) => [repoPath, chatId]),
    [["/work/shop", "Cart"]],
  );
});

test("an answer takes the caret neither from the keyboard's work nor for another chat or screen", async () => {
  await openAgentsView({ ...scene(), open: "Cart" });
  await person.press("Tab");
  assert.equal(document.activeElement?.id, "agentSkipToChat");
  assert.equal(cursorFreeAfterAnswer("Cart"), false);
  await person.press("Enter");
  const reading = document.activeElement as HTMLElement;
  assert.ok(find("#agentChatScroll").contains(reading));
  assert.equal(cursorFreeAfterAnswer("Cart"), false);
  reading.blur();
  assert.deepEqual([cursorFreeAfterAnswer("Cart"), cursorFreeAfterAnswer("Search")], [true, false]);

  await person.click(find("#agentListTab-current"));
  await person.press("Tab");
  assert.equal(document.activeElement, chatButton("Search"));
  assert.equal(cursorFreeAfterAnswer("Cart"), false);

  chatButton("Search").blur();
  document.body.classList.remove(AGENTS_MODE);
  assert.equal(cursorFreeAfterAnswer("Cart"), false);
  await openChat("Search");
  assert.notEqual(document.activeElement, messageBox());
});
