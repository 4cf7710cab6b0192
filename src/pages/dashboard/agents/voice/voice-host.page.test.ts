import { DEFAULT_FOLDER } from "../../../../../test/pages/agents/bridge.ts";
import { chatRecord, exchange, project } from "../../../../../test/pages/agents/records.ts";
import { bridge, openAgentsView, type Scene } from "../../../../../test/pages/agents/view.ts";
import { assert, person, test, until } from "../../../../../test/pages/harness.ts";
import { menu } from "../../../design/menu.ts";
import { one } from "../../../design/page.fixture.ts";
import { openPlace } from "../model/chats/open-chat.ts";
import { element } from "../model/frame.ts";
import { state } from "../model/state.ts";
import { tamselVoiceHost as host } from "./index.ts";

const row = {
  id: "wt-1",
  name: "Fix",
  path: "/work/shop-fix",
  branchSlug: "fix",
  repos: [],
  isWorktree: true,
};
const SHOP = project("shop", { workspaces: [row] });
const box = () => one<HTMLTextAreaElement>("#agentComposerInput");

/** The facts of an answer that has to be a yes. */
function got<Reply extends { ok: boolean }>(reply: Reply): Extract<Reply, { ok: true }> {
  assert.equal(reply.ok, true, JSON.stringify(reply));
  return reply as Extract<Reply, { ok: true }>;
}

async function openShop(scene: Scene = {}): Promise<void> {
  menu.close(true);
  await openAgentsView({
    projects: [SHOP, project("blog")],
    chats: [
      chatRecord({ id: "login", agentName: "Login", messages: exchange("Build the login", "Built.") }),
      chatRecord({ id: "billing", agentName: "Billing", branchSlug: "pay" }),
      { ...chatRecord({ id: "post", agentName: "Post" }), repoPath: "/work/blog" },
    ],
    open: "billing",
    ...scene,
  });
}

test("words for another chat arrive there as if typed, and both half-written drafts stay", async () => {
  await openShop({ stored: { "tamsel-composer-draft:login": "and the form" } });
  await person.click(box());
  await person.type("half a thought");
  assert.deepEqual(await host.sendToChat("login", "Add tests"), { ok: true, queued: false });
  await until(() => bridge.turns.has("login"));
  const [sent] = bridge.calls("chatSend").at(-1)!;
  assert.equal(sent.text, "Add tests");
  assert.equal(box().value, "and the form");

  // A busy chat takes it into its queue.
  assert.deepEqual(await host.sendToChat("login", "And docs"), { ok: true, queued: true });
  assert.equal((await host.sendToChat("login", " ")).ok, false);
  assert.equal(bridge.calls("chatSend").length, 1);
  await host.openChat("billing");
  assert.equal(box().value, "half a thought");
});

test("an agent that waits for a yes isn't called working, and says what it wants", async () => {
  await openShop();
  await host.sendToChat("login", "Clean up");
  await until(() => bridge.turns.has("login"));
  const login = () => host.listChats().find(({ id }) => id === "login")!;
  assert.equal(login().status, "working");
  const card = { kind: "command", title: "Run a command", detail: "rm -rf dist", cli: "claude" } as const;
  const waiting = { requestId: "r", state: "waiting", canSession: false, denyEnds: false } as const;
  const approval = { ...card, ...waiting, reasonReaches: true };
  bridge.turns
    .get("login")!
    .save({ id: "ask", role: "assistant", kind: "approval", text: "", at: Date.now(), approval });
  assert.equal(login().status, "waiting");
  assert.match(login().question, /approval.*Run a command. rm -rf dist/);
  assert.equal(got(await host.readChat("login")).status, "waiting");
});

test("a chat is read without its tools and without a job's report", async () => {
  const report = { ...exchange("Job finished: build", "The build passed.") };
  const messages = exchange("Build it", "I started a job.");
  messages.push({ ...report[0]!, origin: "job" } as never, report[1]!);
  await openShop({ chats: [chatRecord({ id: "a", agentName: "Jobs", messages })], open: "a" });
  const read = got(await host.readChat("a", 3));
  assert.deepEqual([read.lastRequest, read.lastReply], ["Build it", "The build passed."]);
  assert.deepEqual(
    read.messages.map(({ role }) => role),
    ["user", "assistant", "assistant"],
  );
  assert.deepEqual(await host.readChat("gone"), { ok: false, error: "No chat with that id." });
});

test("Wren's chat is made once in the Default project, whoever asks at the same time, and found again", async () => {
  await openShop();
  assert.equal(host.wrenChatId(), "");
  const [asked, askedToo] = await Promise.all([host.wrenChat(), host.wrenChat()]);
  const { chatId } = got(asked);
  assert.deepEqual(askedToo, asked);
  assert.equal(bridge.calls("chatCreate").length, 1);
  assert.equal(bridge.chats.get(chatId)!.repoPath, DEFAULT_FOLDER);
  assert.equal(host.chatName(chatId), "Wren");

  assert.deepEqual(await host.wrenChat(), { ok: true, chatId });
  assert.equal(host.screenChatId(), "billing", "the user stays where they are");
  assert.deepEqual(await host.deleteChat(chatId), { ok: true });
  assert.equal(host.wrenChatId(), "");
});

test("what is being written before there is any chat isn't swept into Wren's", async () => {
  await openShop({ chats: [], open: undefined });
  await person.click(box());
  await person.type("half a thought");
  const { chatId } = got(await host.wrenChat());
  assert.deepEqual(
    [state.activeSpaceId, state.activeChatId, box().value],
    ["space-shop", null, "half a thought"],
  );
  const file = { path: "/tmp/screen.png", name: "screen.png" };
  assert.deepEqual(await host.sendBehind(chatId, "Check my mail", [file], "Seen by the agent only."), {
    ok: true,
    queued: false,
  });
  await until(() => bridge.turns.has(chatId));
  const [sent] = bridge.calls("chatSend").at(-1)!;
  assert.equal(sent.display, "Check my mail");
  assert.equal(sent.text, "/tmp/screen.png\n\nCheck my mail\n\nSeen by the agent only.");
  assert.deepEqual(await host.sendBehind(chatId, "And my calendar"), { ok: true, queued: true });
  assert.deepEqual([state.activeChatId, box().value], [null, "half a thought"]);
  bridge.turns.get(chatId)!.end("No mail.");
  await until(() => bridge.turns.get(chatId)?.request?.display === "And my calendar");
});

test("tabs are closed, reopened and put side by side, and a chat is stopped, forked and deleted", async () => {
  await openShop();
  assert.deepEqual(await host.closeOtherChats("login"), { ok: true, closed: ["Billing"] });
  assert.deepEqual(await host.closeChat("billing"), { ok: true, note: "It was already closed." });
  assert.equal(got(await host.reopenChat()).name, "Billing");
  assert.deepEqual(await host.sideBySide("login", "billing"), { ok: true, panes: 2 });
  assert.deepEqual(host.closeSplit(), { ok: true, panes: 1 });

  assert.deepEqual(await host.stopChat("login"), { ok: true, note: "It was not working." });
  bridge.begin("login");
  await until(() => host.runningChats().some(({ name }) => name === "Login"));
  assert.deepEqual(await host.stopChat("login"), { ok: true });
  await until(() => host.runningChats().length === 0);

  assert.equal(got(await host.forkChat("login")).name, "Login fork");
  assert.deepEqual(await host.deleteChat("login"), { ok: true });
  assert.deepEqual(await host.openChat("login"), { ok: false, error: "No chat with that id." });
});

test("a new chat begins in the named project, with its first message", async () => {
  await openShop();
  const { chatId } = got(await host.newChat("space-blog", "Write about tea"));
  await until(() => bridge.turns.has(chatId));
  assert.equal(bridge.chats.get(chatId)!.repoPath, "/work/blog");
  assert.deepEqual(await host.newChat("gone"), { ok: false, error: "No project with that name." });
});

test("a project and each of its rows can be gone to", async () => {
  await openShop();
  const places = host.places();
  assert.deepEqual(
    places.map(({ name, kind }) => [name, kind]),
    [
      ["shop", "project"],
      ["Fix (shop)", "worktree"],
      ["blog", "project"],
      ["Default", "project"],
    ],
  );
  assert.deepEqual(host.goToPlace(places[1]!), { ok: true });
  assert.deepEqual([state.activeSpaceId, state.activeWorktreeId], ["space-shop", "wt-1"]);
  assert.equal(host.places()[1]!.onScreen, true);
  assert.equal(host.goToPlace({ spaceId: "space-shop", rowId: "gone" }).ok, false);
});

test("a model is picked as in the menu, and the review turned on and off", async () => {
  await openShop();
  const { choices, ...inUse } = host.models();
  assert.deepEqual(inUse, { agent: "Opus", reviewer: "review off" });
  const gpt = choices.find(({ name }) => name === "GPT")!;
  assert.deepEqual(host.setModel("agent", gpt.id), { ok: true, agent: "GPT", reviewer: "review off" });
  assert.deepEqual(host.setModel("reviewer", "claude:sonnet"), {
    ok: true,
    agent: "GPT",
    reviewer: "Sonnet",
  });
  assert.deepEqual(host.setModel("reviewer", ""), { ok: true, agent: "GPT", reviewer: "review off" });
  assert.deepEqual(host.setModel("agent", "claude:none"), {
    ok: false,
    error: "That model is not installed.",
  });
});

test("notes typed a moment ago are read with the others, and an open panel never writes over new ones", async () => {
  let stored = "- one";
  await openShop();
  bridge.answer("chatNotes", () => ({ ok: true, notes: stored, max: 8000 }));
  bridge.answer("chatSetNotes", ({ notes }) => {
    stored = notes;
    return { ok: true, hasNotes: notes !== "" };
  });
  await person.click(one("#agentNotesBtn"));
  const shows = (text: string) =>
    until(() => element("agentNotesPop")?.querySelector("textarea")?.value === text);
  await shows("- one");
  await person.type("\n- two");
  // The first keys may reach the box with the next frame.
  await shows("- one\n- two");
  const read = got(await host.notes("billing"));
  assert.equal(read.notes, "- one\n- two");
  assert.deepEqual(await host.setNotes("billing", `${read.notes}\n- three`), { ok: true });
  assert.equal(stored, "- one\n- two\n- three");
  assert.equal(menu.isOpen(), false);
});

test("a secret's value stays hidden, and is typed by the user", async () => {
  await openShop();
  bridge.answer("envList", () => ({
    ok: true,
    vars: [
      { name: "API_KEY", secret: true, value: "shown by mistake" },
      { name: "PORT", secret: false, value: "3000" },
    ],
  }));
  const listed = got(await host.envList());
  assert.deepEqual([listed.folder, listed.vars.map(({ value }) => value)], ["Project", ["", "3000"]]);
  assert.deepEqual(host.envAsk("API_KEY"), { ok: true, folder: "Project" });
  const [name, value] = one("#agentEnvPop").querySelectorAll("input");
  assert.equal(name!.value, "API_KEY");
  assert.equal(document.activeElement, value);
});

test("the preview's pages are named without their queries, and one tab plays podcasts in every project", async () => {
  const ducked: unknown[] = [];
  const podcast = async (command: unknown) => ducked.push(command);
  Object.assign(window, { zpVoice: { podcast } });
  await openShop();
  assert.deepEqual(host.preview(), { open: false, expanded: false, tabs: [] });
  const opened = got(await host.previewDo("open", "https://sam:pw@shop.test/cart?token=1#top"));
  assert.equal(opened.tabs[0]!.address, "https://shop.test/cart");
  assert.deepEqual(await host.previewDo("open", " "), { ok: false, error: "No address given." });
  assert.deepEqual(await host.previewDo("fly"), { ok: false, error: "Unknown preview action fly." });

  assert.equal(host.podcastTab(), "");
  const first = got(await host.podcastOpen("https://www.youtube.com/watch?v=abcdefghijk"));
  openPlace("space-blog", null);
  await until(() => host.preview().tabs.length === 1);
  assert.deepEqual(await host.podcastOpen("https://www.youtube.com/results?search_query=tea"), first);
  host.radioLow(true, 600);
  assert.deepEqual(ducked, [{ action: "duck", id: first.tabId, on: true, fadeMs: 600 }]);
  await host.browserDo("close", first.tabId);
  assert.equal(host.podcastTab({ orActive: true }), "");
});
