import { assertAccessible } from "../../../../../../test/pages/accessibility.ts";
import { project, said } from "../../../../../../test/pages/agents/records.ts";
import { bridge, openAgentsView } from "../../../../../../test/pages/agents/view.ts";
import { assert, frame, person, picture, test, until } from "../../../../../../test/pages/harness.ts";
import { refreshChats } from "../../model/chats/chat-list-loading.ts";
import { loaded } from "../../model/chats/loaded-chats.ts";
import { lookForTrouble } from "../../model/chats/lost-chats.ts";
import { openChat } from "../../model/chats/open-chat.ts";
import { redraw } from "../../model/redraw.ts";
import { state } from "../../model/state.ts";
import { holdFitting } from "../list/fit-names.ts";
import { chat, chatButton, find, linesOf, messageBox, row } from "../sidebar.fixture.ts";

const lines = () => linesOf("agentNavList");
const scene = () => ({
  projects: [project("shop", { workspaces: [row("api")] }), project("blog")],
  chats: [
    chat("Lost", 1, { worktreeId: "removed" }),
    chat("Feed", 2, { repoPath: "/work/blog" }),
    chat("Routes", 3, { worktreeId: "api" }),
    chat("Search", 4),
    chat("Cart", 5, { bookmarked: true }),
  ],
});
const many = (count: number) => Array.from({ length: count }, (_, index) => chat(`Chat ${index}`, index));

function isInSight(button: HTMLElement): boolean {
  const { top, bottom } = button.getBoundingClientRect();
  const list = find("#agentNavList").getBoundingClientRect();
  return top >= list.top - 1 && bottom <= list.bottom + 1;
}

test("before the chats were read the list does not say that there are none", async () => {
  let release = () => {};
  const opening = openAgentsView({
    ...scene(),
    prepare() {
      release = bridge.hold("chatList");
    },
  });
  await until(() => bridge.calls("chatList").length > 0);
  redraw.lists();
  assert.deepEqual(
    [linesOf("agentSpacesList"), find("#agentNavList").textContent],
    [["shop", "blog", "Default"], ""],
  );
  release();
  await opening;
  assert.ok(lines().includes("Cart") && !find(".agent-nav-placeholder"));
});

test("the three views, reached by the keys of their tabs", async () => {
  await openAgentsView(scene());
  assert.deepEqual(lines(), [
    "# shop",
    "Cart",
    "Search",
    "# api",
    "Routes",
    "# Unavailable worktree",
    "Lost",
  ]);

  find("#agentListTab-current").focus();
  await person.press("End");
  assert.deepEqual(lines(), [
    "# shop",
    "Cart",
    "Search",
    "# shop / api",
    "Routes",
    "# blog",
    "Feed",
    "# shop / Unavailable worktree",
    "Lost",
  ]);
  await person.press("ArrowRight");
  assert.deepEqual([document.activeElement, state.agentListView], [find("#agentListTab-current"), "current"]);

  await person.press("ArrowRight");
  assert.equal(find("#agentNavList .agent-nav-empty").firstChild?.textContent, "No agents running");
  await person.press("Tab");
  await person.press("Enter");
  assert.equal(document.activeElement, find('#agentListTab-all[aria-selected="true"]'));
});

test("two projects of one folder show its chats twice, and leave no rows behind", async () => {
  const { chats } = scene();
  await openAgentsView({ projects: [project("shop"), project("linked", { path: "/work/shop" })], chats });
  await person.click(find("#agentListTab-all"));
  const shown = lines();
  assert.equal(shown.filter((line) => line === "Cart").length, 2);
  for (let drawings = 0; drawings < 3; drawings++) {
    redraw.lists();
    redraw.now();
  }
  assert.deepEqual(lines(), shown);
  await person.click(find("#agentListTab-active"));
  assert.deepEqual(lines(), []);
});

test("Active lists the turn begun last first, and a chat with only a job last", async () => {
  await openAgentsView(scene());
  await person.click(find("#agentListTab-active"));
  bridge.tell("Lost", { kind: "job-running", running: true });
  bridge.tell("Feed", { kind: "activity", startedAt: Date.now() - 2000 });
  bridge.tell("Routes", { kind: "activity", startedAt: Date.now() - 1000 });
  assert.deepEqual(
    [lines(), find("#agentListTab-active").textContent],
    [["Routes", "Feed", "Lost"], "Active (3)"],
  );
  assert.equal(chatButton("Routes").ariaLabel, "Routes, 3m, builder, working, shop / api");
});

test("a project that could not be read keeps its rows, is named, and can be tried again with the open chat", async () => {
  const cart = chat("Cart", 1, { messages: [said("Two apples.")] });
  await openAgentsView({ projects: [project("shop")], chats: [cart] });
  loaded.chatById.clear();
  bridge.answer("chatOpen", () => ({ ok: false, error: "No." }));
  await openChat("Cart");
  bridge.answer("chatList", () => ({ ok: false, error: "Its folder is away." }));
  await refreshChats();
  redraw.lists();
  assert.equal(
    find("#agentNavList .agent-nav-empty").firstChild?.textContent,
    "Could not refresh shop. Its folder is away.",
  );
  assert.ok(lines().includes("Cart"));

  bridge.reset();
  await person.click(find(".agent-list-action"));
  await until(() => !find("#agentNavList .agent-nav-empty"));
  await until(() => find("#agentChatMessages").textContent.includes("Two apples."));
});

test("a row keeps its element and the focus while its chat changes and moves", async () => {
  await openAgentsView({ projects: [project("shop")], chats: many(4), open: "Chat 1" });
  const button = chatButton("Chat 3");
  button.focus();
  const turn = bridge.begin("Chat 3");
  assert.equal(chatButton("Chat 3").ariaLabel, "Chat 3, 3m, builder, working");
  turn.end("Done.");
  await until(() => lines()[0] === "Chat 3" && button.ariaLabel === "Chat 3, now, builder, new reply");
  assert.equal(document.activeElement, button);

  bridge.begin("Chat 2").end("Done.");
  await until(() => lines()[0] === "Chat 2");
  assert.equal(document.activeElement, button);
});

test("a streamed word touches nothing in the sidebar", async () => {
  await openAgentsView({ projects: [project("shop")], chats: many(2), open: "Chat 0" });
  const turn = bridge.begin("Chat 0");
  let [words, changes] = [0, 0];
  const watcher = new MutationObserver((records) => {
    changes += records.length;
  });
  watcher.observe(find(".agent-nav-pane"), { subtree: true, childList: true, attributes: true });
  // The view's start and the turn's beginning still draw the sidebar during the first words.
  do {
    assert.ok(++words < 50, "every word changed the sidebar");
    changes = 0;
    turn.stream(`word${words} `);
    await until(() => find(".agents-view").textContent.includes(`word${words}`));
    await frame();
  } while (changes > 0);
  watcher.disconnect();
});

test("of a long list only what is in sight has elements, and scrolling shows the rest", async () => {
  await openAgentsView({ projects: [project("shop")], chats: many(400) });
  assert.ok(lines().length < 60, `${lines().length} lines`);
  const list = find("#agentNavList");
  list.scrollTop = list.scrollHeight;
  await until(() => chatButton("Chat 399") && isInSight(chatButton("Chat 399")));
  assert.ok(lines().length < 60);

  await openChat("Chat 200");
  assert.ok(isInSight(chatButton("Chat 200")), "a chat opened from elsewhere");
});

test("the arrow keys open one chat after the other, also from a row that was scrolled away", async () => {
  await openAgentsView({ projects: [project("shop")], chats: many(400), open: "Chat 50" });
  chatButton("Chat 50").focus();
  await person.press("ArrowDown");
  find("#agentNavList").scrollTop = 9000;
  await until(() => !chatButton("Chat 45"));
  await person.press("ArrowDown");
  assert.deepEqual([document.activeElement, state.activeChatId], [chatButton("Chat 52"), "Chat 52"]);
  assert.ok(isInSight(chatButton("Chat 52")));

  await person.press("ArrowRight");
  await person.press("ArrowUp");
  assert.equal(document.activeElement, chatButton("Chat 51"), "from one of the row's buttons");
  await person.press("Enter");
  assert.equal(document.activeElement, messageBox());
});

test("a row says how long ago its chat spoke, or that it needs the user", async () => {
  const cases = [
    [-5, "now"],
    [59, "59m"],
    [60, "1h"],
    [24 * 60 - 1, "23h"],
    [24 * 60, "1d"],
  ] as const;
  const chats = [
    ...cases.map(([minutes, when]) => chat(when, minutes)),
    chat("Asks", 9, { messages: [said("Ship it?")] }),
  ];
  await openAgentsView({ projects: [project("shop")], chats });
  state.chats.find(({ id }) => id === "Asks")!.question = "Ship it?";
  redraw.lists();
  const whenOf = (chatId: string) => chatButton(chatId).querySelector(".agent-item-when")?.textContent;
  for (const [, when] of cases) assert.equal(whenOf(when), when);
  assert.equal(whenOf("Asks"), "Needs you");
  assert.equal(chatButton("Asks").ariaLabel, "Asks, Needs you, builder");
  assert.equal(
    chatButton("Asks").querySelector<HTMLElement>(".t-agent-icon")?.title,
    "Builder. Waiting for you: Ship it?",
  );

  bridge.tell("1h", { kind: "activity", startedAt: Date.now() });
  for (const waiting of [true, false]) {
    bridge.tell("1h", { kind: "asks-user", waiting });
    redraw.now();
    assert.equal(whenOf("1h") === "Needs you", waiting, "a card of the running turn");
  }
  for (const shell of [true, false]) {
    bridge.tell("59m", { kind: "background-wait", items: [{ name: "Look", shell, startedAt: Date.now() }] });
    redraw.now();
    const face = chatButton("59m").querySelector<HTMLElement>(".t-agent-icon");
    assert.equal(face?.dataset.state === "working", !shell, "an agent works on, and a server only runs");
  }
});

test("a long name is cut in the middle, and again for another width once a drag is over", async () => {
  const name = "Move the checkout to the new provider";
  await openAgentsView({ projects: [project("shop")], chats: [chat(name, 1)] });
  const title = () => find("#agentNavList .agent-item-title");
  assert.match(title().textContent, /^Move.*….*der$/);
  assert.equal(title().title, name);

  holdFitting(true);
  const pane = find(".agent-nav-pane");
  pane.style.width = "380px";
  await frame();
  await frame();
  assert.match(title().textContent, /…/);
  holdFitting(false);
  assert.deepEqual([title().textContent, title().title], [name, ""]);
  // As when a scroll bar comes: the rows change their width, and the list doesn't.
  find("#agentNavList").style.paddingRight = "150px";
  await until(() => title().textContent.includes("…"));
  find("#agentNavList").style.paddingRight = "";
  await until(() => title().textContent === name);
  pane.style.width = "";
  await until(() => title().textContent.includes("…"));
});

test("chats that vanished from a project come back when the user says so, and only then", async () => {
  const cart = { id: "Cart", title: "Cart", reason: "", canComeBack: true };
  let lost = [{ ...cart, id: "Old" }];
  await openAgentsView({
    projects: [project("shop")],
    prepare() {
      bridge.answer("chatTrouble", ({ repoPath }) => ({
        ok: true,
        lost: repoPath === "/work/shop" ? lost : [],
        isInGit: false,
      }));
    },
  });
  const notice = () => find("#agentSpacesList .agent-nav-notice");
  await until(() => notice().textContent?.startsWith("1 chat of shop vanished"));
  // Another chat is missing now, but the notice reads the same.
  lost = [cart];
  await lookForTrouble(state.spaces);
  await frame();
  await person.click(notice().querySelector("button")!);
  await assertAccessible("vanished chats");
  await person.press("Escape");
  await until(() => !document.querySelector("[role=alertdialog]"));
  assert.deepEqual(bridge.calls("bringChatsBack"), []);

  bridge.answer("bringChatsBack", () => {
    bridge.chats.set("Cart", { ...chat("Cart", 1), repoPath: "/work/shop" });
    lost = [];
    return { ok: true, chats: 1 };
  });
  await person.click(notice().querySelector("button")!);
  await person.click(find("[role=alertdialog] .t-btn--primary"));
  await until(() => lines().includes("Cart") && notice().textContent === "");
  assert.deepEqual(bridge.calls("bringChatsBack"), [[{ repoPath: "/work/shop", chatIds: ["Cart"] }]]);

  // The user cleans the folder in a terminal of theirs, while no agent works.
  bridge.chats.delete("Cart");
  lost = [cart];
  await refreshChats();
  await until(() => notice().textContent?.startsWith("1 chat of shop vanished"));
});

test("a chat whose file is damaged is named with the reason, and one press brings it back", async () => {
  const search = { id: "Search", title: "Search", reason: "Its file is damaged.", canComeBack: true };
  let lost = [search, { ...search, id: "Old", title: "Old", canComeBack: false }];
  await openAgentsView({
    projects: [project("shop")],
    chats: [chat("Cart", 1), chat("Search", 2)],
    prepare() {
      bridge.answer("chatTrouble", ({ repoPath }) => ({
        ok: true,
        lost: repoPath === "/work/shop" ? lost : [],
        isInGit: false,
      }));
      bridge.answer("bringChatsBack", ({ chatIds }) => {
        lost = lost.filter(({ id }) => !chatIds.includes(id));
        return { ok: true, chats: chatIds.length };
      });
    },
  });
  const notice = () => find("#agentSpacesList .agent-nav-notice");
  await until(() =>
    notice().textContent?.startsWith("shop: Search can't be read. Its file is damaged. 1 more"),
  );
  await picture("damaged-chat");
  await person.click(notice().querySelector("button")!);
  await until(() => notice().textContent?.startsWith("shop: Old can't be read."));
  assert.deepEqual(bridge.calls("bringChatsBack"), [[{ repoPath: "/work/shop", chatIds: ["Search"] }]]);

  // There is no copy of the other.
  await person.click(notice().querySelector("button")!);
  await assertAccessible("a chat that can't be read");
  await picture("unread-chat-explained");
  await person.press("Escape");
  await until(() => !document.querySelector("[role=alertdialog]"));
  assert.deepEqual(bridge.calls("chatDelete"), []);
});

test("the user is told once that Git has a project's chats", async () => {
  let isInGit = true;
  await openAgentsView({
    projects: [project("shop")],
    prepare() {
      bridge.answer("chatTrouble", ({ repoPath }) => ({
        ok: true,
        lost: [],
        isInGit: isInGit && repoPath === "/work/shop",
      }));
      bridge.answer("chatsInGitSeen", () => {
        isInGit = false;
        return { ok: true };
      });
    },
  });
  const notice = () => find("#agentSpacesList .agent-nav-notice");
  await until(() => notice().textContent?.startsWith("Git has the chats of shop"));
  await person.click(notice().querySelector("button")!);
  await assertAccessible("chats in Git");
  await person.press("Escape");
  await until(() => notice().textContent === "");
});
