import { project, said } from "../../../../../../test/pages/agents/records.ts";
import { bridge, openAgentsView } from "../../../../../../test/pages/agents/view.ts";
import { assert, person, test, until } from "../../../../../../test/pages/harness.ts";
import { dialog } from "../../../../design/dialog.ts";
import { state } from "../../model/state.ts";
import {
  chat,
  find,
  linesOf,
  messageBox,
  projectButton,
  restingLines,
  row,
  rowButton,
} from "../sidebar.fixture.ts";

const nest = () => [
  project("blog"),
  project("shop", { workspaces: [row("api"), row("docs", { isWorktree: false })] }),
  project("web", { parentId: "space-shop" }),
];

test("a click opens a project and unfolds it; only the open one folds again", async () => {
  await openAgentsView({ projects: nest() });
  assert.deepEqual(await restingLines(), ["blog", "shop", "Default"]);
  assert.deepEqual(
    [projectButton("space-shop").textContent, projectButton("space-blog").ariaExpanded],
    ["shop 3", null],
  );

  const unfolded = ["blog", "shop", "api", "docs", "web", "Default"];
  for (const spaceId of ["space-shop", "space-blog", "space-shop"]) {
    await person.click(projectButton(spaceId));
    assert.deepEqual(
      [await restingLines(), find("#agentSpacesList .active")],
      [unfolded, projectButton(spaceId)],
    );
  }
  await person.click(rowButton("api"));
  assert.equal(find("#agentSpacesList .active"), rowButton("api"));
  await person.click(projectButton("space-shop"));
  assert.deepEqual([await restingLines(), state.activeWorktreeId], [["blog", "shop", "Default"], null]);
  assert.equal(projectButton("space-shop").ariaExpanded, "false");
});

test("no project vanishes for a parent that is gone or a loop of parents", async () => {
  const projects = [
    project("ping", { parentId: "space-pong" }),
    project("pong", { parentId: "space-ping" }),
    project("orphan", { parentId: "gone" }),
  ];
  await openAgentsView({ projects });
  assert.deepEqual(await restingLines(), ["orphan", "Default", "ping", "pong"]);
});

test("pinned things come first, and New project goes with the projects' own heading", async () => {
  const projects = nest();
  projects[2]!.pinned = true;
  await openAgentsView({ projects, chats: [chat("Feed", 1, { pinned: true })] });
  await person.click(projectButton("space-shop"));
  assert.deepEqual(await restingLines(), [
    "web",
    "Feed",
    "# Projects",
    "blog",
    "shop",
    "api",
    "docs",
    "Default",
  ]);
  assert.equal(find("#agentSpacesHeading").textContent, "Pinned");

  const buttons = [...document.querySelectorAll('.agent-nav-pane [aria-label="New project"]')].filter(
    (button) => button.checkVisibility(),
  );
  assert.deepEqual(buttons, [find(".agent-space-section button")]);
  await person.click(buttons[0]!);
  await until(dialog.isOpen);
  await person.press("Escape");
  await until(() => !dialog.isOpen());
});

test("a tile shows the most urgent of its own chats, a row's icon those of the row", async () => {
  const inShop = { repoPath: "/work/shop" };
  const chats = [
    chat("Routes", 3, { ...inShop, worktreeId: "api" }),
    chat("Tokens", 2, { ...inShop, worktreeId: "api" }),
    chat("Broke", 1, { ...inShop, worktreeId: "removed", messages: [{ ...said("No."), kind: "error" }] }),
    chat("Forms", 1, { repoPath: "/work/web", messages: [said("Done.")] }),
  ];
  await openAgentsView({ projects: nest(), chats });
  await person.click(projectButton("space-shop"));
  await restingLines();
  bridge.begin("Routes");
  bridge.begin("Tokens");
  const shown = (button: HTMLElement) => [
    button.querySelector<HTMLElement>("[data-status]")!.dataset.status,
    button.ariaLabel,
  ];
  assert.deepEqual(shown(projectButton("space-shop")), [
    "error",
    "shop, 3 inside: 1 agent ended in an error, 2 agents working",
  ]);
  assert.deepEqual(shown(rowButton("api")), ["working", "api: 2 agents working"]);
  assert.deepEqual(shown(rowButton("docs")), ["idle", "docs"]);
  assert.deepEqual(shown(projectButton("space-web")), ["unread", "web: 1 agent with an unread answer"]);
});

test("the keyboard walks through projects and rows, and starts a chat in one", async () => {
  await openAgentsView({ projects: nest() });
  projectButton("space-blog").focus();
  await person.press("ArrowDown");
  await person.press("ArrowDown");
  assert.deepEqual([document.activeElement, state.activeWorktreeId], [rowButton("api"), "api"]);

  await person.press("Tab");
  assert.equal(document.activeElement?.ariaLabel, "New agent in api");
  await person.press("Enter");
  await until(() => linesOf("agentNavList").includes("Untitled") && document.activeElement === messageBox());
  const [{ repoPath, cwd, worktreeId }] = bridge.calls("chatCreate")[0]!;
  assert.deepEqual([repoPath, cwd, worktreeId], ["/work/shop", "/work/rows/api", "api"]);
});
