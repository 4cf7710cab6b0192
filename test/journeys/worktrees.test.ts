import assert from "node:assert/strict";
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { dirname, join } from "node:path";
import { test } from "node:test";
import { openApp } from "../app.ts";
import { git, repository } from "../git.ts";
import { until } from "../until.ts";
import {
  CONVERSATION,
  makeProject,
  makeWorktree,
  middleOf,
  nameWorktree,
  newChat,
  pickFromMenu,
  projectRow,
  visitAgents,
} from "./visitor.ts";

const ROW_NAMES = ".agent-worktree-item [data-full]";
const LINUX = { skip: process.platform !== "linux" };

test(
  "two agents work in two worktrees; then the project is moved, used again, and put in the Trash",
  LINUX,
  async (t) => {
    const open = await openApp(t, { env: { XDG_DATA_HOME: "" } });
    const { computer } = open;
    const edit = (name: string) => [
      { edit: "notes.txt", old: "first", new: name },
      { until: "both" },
      { shell: 'echo "I see $(cat notes.txt)."' },
    ];
    // This cue comes first: a thread that the move has lost is handed the earlier messages too, with their
    // cues.
    const where = [{ shell: "git rev-parse --show-toplevel" }];
    computer.stage.play({
      claude: { replies: { Where: where, "Go left": edit("left"), "Go right": edit("right") } },
    });
    const visitor = await visitAgents(open);
    repository(join(computer.home, "code", "shop"));
    const clients = await makeProject(open, visitor, "clients");
    const shop = await makeProject(open, visitor, "shop");

    for (const name of ["left", "right"]) {
      await makeWorktree(visitor, "shop", name);
      await newChat(visitor);
      await visitor.type(`Go ${name}\n`);
      await until(() => readFileSync(join(shop, ".worktrees", name, "notes.txt"), "utf8") === `${name}\n`);
    }
    async function dragIntoClients(): Promise<void> {
      await visitor.readsAll(".t-scrim", []);
      await visitor.drag(
        await middleOf(visitor, projectRow("shop")),
        await middleOf(visitor, projectRow("clients")),
      );
      await visitor.use(".t-dialog .t-btn--primary");
      await visitor.readsAll(".t-scrim, .agent-space-item:disabled", []);
    }
    await dragIntoClients();
    await visitor.reads("#toast", "Wait for this project's agents and jobs to finish, then move it.");
    computer.stage.release("both");
    await visitor.reads(CONVERSATION, "I see right.");
    await visitor.use('.agent-worktree-item:has([data-full="left"])');
    await visitor.reads(CONVERSATION, "I see left.");
    assert.equal(git(shop, "status", "--short"), "");
    await visitor.reads(".agent-nav-ram-text", "B");

    const chats = await open.app.chats.listChats(shop);
    await until(() => !chats.some(({ id }) => open.app.turns.isWorking(id)), "the chats are named");
    await dragIntoClients();
    await visitor.reads("#toast", "Moved shop into clients");
    await visitor.press("Control+L");
    await visitor.type("Where\n");
    await visitor.reads(CONVERSATION, join(realpathSync(clients), "shop", ".worktrees", "left"));
    await until(() => !chats.some(({ id }) => open.app.turns.isWorking(id)), "the turn is over");

    await pickFromMenu(visitor, projectRow("shop"), "Delete");
    await visitor.sees(".agent-delete-dialog .t-btn--primary:focus");
    await visitor.use("#agentDeleteFolder");
    await visitor.type("delete");
    await visitor.use(".agent-delete-dialog .t-btn--destructive");
    await visitor.reads("#toast", "Deleted shop. Folder moved to Trash.");
    assert.deepEqual([existsSync(shop), readdirSync(clients)], [false, [".git"]]);

    rmSync(clients, { recursive: true });
    await pickFromMenu(visitor, projectRow("clients"), "Delete");
    // Once the dialog is open, it gives its own button the focus. Enter would then cancel.
    await visitor.sees(".agent-delete-dialog .t-btn--primary:focus");
    await visitor.use(".agent-delete-dialog .t-btn--destructive");
    await visitor.readsAll(".agent-space-name", ["Default"]);
  },
);

test("a project whose folder was moved on the disk is picked again, and all its chats go on there", async (t) => {
  const open = await openApp(t);
  const { home, stage } = open.computer;
  stage.play({ claude: { replies: { Where: [{ shell: "git rev-parse --show-toplevel" }] } } });
  const visitor = await visitAgents(open);
  repository(join(home, "code", "shop"));
  const shop = await makeProject(open, visitor, "shop");
  await newChat(visitor);
  await visitor.type("Where\n");
  await visitor.reads(CONVERSATION, realpathSync(shop));
  await makeWorktree(visitor, "shop", "left");
  await newChat(visitor);
  await visitor.type("Where\n");
  await visitor.reads(CONVERSATION, join(realpathSync(shop), ".worktrees", "left"));
  const chats = await open.app.chats.listChats(shop);
  await until(() => !chats.some(({ id }) => open.app.turns.isWorking(id)), "the chats are named");
  // After the move, the first save would show a message of its own. So nothing may be left to save.
  await open.app.chats.saveAll();

  mkdirSync(join(home, "code", "sold"));
  renameSync(shop, join(home, "code", "sold", "shop"));
  await visitor.press("Control+T");
  await visitor.reads("#toast", "That project folder is gone. Pick it again.");
  const moved = realpathSync(await makeProject(open, visitor, "sold/shop"));

  await visitor.readsAll(".agent-space-name", ["Default", "shop"]);
  for (const [row, folder] of [
    ['.agent-worktree-item:has([data-full="left"])', join(moved, ".worktrees", "left")],
    [projectRow("shop"), moved],
  ] as const) {
    await visitor.use(row);
    await visitor.press("Control+L");
    await visitor.type("Where\n");
    await visitor.reads(CONVERSATION, folder);
  }
});

test("a worktree is listed though its window was closed, or loaded again, while git made it", async (t) => {
  const open = await openApp(t);
  const { home } = open.computer;
  const hook = join(repository(join(home, "code", "shop")), ".git", "hooks", "post-checkout");
  const go = join(home, "go");
  mkdirSync(dirname(hook), { recursive: true });
  writeFileSync(hook, `#!/bin/sh\nuntil rm '${go}'; do sleep 0.1; done 2> /dev/null`, { mode: 0o755 });
  let visitor = await visitAgents(open);
  const shop = await makeProject(open, visitor, "shop");
  async function beginWorktree(name: string): Promise<void> {
    await nameWorktree(visitor, "shop", name);
    await until(() => existsSync(join(shop, ".worktrees", name, "notes.txt")));
  }

  await beginWorktree("left");
  open.app.mainWindow.window()!.close();
  writeFileSync(go, "");
  await until(() => !existsSync(go), "the hook's end");
  await open.app.router.openDashboard("agents", { userAsked: true });
  visitor = await visitAgents(open);
  await visitor.use(projectRow("shop"));
  await visitor.readsAll(ROW_NAMES, ["left"]);

  await beginWorktree("right");
  await visitor.page.run("window.isOld = true");
  visitor.page.reload();
  await until(
    async () => (await visitor.page.run("window.isOld").catch(() => true)) !== true,
    "the new page",
  );
  visitor = await visitAgents(open);
  await visitor.use(projectRow("shop"));
  await visitor.readsAll(ROW_NAMES, ["left"]);
  writeFileSync(go, "");
  await visitor.readsAll(ROW_NAMES, ["left", "right"]);
});
