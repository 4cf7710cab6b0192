import { project } from "../../../../../../test/pages/agents/records.ts";
import {
  bridge,
  openAgentsView,
  reloadAgentsView,
  toastText,
} from "../../../../../../test/pages/agents/view.ts";
import { assert, test } from "../../../../../../test/pages/harness.ts";
import { linesOf, row, withStoreRefusing } from "../../sidebar/sidebar.fixture.ts";
import { flashNote } from "../notes.ts";
import { state } from "../state.ts";
import { saveSpaces } from "./project-store.ts";
import { reorderSpace, reorderWorktree } from "./reorder.ts";

const KEY = "tamsel_agent_spaces";
const storedNames = () => JSON.parse(localStorage.getItem(KEY)!).map(({ name }: { name: string }) => name);
const setAside = () =>
  Object.entries(localStorage).flatMap(([key, text]) => (key.startsWith(`${KEY}_unreadable_`) ? [text] : []));

test("a list that can't be read is set aside before it is written over, and that is said once", async () => {
  for (const damaged of ['[{"id":"space-shop","path":"/work/sh', '{"id":"space-shop"}']) {
    await openAgentsView({ stored: { [KEY]: damaged } });
    assert.match(toastText(), /could not be read/);
    assert.deepEqual(setAside(), [damaged]);
    assert.deepEqual(storedNames(), ["Default"]);

    flashNote("Nothing since.");
    await reloadAgentsView();
    assert.ok(!toastText().includes("could not"), toastText());
    assert.deepEqual(setAside(), [damaged]);
  }
});

test("while no copy can be made of an unreadable list, nothing is written over it", async () => {
  await withStoreRefusing(`${KEY}_unreadable_`, async () => {
    await openAgentsView({ stored: { [KEY]: "[{" } });
    assert.equal(localStorage.getItem(KEY), "[{");
    assert.match(toastText(), /could not be saved/);
  });
  saveSpaces();
  assert.deepEqual([setAside(), storedNames()], [["[{"], ["Default"]]);
});

test("a refused save is told once, stays on screen, and goes with the next save", async () => {
  await openAgentsView({ projects: [project("shop")] });
  await withStoreRefusing(KEY, () => {
    reorderSpace({ dragId: "default", targetId: "space-shop", before: true });
    assert.match(toastText(), /could not be saved/);
    flashNote("Nothing since.");
    saveSpaces();
    assert.equal(toastText(), "Nothing since.");
  });
  assert.deepEqual(
    [linesOf("agentSpacesList"), storedNames()],
    [
      ["Default", "shop"],
      ["shop", "Default"],
    ],
  );
  saveSpaces();
  assert.deepEqual(storedNames(), ["Default", "shop"]);

  await withStoreRefusing(KEY, saveSpaces);
  assert.match(toastText(), /could not be saved/, "a later failure is told again");
});

test("what is usable of a damaged entry is kept, with fields of other releases", async () => {
  const list = [
    { id: 7, path: "/work/numbered" },
    null,
    {
      id: "bare",
      path: "/work/bare",
      workspaces: [null, { id: "r", path: "/work/bare/api" }],
      colour: "red",
    },
    { id: "folderless", name: "Ideas", path: "", workspaces: "none" },
  ];
  await openAgentsView({ stored: { [KEY]: JSON.stringify(list), tamsel_agent_active_space: "deleted" } });
  state.expandedSpaces.add("bare");
  reorderSpace({ dragId: "default", targetId: "bare", before: false });
  assert.deepEqual(linesOf("agentSpacesList"), ["bare", "api", "Default", "Ideas"]);
  assert.equal(state.activeSpaceId, "bare");
  assert.equal(JSON.parse(localStorage.getItem(KEY)!)[0].colour, "red");
});

test("the main process hears of the places only when they changed", async () => {
  await openAgentsView({
    projects: [project("shop", { workspaces: [row("a"), row("b")] }), project("blog")],
  });
  const sent = () =>
    bridge.calls("setPreviewPlaces").map(([[shop]]) => shop!.worktrees.map(({ id }) => id).join());
  state.spaces[0]!.name = "Store";
  saveSpaces();
  reorderWorktree("space-shop", { dragId: "b", targetId: "a", before: false });
  reorderWorktree("space-blog", { dragId: "b", targetId: "a", before: true });
  assert.deepEqual(sent(), ["a,b"]);
  reorderWorktree("space-shop", { dragId: "a", targetId: "b", before: false });
  assert.deepEqual(sent(), ["a,b", "b,a"]);
});
