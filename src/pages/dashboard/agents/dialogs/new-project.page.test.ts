import { chatRecord, project } from "../../../../../test/pages/agents/records.ts";
import { bridge, openAgentsView, toastText } from "../../../../../test/pages/agents/view.ts";
import { assert, person, picture, test, until } from "../../../../../test/pages/harness.ts";
import { cleanProperties } from "../../../../common/rules/analytics/values.ts";
import { dialog } from "../../../design/dialog.ts";
import { createUntitledAgent } from "../model/actions/new-chat.ts";
import { loaded } from "../model/chats/loaded-chats.ts";
import { setActiveSpace } from "../model/chats/open-chat.ts";
import { activeSpace } from "../model/chats/selection.ts";
import { endWelcome } from "../model/chats/welcome-state.ts";
import { element } from "../model/frame.ts";
import { state } from "../model/state.ts";

const name = () => element<HTMLInputElement>("agentProjectName")!;
const error = () => element("agentProjectError")!.textContent;

async function openDialog(): Promise<void> {
  dialog.close(true);
  await openAgentsView({ projects: [project("shop")] });
  await person.click(element("agentNewSpaceBtn")!);
  await until(() => document.activeElement === name());
}

async function pick(...paths: string[]): Promise<void> {
  const asked = bridge.calls("pickSpaceFolder").length;
  bridge.answer("pickSpaceFolder", () => ({ ok: true, paths, path: paths[0]!, name: "" }));
  element("agentProjectAddFolder")!.focus();
  await person.press("Enter");
  await until(() => bridge.calls("pickSpaceFolder").length > asked && document.activeElement === name());
}

test("one folder makes a project of its name, which is opened, stored and given Git", async () => {
  await openDialog();
  bridge.answer("initProjectGit", () => ({ ok: true, initialized: true }));
  await pick("/work/wrong");
  await person.click(document.querySelector('[aria-label="Remove /work/wrong"]')!);
  await pick("/work/blog");
  assert.equal(name().value, "blog");
  await person.press("Enter");
  await until(() => toastText() === "Git is set up in blog.");
  assert.equal(dialog.isOpen(), false);
  assert.equal(activeSpace()?.path, "/work/blog");
  assert.match(localStorage.getItem("tamsel_agent_spaces")!, /\/work\/blog/);
  const [event, props] = bridge.calls("track").find(([event]) => event === "project_created")!;
  assert.deepEqual(cleanProperties(event, props), props);
});

test("after the dialog the keys go into a message, whose first chat is made in the new project", async () => {
  const ways = {
    Enter: () => person.press("Enter"),
    button: () => person.click(element("agentProjectSave")!),
  };
  for (const [way, create] of Object.entries(ways)) {
    await openDialog();
    endWelcome();
    await pick("/work/blog");
    await person.type("Posts");
    assert.equal(name().value, "Posts", "in the place of the folder's name");
    await create();
    await person.type(" a b");
    assert.deepEqual(
      [dialog.isOpen(), element<HTMLTextAreaElement>("agentComposerInput")!.value],
      [false, " a b"],
      way,
    );
    await picture("project-made");
    await person.press("Enter");
    await until(() => bridge.calls("chatSend").length > 0);
    assert.equal(bridge.calls("chatSend")[0]![0].repoPath, "/work/blog");
    for (const turn of bridge.turns.values()) turn.end("Done.");
  }
});

test("words for one new project stay with it, and never stand in the box of the next", async () => {
  const box = () => element<HTMLTextAreaElement>("agentComposerInput")!.value;
  const makeProject = async (path: string) => {
    await until(() => !document.querySelector(".t-scrim"), "the dialog before to be gone");
    await person.click(element("agentNewSpaceBtn")!);
    await pick(path);
    await person.press("Enter");
    await until(() => activeSpace()?.path === path);
  };
  await openDialog();
  dialog.close(true);
  await makeProject("/work/blog");
  const blog = state.activeSpaceId;
  await person.type("Delete the old posts");
  await makeProject("/work/docs");
  assert.equal(box(), "");
  await person.press("Control+Z");
  assert.equal(box(), "");
  await person.type("Write a guide");

  setActiveSpace(blog);
  assert.equal(box(), "Delete the old posts");
  // At once: a project without chats soon shows that it has none, in the box's place.
  element("agentSendBtn")!.click();
  await until(() => bridge.calls("chatSend").length > 0);
  const [{ repoPath, text }] = bridge.calls("chatSend")[0]!;
  assert.deepEqual([repoPath, text], ["/work/blog", "Delete the old posts"]);
});

test("further folders become rows, told apart by their paths where their names are the same", async () => {
  await openDialog();
  await person.type("Both");
  await pick("/work/app", "/work/a/lib");
  await pick("/work/a/lib", "/work/b/lib");
  await picture("new-project");
  assert.equal(bridge.calls("pickSpaceFolder")[1]![0].startIn, "/work/a");
  await person.click(element("agentProjectSave")!);
  await until(() => activeSpace()?.name === "Both");
  assert.deepEqual(activeSpace()!.extraDirs, ["/work/a/lib", "/work/b/lib"]);
  assert.deepEqual(
    activeSpace()!.workspaces!.map((row) => row.name),
    ["lib", "/work/b/lib"],
  );
  assert.deepEqual(bridge.calls("initProjectGit"), []);
});

test("a project that is added again lists the places of its chats, as far as they still stand", async () => {
  await openDialog();
  const chatIn = (worktreeId: string, cwd: string) => ({
    ...chatRecord({ cwd, worktreeId }),
    repoPath: "/work/blog",
  });
  const places = ["left", "left", "gone"].map((slug) => [`wt-${slug}`, `/work/blog/.worktrees/${slug}`]);
  const others = [
    ["wt-docs", "/work/blog/docs"],
    ["wt-lib", "/elsewhere/lib"],
    ["wt-old", "/work/old-name/.worktrees/old"],
    ["wt-notes", "/work/old-name/notes"],
  ];
  const notes = { name: "notes", path: "/work/old-name/notes", branchSlug: "", repos: [], isWorktree: false };
  state.spaces.push(project("old", { path: "/work/old-name", workspaces: [{ id: "wt-notes", ...notes }] }));
  for (const [id, cwd] of [...places, ...others]) {
    const chat = chatIn(id!, cwd!);
    bridge.chats.set(chat.id, chat);
  }
  bridge.answer("inspectProjectRow", ({ folder }) => {
    const branchSlug = folder.split("/.worktrees/")[1] ?? "";
    const place = {
      path: folder.replace("old-name", "blog"),
      branchSlug,
      repos: [],
      isWorktree: branchSlug !== "",
    };
    return branchSlug === "gone" || folder === notes.path
      ? { ok: false, error: "That worktree is gone." }
      : { ok: true, ...place };
  });
  await pick("/work/blog", "/elsewhere/lib");
  await person.press("Enter");
  const rows = () =>
    activeSpace()?.workspaces?.map(({ id, name, isWorktree }) => [id, name, isWorktree]) ?? [];
  await until(() => rows().length === 5);
  assert.deepEqual(rows().sort(), [
    ["wt-docs", "docs", false],
    ["wt-left", "left", true],
    ["wt-lib", "lib", false],
    ["wt-notes", "notes", false],
    ["wt-old", "old", true],
  ]);
  assert.deepEqual(
    bridge
      .calls("chatMove")
      .map(([{ cwd }]) => cwd)
      .sort(),
    ["/work/blog/.worktrees/old", "/work/blog/notes"],
  );
});

test("what is missing or taken is said, and the dialog stays", async () => {
  await openDialog();
  assert.ok(element<HTMLButtonElement>("agentProjectSave")!.disabled);
  await person.press("Enter");
  assert.equal(error(), "Give the project a name.");
  await person.type("SHOP");
  await person.press("Enter");
  assert.equal(error(), "Add at least one source folder.");
  await pick("/elsewhere/shop");
  await person.press("Enter");
  assert.equal(error(), "A project with this name already exists. Choose another name.");
  assert.ok(dialog.isOpen());
});

test("a project whose folder was moved comes back whole when the folder is picked again", async () => {
  await openDialog();
  const [from, to] = ["/work/shop", "/elsewhere/store"];
  const fix = { id: "wt-fix", name: "fix", path: `${from}/.worktrees/fix`, branchSlug: "fix", repos: [] };
  Object.assign(state.spaces.find(({ path }) => path === from)!, {
    name: "My shop",
    extraDirs: ["/work/lib"],
    workspaces: [fix],
  });
  const chat = { ...chatRecord({ cwd: fix.path, worktreeId: fix.id }), repoPath: to };
  bridge.chats.set(chat.id, chat);
  bridge.answer("pickSpaceFolder", () => ({ ok: true, paths: [to], path: to, name: "" }));
  bridge.answer("formerProjectFolder", () => ({ ok: false, error: "An agent still works there." }));
  await person.click(element("agentProjectAddFolder")!);
  await until(() => error() === "An agent still works there.");
  assert.ok(element<HTMLButtonElement>("agentProjectSave")!.disabled);
  bridge.answer("formerProjectFolder", (folder) => ({ ok: true, path: folder === to ? from : "" }));
  await pick(to);
  await person.press("Enter");
  await until(() => bridge.calls("chatMove").length === 1);
  const there = state.spaces.filter(({ path, name }) => path === to || name === "My shop");
  assert.deepEqual(
    there.map(({ id, name, path, extraDirs }) => [id, name, path, extraDirs]),
    [["space-shop", "My shop", to, ["/work/lib"]]],
  );
  assert.deepEqual([dialog.isOpen(), state.chats[0]?.spaceId], [false, "space-shop"]);
  assert.equal(bridge.calls("inspectProjectRow")[0]![0].folder, `${from}/.worktrees/fix`);
  assert.equal(bridge.calls("chatMove")[0]![0].cwd, `${to}/.worktrees/fix`);
});

test("a chat that came from another disk says no more that its former folder is gone", async () => {
  await openDialog();
  const chat = chatRecord({ title: "Cart" });
  bridge.chats.set(chat.id, { ...chat, repoPath: "/disk/store" });
  loaded.chatById.set(chat.id, { ...chat, unsaved: "That project folder is gone." });
  await pick("/disk/store");
  await person.press("Enter");
  await until(() => state.chats.some(({ id }) => id === chat.id));
  await until(() => !loaded.chatById.get(chat.id)?.unsaved);
});

test("the folder of a project that is there changes that project, however its path is written", async () => {
  await openDialog();
  const before = state.spaces.length;
  await person.type("Store");
  await pick("/work/shop/");
  await person.press("Enter");
  assert.deepEqual(
    [state.spaces.length, activeSpace()?.id, activeSpace()?.name],
    [before, "space-shop", "Store"],
  );
  assert.deepEqual(bridge.calls("initProjectGit"), []);
});

test("a project that moves here from another workspace says so", async () => {
  await openDialog();
  const before = state.workspaces.current().name;
  dialog.close(true);
  state.workspaces.create("Second");
  await person.click(element("agentNewSpaceBtn")!);
  await pick("/work/shop");
  await person.press("Enter");
  await until(() => toastText() === `shop moved here from ${before}.`);
});

test("a click beside the dialog closes it while it is empty; what was filled in stays until it is closed", async () => {
  const beside = { x: 20, y: 400 };
  await openDialog();
  await person.drag(name(), beside);
  assert.ok(dialog.isOpen(), "a selection that ends beside it");
  await person.click(beside);
  assert.deepEqual([dialog.isOpen(), document.activeElement], [false, element("agentNewSpaceBtn")]);

  await openDialog();
  await person.type("Half a name");
  await person.click(beside);
  assert.ok(dialog.isOpen(), "a name");
  name().value = "";
  await pick("/work/blog");
  name().value = "";
  await person.click(beside);
  assert.ok(dialog.isOpen(), "a folder");
  await person.click(element("agentProjectClose")!);

  await openDialog();
  assert.equal(name().value, "");
  await person.click(element("agentProjectClose")!);
  assert.equal(dialog.isOpen(), false);
});

test("a chooser that fails is told in the dialog", async () => {
  await openDialog();
  bridge.answer("pickSpaceFolder", () => Promise.reject(new Error("No chooser.")));
  await person.click(element("agentProjectAddFolder")!);
  await until(() => error() === "No chooser.");
});

test("a chat that opens behind the dialog leaves the caret in it", async () => {
  await openDialog();
  await createUntitledAgent();
  assert.equal(document.activeElement, name());
});
