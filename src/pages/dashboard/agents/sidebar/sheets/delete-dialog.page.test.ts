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
import { refreshChats } from "../../model/chats/chat-list-loading.ts";
import { setDraft } from "../../model/chats/message-box.ts";
import { setDescription } from "../../model/projects/project-details.ts";
import { setSpaceIcon } from "../../model/projects/project-icons.ts";
import { findSpace } from "../../model/projects/project-tree.ts";
import { state } from "../../model/state.ts";
import { foldProject } from "../projects/project-state.ts";
import {
  chat,
  dialogButton,
  inDialog,
  messageBox,
  pickFrom,
  press,
  projectButton,
  restingLines,
  row,
  rowButton,
} from "../sidebar.fixture.ts";

const folderRow = (name: string, path: string) => row(name, { path, isWorktree: false });

async function openShop(open: string): Promise<void> {
  const workspaces = [folderRow("docs", "/docs"), folderRow("shared", "/work")];
  const projects = [
    project("shop", { path: "/work/shop", extraDirs: ["/docs/", "/work"], workspaces }),
    project("web", { path: "/work/shop/web", parentId: "space-shop" }),
    project("shopping", { path: "/work/shopping" }),
  ];
  await openAgentsView({
    projects,
    chats: [chat("Cart", 1), chat("Guide", 2, { worktreeId: "docs" })],
    open,
  });
  foldProject("space-shop", true);
  await restingLines();
}

async function openDialog(line: HTMLElement): Promise<void> {
  await pickFrom(line, "Delete");
  await until(() => dialog.isOpen() && document.activeElement === dialogButton("Cancel"));
}

test("the folder goes only after the word was typed, and nothing of the projects is left in the store", async () => {
  await openShop("Cart");
  setDraft("Cart", { text: "Half a thought", attachments: [], pastes: [] });
  setSpaceIcon("space-web", { kind: "letter", value: "W" });
  for (const key of ["space-shop", "space-shop/wt:docs", "space-shopping"]) setDescription(key, "About");
  bridge.answer("deleteProject", () => ({ ok: false, error: "Stop the agents." }));
  await openDialog(projectButton("space-shop"));
  assert.match(inDialog().textContent, /Its nested projects and worktreesKept/);

  await person.click(inDialog("#agentDeleteFolder"));
  await person.type("delet");
  assert.deepEqual(
    [dialogButton("Delete").disabled, inDialog("#agentDeleteFolderFate h3").textContent],
    [true, "Moved to the Trash"],
  );
  await person.type("e");
  await press("Delete");
  await until(() => inDialog("#agentDeleteError").textContent === "Stop the agents.");
  await picture("delete-project");
  await assertAccessible("delete-project");

  // As for a folder that is gone, the main process knows of no chats.
  bridge.answer("deleteProject", () => ({ ok: true, chatIds: [], folderTrashed: true }));
  const finish = bridge.hold("deleteProject");
  await press("Delete");
  await person.press("Escape");
  assert.deepEqual([dialog.isOpen(), findSpace("space-shop") !== null], [true, true]);
  finish();
  await until(() => !dialog.isOpen());

  const [{ projects, deleteFolder, keptPaths }] = bridge.calls("deleteProject")[1]!;
  assert.deepEqual(
    [projects.map(({ id }) => id), deleteFolder, keptPaths[0]],
    [["space-shop", "space-web"], true, "/work/shopping"],
  );
  assert.deepEqual(
    [await restingLines(), state.activeSpaceId, state.chats],
    [["shopping", "Default"], "space-shopping", []],
  );
  assert.equal(toastText(), "Deleted shop. Folder moved to Trash.");
  const left = ["tamsel_agent_space_icons", "tamsel_agent_space_details", "tamsel-composer-draft:Cart"];
  assert.deepEqual(
    left.map((key) => localStorage.getItem(key)),
    [null, '{"space-shopping":{"description":"About"}}', null],
  );
});

test("a project whose folder was renamed and added again goes without the words of its chats", async () => {
  const projects = [project("renamed", { path: "/work/new" }), project("gone", { path: "/work/old" })];
  await openAgentsView({ projects, chats: [chat("Cart", 1)], open: "Cart" });
  state.chats.push({ ...state.chats[0]!, spaceId: "space-gone" });
  setDraft("Cart", { text: "Half a thought", attachments: [], pastes: [] });
  bridge.answer("deleteProject", () => ({ ok: true, chatIds: [], folderTrashed: false }));
  bridge.answer("chatList", () => ({ ok: false, error: "Its folder is away." }));
  await refreshChats();
  await openDialog(projectButton("space-gone"));
  assert.match(
    inDialog().textContent,
    /Deleted for goodThe projectKeptThe folder and its filesThe chats of gone, which can't be read now/,
  );
  await press("Delete");
  await until(() => !dialog.isOpen());
  assert.match(localStorage.getItem("tamsel-composer-draft:Cart") ?? "", /Half a thought/);
  assert.deepEqual(
    state.chats.map(({ id, spaceId }) => [id, spaceId]),
    [["Cart", "space-renamed"]],
  );
});

test("a deleted row takes its folder out of what new chats may touch", async () => {
  await openShop("Guide");
  bridge.answer("deleteProject", () => ({
    ok: true,
    chatIds: bridge.chats.delete("Guide") ? ["Guide"] : [],
    folderTrashed: false,
  }));
  await openDialog(rowButton("docs"));
  await press("Delete");
  await until(() => toastText() === "Deleted docs." && document.activeElement === messageBox());
  assert.deepEqual(
    [findSpace("space-shop")?.extraDirs, state.activeWorktreeId, state.activeChatId],
    [["/work"], null, "Cart"],
  );
});

test("what a worktree's folder holds is told before it goes, and its branch stays", async () => {
  const edit = (path: string, place: string) => ({ path, place, text: "New", size: 3, mtimeMs: 1 });
  const unsaved = {
    file1: edit("/work/rows/login/notes.md", "space-shop/wt:login"),
    file2: edit("/work/shop/other.md", "space-shop"),
  };
  await openAgentsView({
    projects: [project("shop", { path: "/work/shop", workspaces: [row("login")] })],
    chats: [chat("Cart", 1)],
    open: "Cart",
    stored: { tamsel_preview_unsaved: JSON.stringify(unsaved) },
    prepare(bridge) {
      const status = { worktreePath: "", clean: false, fileCount: 2, files: [], diffSummary: "" };
      bridge.answer("getWorktreeStatus", () => ({ ok: true, status }));
      bridge.answer("folderBranch", () => ({ ok: true, branch: "sign-in" }));
    },
  });
  const told = () => inDialog("#agentDeleteWarning").textContent;
  await openDialog(rowButton("login"));
  const changes = "The folder and its files2 files with changes that are not committed";
  await until(() => told().includes("sign-in"));
  assert.equal(
    told(),
    `Deleted for goodThe worktree and all its chatsYour unsaved changes to notes.mdKept${changes}The branch “sign-in”`,
  );
  await person.click(inDialog("#agentDeleteFolder"));
  assert.ok(told().endsWith(`Moved to the Trash${changes}KeptThe branch “sign-in”`));
  await picture("delete-worktree");
  await assertAccessible("delete-worktree");

  await person.press("Escape");
  await openDialog(projectButton("space-shop"));
  assert.match(told(), /Your unsaved changes to notes.md and other.md/);
});

test("a shared folder and the Default project's can't go to the Trash, and Default stays deleted", async () => {
  await openShop("Cart");
  bridge.answer("deleteProject", () => ({ ok: true, chatIds: [], folderTrashed: false }));
  const trash = () => [
    inDialog("#agentDeleteFolder").matches(":disabled"),
    inDialog("#agentDeleteFolderHelp").textContent,
  ];
  await openDialog(rowButton("shared"));
  assert.deepEqual(trash(), [true, "The folder is shared with another row, so it will stay on disk."]);
  await person.press("Escape");
  await until(() => !document.querySelector(".t-scrim"));

  await openDialog(projectButton("default"));
  assert.deepEqual(trash(), [true, ""]);
  await press("Delete");
  await until(() => !dialog.isOpen());
  await reloadAgentsView();
  assert.equal(findSpace("default"), null);
});
