import { assertAccessible } from "../../../../test/pages/accessibility.ts";
import { chatRecord, closing, project, said, tool, user } from "../../../../test/pages/agents/records.ts";
import { bridge, openAgentsView } from "../../../../test/pages/agents/view.ts";
import { assert, person, picture, test, until } from "../../../../test/pages/harness.ts";
import type { ChatMessage } from "../../../common/contract/records/chat-message.ts";
import { dialog } from "../../design/dialog.ts";
import { menu } from "../../design/menu.ts";
import { one } from "../../design/page.fixture.ts";
import { all, ask, atRest, exchanges, openWith } from "./conversation/conversation.fixture.ts";
import { focusComposer } from "./model/chats/message-box.ts";
import { chat, row } from "./sidebar/sidebar.fixture.ts";
import { approval, QUESTIONS } from "./turns/approval/approval.fixture.ts";
import { EVERY_KIND } from "./turns/every-kind.fixture.ts";
import { LONG_ANSWER } from "./turns/markdown/samples.fixture.ts";

/** The chat holds this answer twice, so that ids which must be unique on the page would be found twice. */
const ANSWER = `${LONG_ANSWER}\n\n#\n\n## `;

async function openFullView(): Promise<void> {
  const messages = [
    ...EVERY_KIND,
    user("Why?"),
    said(ANSWER),
    closing(),
    user("Again"),
    said(ANSWER),
    closing(),
  ];
  await openAgentsView({
    projects: [project("shop", { workspaces: [row("checkout")] }), project("blog")],
    chats: [
      chatRecord({ id: "full", agentName: "Checkout totals", messages, fast: true }),
      chat("Release checklist", 3000, { bookmarked: true, pinned: true }),
      chat("Search ranking", 4, { messages: [said("Done.")] }),
      chat("Address form", 1, { worktreeId: "checkout" }),
    ],
    open: "full",
    switches: { agentApprovalPicker: true, agentModePicker: true },
  });
  bridge.begin("Address form");
  await atRest();
}

test("the welcome is accessible", async () => {
  await openAgentsView();
  await assertAccessible("the welcome");
});

test("a full chat is accessible, with its folds open and requests waiting", async () => {
  // The window is this high because colours are judged only on screen.
  await person.resize(1100, 8000);
  await openFullView();
  for (let depth = 0; depth < 2; depth++)
    for (const toggle of all("details:not([open]) > summary, .agent-tool-head[aria-expanded=false]"))
      toggle.click();
  const turn = await ask("full");
  for (const message of [tool("Bash", "npm test"), approval(), approval(QUESTIONS)]) turn.save(message);
  await atRest();
  await picture("full-chat");
  await assertAccessible("a full chat");
  await person.resize(1000, 700);
});

test("the menus and dialogs are accessible", async () => {
  const press = (selector: string) => () => person.click(one(selector));
  const popups = {
    "the model menu": press("#agentModelBtn"),
    "the model list": () => person.type("/model\n"),
    "the mode menu": press("#agentModeBtn"),
    "the approval menu": press("#agentApprovalBtn"),
    "a chat's menu": () =>
      person.click(one('#agentNavList [data-chat-id="Search ranking"]'), { button: "right" }),
    "the question before a chat is deleted": () => one("#agentNavList .agent-row-delete").click(),
    "the new project": press("#agentNewSpaceBtn"),
  };
  for (const [name, open] of Object.entries(popups)) {
    await openAgentsView({
      projects: [project("shop")],
      chats: [chat("Search ranking", 4, { messages: [said("Done.")] })],
      open: "Search ranking",
      switches: { agentApprovalPicker: true, agentModePicker: true },
    });
    focusComposer();
    await open();
    await until(() => menu.element() || dialog.isOpen(), name);
    await assertAccessible(name);
    menu.close(true);
    dialog.close(true);
  }
});

test("a divider tells its size and its range, also before anybody has moved it", async () => {
  await openAgentsView();
  for (const [divider, size] of [
    [one("#agentNavResizer"), one(".agent-nav-pane").offsetWidth],
    [one("#agentPaneRule"), one(".agent-pane-section").offsetHeight],
  ] as const) {
    await until(() => divider.ariaValueNow === String(size), `${divider.id} tells ${size}`);
    assert.ok(Number(divider.ariaValueMin) <= size && size <= Number(divider.ariaValueMax));
  }
});

test("from the message box, the page keys scroll the conversation, and one Tab offers the way to the newest exchange", async () => {
  const answer = "See [one](https://a.example), [two](https://b.example) and [three](https://c.example).";
  const files = [{ path: "cart.ts", status: "modified" as const, added: 1, removed: 1 }];
  const changes = { source: "git" as const, added: 1, removed: 1, count: 1, files };
  const review: ChatMessage = { ...said("Well done."), kind: "review" };
  await openWith([...exchanges(8), user("And now?"), said(answer), closing({ changes }), review]);
  const [scroller, box] = [one("#agentChatScroll"), one<HTMLTextAreaElement>("#agentComposerInput")];
  const end = scroller.scrollTop;
  focusComposer();
  await person.type("Half a thought");

  await person.press("PageUp");
  await atRest();
  const step = end - scroller.scrollTop;
  assert.ok(step > scroller.clientHeight / 2 && step < scroller.clientHeight, `a page is ${step} pixels`);
  assert.deepEqual([document.activeElement, box.selectionStart], [box, box.value.length]);
  assert.equal(one("#agentJumpLatest").hidden, false);
  await person.press("PageDown");
  await until(() => one("#agentJumpLatest").hidden, "the view follows again");

  // After a click further up, the caret is behind the typed words, and a key such as Home doesn't scroll.
  const clickFurtherUp = async () => {
    await person.click(all(".agent-question").at(-1)!);
    await until(() => document.activeElement === box);
  };
  await clickFurtherUp();
  await person.type(" more");
  assert.equal(box.value, "Half a thought more");
  await person.click(one("#agentNavList"));
  await until(() => document.activeElement !== box);
  await person.type(" words");
  assert.equal(box.value, "Half a thought more words");
  await clickFurtherUp();
  const place = scroller.scrollTop;
  await person.press("Home");
  await atRest();
  assert.equal(scroller.scrollTop, place);

  scroller.scrollTop = 0;
  await person.press("Tab");
  await picture("skip-link");
  await person.press("Enter");
  assert.equal(document.activeElement?.ariaLabelledByElements?.[0]?.textContent, "See one, two and three.");
  await assertAccessible("the end of the newest words");
  await picture("newest-exchange");
  for (const _ of "12") await person.press("Tab");
  assert.equal(document.activeElement?.textContent, "Open diff");
  assert.equal(one("#agentJumpLatest").hidden, true);
});
