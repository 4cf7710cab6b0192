import { assertAccessible } from "../../../../../../test/pages/accessibility.ts";
import { project } from "../../../../../../test/pages/agents/records.ts";
import {
  bridge,
  openAgentsView,
  reloadAgentsView,
  toastText,
} from "../../../../../../test/pages/agents/view.ts";
import { assert, person, picture, test, until } from "../../../../../../test/pages/harness.ts";
import { dialog } from "../../../../design/dialog.ts";
import { menu } from "../../../../design/menu.ts";
import { createUntitledAgent } from "../../model/actions/new-chat.ts";
import { endWelcome } from "../../model/chats/welcome-state.ts";
import { findSpace } from "../../model/projects/project-tree.ts";
import { state } from "../../model/state.ts";
import { foldProject } from "../projects/project-state.ts";
import {
  find,
  inDialog,
  menuItems,
  openMenuOf,
  pick,
  pickFrom,
  press,
  projectButton,
  restingLines,
  row,
  rowButton,
} from "../sidebar.fixture.ts";

const labels = () =>
  menuItems().map(({ textContent, ariaDisabled }) => (ariaDisabled ? `(${textContent})` : textContent));
const rowNames = () => findSpace("space-shop")?.workspaces?.map(({ name }) => name);

async function openShop(
  workspaces = [row("API"), row("docs", { isWorktree: false })],
  switches = {},
): Promise<void> {
  await openAgentsView({
    projects: [project("shop", { workspaces }), project("blog", { path: "" })],
    switches,
  });
  foldProject("space-shop", true);
  await restingLines();
  bridge.answer("inspectWorktreeFolder", ({ repoPath }) => ({
    ok: true,
    hasRepositories: true,
    canCreateWorktree: repoPath !== "/young",
  }));
  bridge.answer("createProjectWorktree", ({ repoPath, name, useWorktree }) => ({
    ok: true,
    name,
    path: useWorktree ? `${repoPath}/${name}` : repoPath,
    isWorktree: useWorktree,
    branchSlug: useWorktree ? "branch" : "",
    repos: [],
    notes: ["Made.", "Mind."],
  }));
}

test("a project's menu offers what can be done with that project", async () => {
  await openShop();
  bridge.answer("inspectWorktreeFolder", () => ({
    ok: true,
    hasRepositories: false,
    canCreateWorktree: false,
  }));
  const answer = bridge.hold("inspectWorktreeFolder");
  await person.move(projectButton("space-shop"));
  await person.click(find(".agent-space-more"));
  await until(menu.isOpen);
  assert.equal(menuItems()[3]?.title, "Checking this folder...");
  answer();
  await until(() => labels()[3] === "(New worktree...Needs Git)");
  assert.equal(
    labels().toSpliced(3, 1).join(),
    "Pin project,Collapse chats,New folder...,Rename,Move down,Delete,Properties...",
  );
  await picture("project-menu");
  await assertAccessible("project-menu");
  await person.click(find(".agent-space-more"));
  await until(() => !menu.isOpen());

  await openMenuOf(projectButton("default"));
  assert.equal(labels().join(), "Pin project,Rename,Move up,Delete,Properties...");
  await pick("Move up");
  await openMenuOf(projectButton("space-blog"));
  assert.equal(labels().slice(1, 3).join(), "(New folder...),(New worktree...)");
  await pick("Pin project");
  assert.equal((await restingLines()).join(), "blog,# Projects,shop,API,docs,Default");
});

test("a name is typed in place: Escape drops it, a folder's must be new, and Default keeps its own", async () => {
  await openShop();
  async function rename(line: HTMLElement, typed: string, key = "Enter"): Promise<void> {
    await person.click(line, { count: 2 });
    await until(() => document.activeElement?.matches(".agent-row-rename"));
    await person.type(typed);
    await person.press(key);
  }
  await rename(rowButton("docs"), "api");
  assert.equal(toastText(), '"api" is already used in this project.');
  await rename(rowButton("docs"), "dropped", "Escape");
  await rename(rowButton("API"), " Docs ");
  await rename(projectButton("default"), "Scratch");
  await reloadAgentsView();
  assert.deepEqual([rowNames(), findSpace("default")?.name], [["Docs", "docs"], "Scratch"]);
});

test("the dialog makes a worktree, or an entry of a new name where there is no commit", async () => {
  await openShop();
  endWelcome();
  const typeName = async (name: string) => {
    await until(() => dialog.isOpen() && document.activeElement?.id === "agentWorktreeName");
    find<HTMLInputElement>("#agentWorktreeName").select();
    await person.type(name);
  };
  await pickFrom(projectButton("space-shop"), "New worktree...");
  await press("Create");
  assert.equal(inDialog("#agentWorktreeError").textContent, "Give the worktree a name.");
  await typeName("api");
  await picture("create-worktree");
  await assertAccessible("create-worktree");
  await press("Create");
  await until(() => toastText() === "Made. Mind.");
  assert.deepEqual(bridge.calls("createProjectWorktree")[0]?.[0].takenSlugs, ["API", "docs"]);
  const folder = `${findSpace("space-shop")?.path}/api`;
  assert.equal(find("#agentSpacesList .active").title, folder);
  // The menu's button must not have the keys: words would press what stands in the menu.
  await person.type("Try new colours");
  await person.press("Enter");
  await until(() => bridge.calls("chatSend").length > 0);
  assert.equal(bridge.calls("chatSend")[0]![0].text, "Try new colours");
  assert.equal(bridge.calls("chatCreate")[0]![0].cwd, folder);
  for (const turn of bridge.turns.values()) turn.end("Done.");

  await pickFrom(projectButton("space-shop"), "New worktree...");
  bridge.answer("pickSpaceFolder", () => ({ ok: true, path: "/young", paths: [], name: "young" }));
  await press("Change");
  await until(() =>
    inDialog("#agentWorktreeAvailability").textContent.startsWith("A worktree needs a first commit."),
  );
  inDialog("input").focus();
  await typeName("Docs");
  await press("Create");
  assert.equal(inDialog("#agentWorktreeError").textContent, '"Docs" is already used in this project.');
  await typeName("Young");
  await person.press("Enter");
  await until(() => !dialog.isOpen());
  assert.deepEqual(
    [rowNames()?.at(-1), findSpace("space-shop")?.workspaces?.at(-1)?.isWorktree],
    ["Young", false],
  );
});

test("a folder becomes a row once, and one of a used name is called by its path", async () => {
  await openShop();
  bridge.answer("pickSpaceFolder", () => ({
    ok: true,
    path: "/work/shop/web/docs",
    paths: [],
    name: "docs",
    relative: "web/docs",
  }));
  bridge.answer("initProjectGit", () => ({ ok: true, initialized: true }));
  for (const told of ["Git is set up in web/docs.", "web/docs is already in shop."]) {
    await pickFrom(projectButton("space-shop"), "New folder...");
    await until(() => toastText() === told);
  }
  assert.deepEqual(rowNames(), ["API", "docs", "web/docs"]);
});

test("with the switch on, a new agent gets the next numbered worktree, or starts in the project", async () => {
  await openShop([row("Worktree 2")], { agentNewWorktree: true });
  const { path } = findSpace("space-shop")!;
  const first = await createUntitledAgent();
  const second = await createUntitledAgent();
  assert.deepEqual(
    [first?.cwd, first?.worktreeId, second?.cwd],
    [`${path}/Worktree 3`, state.activeWorktreeId, first?.cwd],
  );
  assert.equal(bridge.calls("createProjectWorktree")[0]?.[0].isMadeUp, true);

  bridge.answer("createProjectWorktree", () => ({ ok: false, error: "No commit." }));
  state.activeWorktreeId = null;
  assert.equal((await createUntitledAgent())?.cwd, path);
  assert.equal(toastText(), "No commit. The agent started in the project folder instead.");
});
