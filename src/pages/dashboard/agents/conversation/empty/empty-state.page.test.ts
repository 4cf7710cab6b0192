import { assertAccessible } from "../../../../../../test/pages/accessibility.ts";
import { CATALOG } from "../../../../../../test/pages/agents/bridge.ts";
import { chatRecord } from "../../../../../../test/pages/agents/records.ts";
import { bridge, openAgentsView, paneView, setTheme } from "../../../../../../test/pages/agents/view.ts";
import { assert, person, picture, test, until } from "../../../../../../test/pages/harness.ts";
import { LAST_APPROVAL_KEY } from "../../../../../common/rules/approvals/agent-approvals.ts";
import { FOLDER_AWAY } from "../../../../../common/rules/projects/folder-away.ts";
import { followSwitches } from "../../../../shared/switches.ts";
import { chatLists } from "../../model/chats/chat-list-loading.ts";
import { WELCOME_DONE_KEY } from "../../model/chats/welcome-state.ts";
import { element } from "../../model/frame.ts";
import { redraw } from "../../model/redraw.ts";
import { state } from "../../model/state.ts";
import { menuItems } from "../../tabs/tabs.fixture.ts";
import { exchanges, SHOP } from "../conversation.fixture.ts";

const stored = { [WELCOME_DONE_KEY]: "1" };
const layer = () => paneView().empty;
const says = () =>
  layer().hidden ? [] : [...layer().querySelectorAll("h2, p")].map((line) => line.textContent);
const starters = () => [...layer().querySelectorAll<HTMLElement>(".agent-starter")];
const picked = () => starters().findIndex((card) => card.ariaPressed === "true");

function show(change: Partial<typeof state>): void {
  Object.assign(state, change);
  redraw.all();
  redraw.now();
}

test("an empty pane names what is missing", async () => {
  const workspaces = [
    { id: "wt", name: "trial", path: "/work/shop/trial", branchSlug: "trial", repos: [], isWorktree: true },
    { id: "dir", name: "docs", path: "/work/shop/docs", branchSlug: "", repos: [], isWorktree: false },
  ];
  await openAgentsView({ projects: [{ ...SHOP, workspaces }], chats: [chatRecord()], stored });
  show({ activeChatId: null });
  assert.deepEqual(says(), [
    "No chat open",
    "Pick one on the left, or start another agent.",
    "or press Ctrl+T",
  ]);
  assert.ok(!element("agentComposer")!.checkVisibility());
  show({ activeWorktreeId: "wt" });
  assert.match(says().join(" / "), /^No agents in trial \/ A worktree is a separate copy/);
  show({ activeWorktreeId: "dir" });
  assert.deepEqual(says().slice(0, 2), ["No agents in docs", "Each chat is one agent, in this folder."]);
  const { chats } = state;
  show({ activeWorktreeId: null, chats: [] });
  assert.match(says()[0]!, /^No agents in /);
  assert.ok(element("agentComposer")!.checkVisibility(), "a first message makes the chat");
  state.chats = chats;
  redraw.lists();
  redraw.now();
  assert.equal(says()[0], "No chat open", "a schedule has begun one");
  for (const [reason, note] of [
    [FOLDER_AWAY, /^Its folder may be on a disk that is away/],
    ["It is reached through a link.", /^It is reached through a link\.$/],
  ] as const) {
    for (const { id } of state.spaces) chatLists.errors.set(id, reason);
    show({ activeWorktreeId: null, chats: [] });
    assert.match(says()[0]!, /^The chats of .* can't be read$/);
    assert.match(says()[1]!, note);
  }
  show({ activeSpaceId: null, activeWorktreeId: null });
  assert.equal(says()[0], "No projects yet");
  show({ startFailure: "It could not start.\nThe reason." });
  assert.deepEqual(says(), ["It could not start.", "The reason."]);
});

test("a chat that can't be read says why, and can be tried again", async () => {
  const chat = chatRecord({ messages: exchanges(1) });
  await openAgentsView({
    projects: [SHOP],
    chats: [chat],
    open: chat.id,
    stored,
    prepare: () => bridge.answer("chatOpen", () => ({ ok: false, error: "The disk has a fault." })),
  });
  await until(() => says()[0] === "This chat could not be opened");
  assert.equal(says()[1], "The disk has a fault.");
  await picture("unreadable-chat");
  setTheme("light");
  await picture("unreadable-chat-light");
  bridge.reset();
  await person.click(layer().querySelector("button")!);
  await until(() => layer().hidden && paneView().column.textContent.includes("Question 0"));
});

test("a chat whose file is damaged comes back from its copy with one press", async () => {
  const chat = chatRecord({ messages: exchanges(1) });
  const lost = { id: chat.id, title: "Totals", reason: "Its file is damaged.", canComeBack: true };
  await openAgentsView({
    projects: [SHOP],
    chats: [chat],
    open: chat.id,
    stored,
    prepare() {
      bridge.answer("chatOpen", () => ({ ok: false, error: lost.reason }));
      bridge.answer("chatTrouble", () => ({ ok: true, lost: [lost], isInGit: false }));
      bridge.answer("bringChatsBack", () => {
        bridge.reset();
        return { ok: true, chats: 1 };
      });
    },
  });
  await until(() => layer().querySelector("button")?.textContent === "Bring back from its copy");
  assert.equal(says()[1], lost.reason);
  await picture("damaged-chat-open");
  await person.click(layer().querySelector("button")!);
  await until(() => layer().hidden && paneView().column.textContent.includes("Question 0"));
});

test("the button of an empty project starts an agent there", async () => {
  await openAgentsView({ projects: [SHOP], stored });
  await picture("empty-project");
  await person.click(layer().querySelector("button")!);
  await until(() => says()[0] === `New agent in ${SHOP.name}`);
  await picture("empty-chat");
  assert.equal(bridge.calls("chatCreate")[0]?.[0].repoPath, SHOP.path);
});

test("with no agent installed that comes before the welcome", async () => {
  const choices = CATALOG.choices.map((choice) => ({ ...choice, available: false }));
  await openAgentsView({
    projects: [SHOP],
    prepare() {
      for (const name of ["listModels", "listSavedModels"] as const)
        bridge.answer(name, () => ({ ok: true, ...CATALOG, choices }));
    },
  });
  assert.deepEqual(says(), [
    "Add an agent first",
    "Tamsel runs a coding agent on your Linux PC: Claude Code, Codex, Agy, Grok, Muse Code, Kimi Code, OpenCode or Cursor. Install one and sign in, then come back here.",
  ]);
});

test("a starter fills the composer and sends nothing; the first message ends the welcome", async () => {
  await openAgentsView({ projects: [SHOP] });
  const card = starters()[1]!;
  await person.click(card);
  assert.match(element<HTMLTextAreaElement>("agentComposerInput")!.value, /^List the 10 biggest files/);
  show({});
  assert.deepEqual([picked(), card.isConnected, bridge.calls("chatSend")], [1, true, []]);

  await person.type("!");
  assert.equal(picked(), -1);
  await person.press("Enter");
  await until(() => bridge.turns.size === 1 && layer().hidden);
  assert.match(bridge.calls("chatSend")[0]![0].text, /^List the 10 .*anything\.!$/);
  bridge.turns.get(state.activeChatId!)!.end("Done.");
  await until(() => localStorage.getItem(WELCOME_DONE_KEY) === "1");
});

test("what an agent may do is said before the first message, and only then", async () => {
  const isSaid = () => element("agentAccessLine")!.checkVisibility();
  await openAgentsView({ projects: [SHOP] });
  assert.ok(isSaid());
  for (const theme of ["tamsel", "light"] as const) {
    setTheme(theme);
    await assertAccessible(`the welcome, ${theme}`);
    await picture(`welcome-${theme}`);
  }
  const bottom = () => element("agentComposer")!.getBoundingClientRect().bottom;
  const before = bottom();
  followSwitches();
  bridge.answer("setAgentApprovalPicker", (enabled) => enabled);
  await person.click(element("agentAccessLine")!.querySelector("button")!);
  await person.click(menuItems()[0]!);
  await until(() => !isSaid());
  assert.ok(element("agentApprovalBtn")!.checkVisibility(), "the level stands in the box instead");
  assert.equal(bottom(), before, "the box stays where it is");
  await person.click(element("agentApprovalBtn")!);
  await person.click(menuItems()[2]!);
  await until(() => element("agentApprovalBtn")!.dataset.level === "full");
  assert.ok(element("agentApprovalBtn")!.checkVisibility(), "full access has a way back");
  await openAgentsView({ projects: [SHOP], stored: { [LAST_APPROVAL_KEY]: "ask" } });
  assert.ok(!isSaid(), "these agents ask");
  await openAgentsView({ projects: [SHOP], stored });
  await person.click(layer().querySelector("button")!);
  await until(() => state.activeChatId);
  assert.ok(!isSaid(), "the user has met an agent before");
});

test("in a narrow pane, what stands there without messages leaves room for the chat's tools", async () => {
  const fresh = chatRecord();
  const scene = { projects: [SHOP], chats: [fresh], open: fresh.id };
  const checkRoom = async (name: string) => {
    const { left } = document.querySelector(".agent-chat-tools")!.getBoundingClientRect();
    const ends = [...layer().querySelectorAll("p, button")].map((part) => part.getBoundingClientRect().right);
    await picture(name);
    assert.ok(ends.length > 0 && Math.max(...ends) < left, `${name}: ${ends} under the tools at ${left}`);
  };
  await openAgentsView(scene);
  await checkRoom("welcome-narrow");

  await person.resize(620, 620);
  const error = "Its file belongs to somebody else, and Tamsel may not read it.";
  await openAgentsView({
    ...scene,
    stored,
    prepare: () => bridge.answer("chatOpen", () => ({ ok: false, error })),
  });
  await checkRoom("unreadable-narrow");
  await person.resize(1000, 700);
});

test("who has a chat with messages is never welcomed", async () => {
  const fresh = chatRecord();
  await openAgentsView({
    projects: [SHOP],
    chats: [chatRecord({ messages: exchanges(1) }), fresh],
    open: fresh.id,
  });
  assert.deepEqual(says(), [], "what it could start from stands there");
});
