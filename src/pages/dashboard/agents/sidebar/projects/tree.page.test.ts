import { assertAccessible } from "../../../../../../test/pages/accessibility.ts";
import { closing, project } from "../../../../../../test/pages/agents/records.ts";
import { bridge, openAgentsView, reloadAgentsView } from "../../../../../../test/pages/agents/view.ts";
import { assert, frame, person, picture, test, until } from "../../../../../../test/pages/harness.ts";
import { changeEventOf } from "../../../../../common/contract/switches.ts";
import { refreshChats } from "../../model/chats/chat-list-loading.ts";
import { findChat } from "../../model/chats/listed-chats.ts";
import { openChat } from "../../model/chats/open-chat.ts";
import { redraw } from "../../model/redraw.ts";
import { state } from "../../model/state.ts";
import { chat, find, projectButton, restingLines, row, rowButton } from "../sidebar.fixture.ts";
import { foldProject } from "./project-state.ts";

const TREE = { agentChatsInProjects: true };
const shop = () => project("shop", { workspaces: [row("api"), row("docs", { isWorktree: false })] });
const treeChat = (chatId: string) => find(`#agentSpacesList [data-chat-id="${chatId}"]`);

test("a place shows its first five chats and the open one, and a pinned chat stands only at the top", async () => {
  const own = ["a", "b", "c", "d", "e", "f", "g"].map((name, age) =>
    chat(name, age, { messages: [closing()] }),
  );
  const chats = [
    ...own,
    chat("orphan", 9, { worktreeId: "gone" }),
    chat("pinned", 0, { pinned: true }),
    chat("routes", 1, { worktreeId: "api" }),
  ];
  await openAgentsView({ projects: [shop()], chats, open: "orphan", switches: TREE });
  findChat("a")!.changes = { added: 1800, removed: 0 };
  redraw.lists();

  const rest = ["api", "routes", "docs", "Default"];
  assert.equal(
    (await restingLines()).join(),
    ["pinned,# Projects,shop,a,b,c,d,e,orphan,# Show more", ...rest].join(),
  );
  assert.deepEqual(
    [find("#agentSpacesList .active"), find("#agentNavList").checkVisibility()],
    [treeChat("orphan"), false],
  );
  assert.deepEqual(
    [treeChat("a").textContent, projectButton("space-shop").textContent],
    ["a +1.8k -0", "shop 9"],
  );
  await picture("tree");
  await assertAccessible("tree");
  await person.click(find(".agent-tree-more"));
  assert.equal((await restingLines()).slice(7).join(), ["e,f,g,orphan,# Show less", ...rest].join());
});

test("a double click renames the project that was clicked, though the list moved in between", async () => {
  const blog = project("blog", { workspaces: [row("api")] });
  const chats = ["a", "b", "c", "d", "e", "f"].map((name, age) => chat(name, age, { messages: [closing()] }));
  await openAgentsView({ projects: [project("shop"), blog], chats, open: "f", switches: TREE });
  foldProject("space-blog", true);
  await restingLines();
  const place = projectButton("space-blog").getBoundingClientRect();
  const at = { clientX: place.x + 40, clientY: place.y + 8, bubbles: true };
  // As the browser does it: each click goes to what lies under the pointer by then.
  const click = async (detail: number) => {
    const event = new MouseEvent("click", { ...at, detail });
    // A user who needs more time may have set the system's double click to seconds.
    Object.defineProperty(event, "timeStamp", { value: detail * 5000 });
    document.elementFromPoint(at.clientX, at.clientY)!.dispatchEvent(event);
    await restingLines();
  };
  const field = () => find<HTMLInputElement>("#agentSpacesList input");
  await click(1);
  await click(2);
  assert.equal(field().value, "blog");

  field().value = "shop";
  field().blur();
  await until(() => projectButton("space-blog").textContent.startsWith("shop"));
  document.body.dispatchEvent(new MouseEvent("mousedown", { detail: 1 }));
  await click(2);
  assert.equal(field(), null, "its first click was elsewhere");
});

test("a project whose disk is away says so, and its chats come back with the disk", async () => {
  await openAgentsView({ projects: [shop()], chats: [chat("routes", 1)], switches: TREE });
  state.chats = [];
  bridge.answer("chatList", ({ repoPath }) =>
    repoPath === shop().path ? { ok: false, error: "No such folder." } : { ok: true, chats: [] },
  );
  await refreshChats();
  redraw.all();
  redraw.now();
  assert.equal(
    find("#agentSpacesList .agent-nav-notice").textContent,
    "Could not refresh shop. No such folder.Retry",
  );

  bridge.reset();
  window.dispatchEvent(new Event("focus"));
  await until(() => treeChat("routes") && !find("#agentSpacesList .agent-nav-notice").textContent);
});

test("a row stays folded over a restart, until one of its chats is opened", async () => {
  await openAgentsView({
    projects: [shop()],
    chats: [chat("routes", 1, { worktreeId: "api" })],
    open: "routes",
    switches: TREE,
  });
  await person.click(rowButton("api"));
  await reloadAgentsView(TREE);
  assert.deepEqual(
    [await restingLines(), rowButton("api").ariaLabel],
    [["shop", "api", "docs", "Default"], "api, 1 chat"],
  );

  await openChat("routes");

  assert.deepEqual(await restingLines(), ["shop", "api", "routes", "docs", "Default"]);
  assert.equal(localStorage.getItem("tamsel_agent_folded_places"), null);
});

test("the separate lists are remembered, until the switch is turned on again in Settings", async () => {
  await openAgentsView({ projects: [shop()], switches: TREE });
  await person.click(find("#agentLayoutBtn"));
  await reloadAgentsView(TREE);
  assert.deepEqual(
    [find("#agentNavList").checkVisibility(), find("#agentLayoutBtn").ariaLabel],
    [true, "Show chats inside projects"],
  );

  window.dispatchEvent(new CustomEvent(changeEventOf("agentChatsInProjects"), { detail: { enabled: true } }));
  assert.equal(find("#agentNavList").checkVisibility(), false);
  await reloadAgentsView();
  assert.deepEqual([find("#agentNavList").checkVisibility(), find("#agentLayoutBtn").hidden], [true, true]);
});

test("rows show their folder's changes, and git is asked about three at a time and not at every drawing", async () => {
  const workspaces = ["a", "b", "c", "d", "e"].map((name) => row(name));
  await openAgentsView({ projects: [project("shop", { workspaces })] });
  bridge.answer("folderDiffStat", ({ folder }) => ({
    ok: true,
    stat: folder.endsWith("e") ? { added: 3, removed: 12_345 } : null,
  }));
  const answer = bridge.hold("folderDiffStat");
  await person.click(projectButton("space-shop"));
  await restingLines();
  assert.equal(bridge.calls("folderDiffStat").length, 3);

  answer();
  await until(() => rowButton("e").textContent === "e +3 -12.3k");
  await person.click(rowButton("a"));
  await frame();
  assert.deepEqual([rowButton("a").textContent, bridge.calls("folderDiffStat").length], ["a ", 5]);
});

test("a fold goes on through a drawing, turns round where it is, and its leaving rows take no clicks", async () => {
  await openAgentsView({ projects: [shop()] });
  foldProject("space-shop", true);
  await restingLines();
  const { now } = performance;
  let time = performance.now();
  performance.now = () => time;
  const boxOf = (spaceId: string) => projectButton(spaceId).parentElement!.getBoundingClientRect();
  const top = () => (boxOf("default").top - boxOf("space-shop").top) / boxOf("default").height;
  try {
    foldProject("space-shop", false);
    time += 100;
    assert.deepEqual([top(), rowButton("api").parentElement!.inert], [1.25, true]);
    foldProject("space-shop", true);
    assert.deepEqual([top(), rowButton("api").parentElement!.inert], [1.25, false]);
    time += 200;
    await until(() => top() === 3);

    document.documentElement.dataset.motion = "reduced";
    foldProject("space-shop", false);
    assert.equal(rowButton("api"), null);
  } finally {
    performance.now = now;
    delete document.documentElement.dataset.motion;
  }
});
