import { assertAccessible } from "../../../../../../test/pages/accessibility.ts";
import { listed, project } from "../../../../../../test/pages/agents/records.ts";
import {
  bridge,
  openAgentsView,
  reloadAgentsView,
  toastText,
} from "../../../../../../test/pages/agents/view.ts";
import { assert, person, picture, test, until } from "../../../../../../test/pages/harness.ts";
import { dialog } from "../../../../design/dialog.ts";
import { menu } from "../../../../design/menu.ts";
import { findSpace } from "../../model/projects/project-tree.ts";
import { state } from "../../model/state.ts";
import {
  chat,
  chatButton,
  find,
  inDialog,
  menuItems,
  openMenuOf,
  pick,
  press,
  projectButton,
  restingLines,
  row,
  rowButton,
} from "../sidebar.fixture.ts";
import { foldProject } from "./project-state.ts";

const shop = () =>
  project("shop", {
    path: "/work/shop",
    extraDirs: ["/work/shop/docs", "/work/shopping"],
    workspaces: [
      row("api", {
        path: "/work/shop/.worktrees/api",
        repos: [{ name: "shop", path: "/work/shop/.worktrees/api" }],
      }),
      row("docs", { path: "/work/shop/docs", branchSlug: "", isWorktree: false }),
    ],
  });

async function openShop(more: Parameters<typeof openAgentsView>[0] = {}): Promise<void> {
  const projects = [
    shop(),
    project("web", { path: "/work/shop/web", parentId: "space-shop" }),
    project("all", { path: "/all" }),
  ];
  await openAgentsView({ projects, chats: [chat("Cart", 1)], open: "Cart", ...more });
  foldProject("space-shop", true);
  await restingLines();
  bridge.answer("chatMove", ({ chatId, ...place }) => ({
    ok: true,
    chat: listed(Object.assign(bridge.chats.get(chatId)!, place)),
  }));
}

const itemOf = (label: string) => menuItems().find(({ textContent }) => textContent.startsWith(label));

/** What the line under a held drag shows, and whether it would take the drop. */
function hover(dragged: HTMLElement, over: HTMLElement): string {
  const drag = { bubbles: true, cancelable: true, dataTransfer: new DataTransfer() };
  dragged.dispatchEvent(new DragEvent("dragstart", drag));
  const isTaken = !over.dispatchEvent(new DragEvent("dragover", drag));
  const shown = [over.parentElement!.dataset.drop, find("#agentMoveHint")?.textContent, isTaken && "taken"];
  dragged.dispatchEvent(new DragEvent("dragend", drag));
  assert.equal(find("[data-drop], .is-dragging, #agentMoveHint"), null);
  return shown.filter(Boolean).join(", ");
}

test("a line takes only the drags that make sense on it", async () => {
  await openShop();
  const [own, web, all, usual] = ["space-shop", "space-web", "space-all", "default"].map(
    projectButton,
  ) as HTMLElement[];
  for (const [dragged, over, expected] of [
    [own, all, "target, taken"],
    [own, own, "blocked"],
    [own, web, "blocked"],
    [web, own, "blocked"],
    [own, usual, "blocked"],
    [usual, all, "blocked"],
    [all, rowButton("api"), ""],
    [rowButton("api"), rowButton("api"), ""],
    [rowButton("api"), all, ""],
    [chatButton("Cart"), rowButton("docs"), "target, Move to docs, taken"],
    [chatButton("Cart"), own, ""],
    [chatButton("Cart"), all, ""],
  ] as [HTMLElement, HTMLElement, string][])
    assert.equal(hover(dragged, over), expected, `${dragged.textContent} over ${over.textContent}`);

  bridge.begin("Cart");
  assert.equal(hover(chatButton("Cart"), rowButton("docs")), "blocked, Wait for this reply to finish");
});

test("a row that is dropped on another's upper half stands before it for good", async () => {
  await openShop();
  const { x, top } = rowButton("api").getBoundingClientRect();
  await person.drag(rowButton("docs"), { x: x + 60, y: top + 4 });
  await until(() => findSpace("space-shop")?.workspaces?.[0]?.id === "docs");
  await reloadAgentsView();
  assert.deepEqual(
    findSpace("space-shop")?.workspaces?.map(({ id }) => id),
    ["docs", "api"],
  );
});

test("a project's paths follow its folder, also when the move could not be finished", async () => {
  for (const answer of [
    { ok: true, path: "/all/shop", projects: [], chatIds: [] },
    { ok: false, moved: true, path: "/all/shop", error: "Half way." },
  ] as const) {
    await openShop();
    bridge.answer("moveProject", () => {
      bridge.chats.get("Cart")!.repoPath = "/all/shop";
      return structuredClone(answer) as never;
    });
    const finish = bridge.hold("moveProject");
    await person.drag(projectButton("space-shop"), projectButton("space-all"));
    await press("Move folder");
    await until(() => projectButton("space-shop").textContent === "shop Moving...");
    finish();
    await until(() => toastText() === (answer.ok ? "Moved shop into all" : "Half way."));

    assert.deepEqual(await restingLines(), ["all", "shop", "api", "docs", "web", "Default"]);
    assert.deepEqual(
      bridge.calls("moveProject")[0]?.[0].projects.map(({ id }) => id),
      ["space-shop", "space-web"],
    );
    assert.deepEqual(localStorage.getItem("tamsel_agent_spaces")?.match(/\/work\/\w+/g), ["/work/shopping"]);
    assert.deepEqual(
      [state.activeChatId, bridge.calls("chatOpen").at(-1)?.[0].repoPath],
      ["Cart", "/all/shop"],
    );
  }
});

test("a refused move changes nothing, and the project can be used again", async () => {
  await openShop();
  bridge.answer("moveProject", () => ({ ok: false, busy: true, error: "Wait." }));
  await person.drag(projectButton("space-shop"), projectButton("space-all"));
  await press("Move folder");
  await until(() => toastText() === "Wait.");
  assert.deepEqual(
    [findSpace("space-shop"), projectButton("space-shop").matches(":disabled")],
    [shop(), false],
  );
});

test("a chat is dropped on a folder without a question, and moved to a worktree by keyboard with one", async () => {
  await openShop();
  await person.drag(chatButton("Cart"), rowButton("docs"));
  await until(() => toastText() === "Moved to docs");
  assert.deepEqual([state.activeWorktreeId, dialog.isOpen()], ["docs", false]);

  await openMenuOf(chatButton("Cart"));
  for (const key of ["m", "ArrowRight", "ArrowLeft", "ArrowRight", "ArrowDown"]) await person.press(key);
  assert.deepEqual(
    menuItems()
      .slice(-4)
      .map((item) =>
        [...item.querySelector(".t-menu__text")!.childNodes].map((node) => node.textContent).join(": "),
      ),
    [
      "shop: Project folder",
      "api: Worktree, a separate copy of the code",
      "docs: Where it is now",
      "New folder...: Pick a folder inside shop",
    ],
  );
  // While the toast fades, its words are too pale to be accessible.
  await until(() => !document.querySelector("#toast.is-on"));
  await picture("move-to");
  await assertAccessible("move-to");
  await person.press("Enter");
  await until(dialog.isOpen);
  assert.match(inDialog().textContent, /^Move to api\?.*already made stay in docs\./);
  await press("Move");
  await until(() => toastText() === "Moved to api");
  assert.deepEqual(
    bridge.calls("chatMove").map(([{ cwd, branchSlug }]) => `${cwd} ${branchSlug}`),
    ["/work/shop/docs ", "/work/shop/.worktrees/api api"],
  );
});

test("the pointer opens and leaves the submenu, and a chat that answers has none", async () => {
  await openShop();
  bridge.answer("pickSpaceFolder", () => ({
    ok: true,
    path: "/work/shop",
    paths: [],
    name: "shop",
    relative: "",
  }));
  await openMenuOf(chatButton("Cart"));
  for (const label of ["Move to", "Rename", "Move to"]) {
    await person.move(itemOf(label)!);
    await until(() => Boolean(itemOf("New folder...")) === (label === "Move to"));
  }
  await pick("New folder...");
  await until(() => toastText() === "It is already in shop.");

  bridge.begin("Cart");
  await openMenuOf(chatButton("Cart"));
  assert.deepEqual(
    [itemOf("Move to")?.ariaDisabled, itemOf("Move to")?.textContent],
    ["true", "Move toWait for this reply to finish"],
  );
  menu.close();
});
