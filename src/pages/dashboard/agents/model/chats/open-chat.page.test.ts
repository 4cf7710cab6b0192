import { exchange, project, said, user } from "../../../../../../test/pages/agents/records.ts";
import { bridge, openAgentsView, reloadAgentsView } from "../../../../../../test/pages/agents/view.ts";
import { assert, person, test, until } from "../../../../../../test/pages/harness.ts";
import {
  chat,
  chatButton,
  linesOf,
  messageBox,
  projectButton,
  row,
  rowButton,
} from "../../sidebar/sidebar.fixture.ts";
import { readLastModels, saveLastModels } from "../settings/last-models.ts";
import { state } from "../state.ts";
import { refreshChats } from "./chat-list-loading.ts";
import { loaded } from "./loaded-chats.ts";
import { openChat } from "./open-chat.ts";
import { placeKeyOfTask, placeOnScreen, workFolder } from "./place-on-screen.ts";
import { saveTabOrder, tabsForSpace } from "./tab-memory.ts";

const scene = () => ({
  projects: [project("shop", { workspaces: [row("api"), row("docs")] }), project("blog")],
  chats: [
    chat("Cart", 30),
    chat("Search", 20),
    chat("Routes", 15, { worktreeId: "api", cwd: "/work/rows/api" }),
    chat("Tokens", 10, { worktreeId: "api" }),
    chat("Feed", 5, { repoPath: "/work/blog" }),
  ],
});
const onScreen = () => [state.activeSpaceId, state.activeWorktreeId, state.activeChatId];

test("a project comes back where it was left, also after a reload", async () => {
  await openAgentsView({ ...scene(), open: "Routes" });
  await person.click(projectButton("space-blog"));
  assert.deepEqual(onScreen(), ["space-blog", null, "Feed"]);
  await person.click(projectButton("space-shop"));
  assert.deepEqual(onScreen(), ["space-shop", "api", "Routes"]);
  assert.equal(document.activeElement, messageBox());

  await reloadAgentsView();
  assert.deepEqual(onScreen(), ["space-shop", "api", "Routes"]);
  await person.click(rowButton("docs"));
  await reloadAgentsView();
  assert.deepEqual(onScreen(), ["space-shop", "docs", null], "a row without chats");
});

test("a chat that two projects list, since one was renamed, opens in the project where it is clicked", async () => {
  await openAgentsView(scene());
  const rows = await window.zpAgent.chatList({ repoPath: "/work/shop" });
  bridge.answer("chatList", () => rows);
  await refreshChats();
  for (const spaceId of ["space-blog", "space-shop"]) {
    await person.click(projectButton(spaceId));
    await person.click(chatButton("Cart"));
    assert.deepEqual(onScreen(), [spaceId, null, "Cart"]);
  }
});

test("a chat opened from the project's whole list leaves that list whole; from elsewhere it shows its row", async () => {
  await openAgentsView(scene());
  const whole = ["# shop", "Search", "Cart", "# api", "Tokens", "Routes"];
  await person.click(chatButton("Routes"));
  assert.deepEqual([onScreen(), linesOf("agentNavList")], [["space-shop", "api", "Routes"], whole]);
  assert.deepEqual(workFolder(), { cwd: "/work/rows/api", label: "api", inWorktree: true });
  assert.equal(placeOnScreen()?.key, "space-shop/wt:api");
  assert.equal(placeKeyOfTask({ chatId: "unlisted", cwd: "/tmp", repoPath: "/work/blog" }), "space-blog");

  await openChat("Feed");
  await openChat("Tokens");
  assert.deepEqual(linesOf("agentNavList"), ["Tokens", "Routes"]);
});

test("a closed chat is not resumed, and opening it tells the main process", async () => {
  await openAgentsView({ ...scene(), stored: { tamsel_agent_closed_tabs: '["Search", 7]' } });
  assert.equal(state.activeChatId, "Cart");
  await person.click(chatButton("Search"));
  await until(() => bridge.calls("chatReopen").length === 1);
  assert.equal(localStorage.getItem("tamsel_agent_closed_tabs"), "[]");
  assert.equal(localStorage.getItem("tamsel_agent_recent_chats"), '["Search","Cart"]');
});

test("a held chat opens without a read, cut to its last five exchanges", async () => {
  const messages = [1, 2, 3, 4, 5, 6, 7, 8].flatMap((count) => exchange(`Question ${count}`, "Done."));
  messages.push(user("One more thing", { joined: true }), said("Done too."));
  await openAgentsView({
    projects: [project("shop")],
    chats: [chat("Long", 9, { messages }), chat("Other", 1)],
  });
  loaded.chatById.set("Long", { ...bridge.chats.get("Long")!, historyBefore: null });
  await openChat("Long");
  const body = loaded.chatById.get("Long")!;
  assert.deepEqual([body.messages[0]!.text, body.historyBefore], ["Question 4", messages[9]!.id]);
  assert.ok(
    bridge.calls("chatOpen").every(([request]) => request.chatId !== "Long" || request.beforeMessageId),
  );
});

test("a strip runs from old to new, forks after their source, and a dragged order before all", async () => {
  const from = (source: string) => ({ contextChatIds: [source] });
  const chats = [
    chat("A", 9),
    chat("X", 8, from("Y")),
    chat("Y", 7, from("X")),
    chat("B", 6, from("deleted")),
    chat("C", 5, from("A")),
    chat("D", 4, from("C")),
  ];
  await openAgentsView({ projects: [project("shop")], chats });
  const strip = () =>
    tabsForSpace("space-shop")
      .map(({ id }) => id)
      .join("");
  assert.equal(strip(), "ACDBXY");
  saveTabOrder(["B", "A", "C", "D", "X", "Y"]);
  bridge.chats.set("E", { repoPath: "/work/shop", ...chat("E", 1, from("A")) });
  await reloadAgentsView();
  assert.equal(strip(), "BACDXYE");
});

test("a chat that came with its project opens only when it is chosen, and says where it comes from", async () => {
  const theirs = { ...chat("Theirs", 5), isForeign: true };
  await openAgentsView({ projects: [project("shop")], chats: [theirs] });
  assert.equal(state.activeChatId, null);
  await openChat("Theirs");
  await until(() =>
    document.querySelector(".agent-also-told")?.textContent?.includes("came with the project"),
  );
});

test("the last models keep what is not given, and an empty effort clears it", async () => {
  await openAgentsView({ stored: { tamsel_agent_last_models: "{" } });
  saveLastModels({ coderChoiceId: "claude:opus", effort: "high", reviewerEffort: "low" });
  saveLastModels({ coderChoiceId: "codex:gpt", reviewerEffort: "" });
  assert.deepEqual(readLastModels(), {
    coderChoiceId: "codex:gpt",
    reviewerChoiceId: "",
    effort: "high",
    reviewerEffort: "",
    mode: "build",
  });
});
