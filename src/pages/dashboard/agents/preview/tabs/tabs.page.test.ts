import { assertAccessible } from "../../../../../../test/pages/accessibility.ts";
import { bridge, toastText } from "../../../../../../test/pages/agents/view.ts";
import { assert, person, picture, test, until } from "../../../../../../test/pages/harness.ts";
import { dialog } from "../../../../design/dialog.ts";
import { h } from "../../../../design/elements.ts";
import { previewColumn } from "../../model/preview/column.ts";
import { announce } from "../../model/view-events.ts";
import {
  click,
  control,
  goTo,
  isSeen,
  openPages,
  openShop,
  part,
  pickForTab,
  press,
  SHOP,
  settled,
  strip,
} from "../column.fixture.ts";
import { findTab } from "./places.ts";

const lastShown = () =>
  bridge.calls("previewShowNative").at(-1)![0] as { id: string; url?: string; partition?: string };
const closedPages = () => bridge.calls("previewCloseNative").flat();
const hasDot = () => part("agentCrumbBrowser").matches(".has-agent-tab");

async function push(subscription: string, payload: object): Promise<void> {
  bridge.push(subscription, payload);
  await previewColumn();
  await settled();
}

function haveFiles(): { mtimeMs: number } {
  const disk = { mtimeMs: 1 };
  bridge.answer("previewReadFile", ({ path }) => ({
    ok: true,
    path,
    name: path,
    kind: "pdf",
    missing: false,
    diff: "",
    size: 2048,
    mtimeMs: disk.mtimeMs,
  }));
  bridge.answer("resolvePath", ({ cwd, path }) => {
    const full = path.startsWith("/") ? path : `${cwd}/${path}`;
    return path.includes("gone")
      ? { ok: false, path: full }
      : { ok: true, path: full, isDirectory: path === "src" };
  });
  bridge.answer("revealInFinder", () => ({ ok: true }));
  return disk;
}

test("closing picks the right-hand neighbour, the keys go on working, and closed pages come back newest first", async () => {
  await openShop();
  const [a, b, c] = await openPages("a", "b", "c");
  await click("b");
  control("b").focus();
  await press("Control+W");
  assert.equal(strip(), "a [c]");
  await press("Control+W");
  await press("Control+T");
  assert.equal(strip(), "a [New tab]");
  await press("Control+W");
  await push("onPreviewCloseKey", { id: b });
  assert.deepEqual([strip(), closedPages()], ["[a]", [b, c]]);

  for (const _ of [1, 2, 3]) await press("Control+Shift+T");
  assert.deepEqual([strip(), toastText()], ["a c.test [b.test]", "No closed preview tabs."]);
  await pickForTab("a", "Close right tabs");
  await push("onPreviewCloseKey", { id: a });
  assert.ok(!isSeen("agentRightCol"));
});

test("a page that is filled in closes only after a question", async () => {
  await openShop();
  const [, b] = await openPages("a", "b");
  bridge.answer("previewFilledIn", (ids) => ids.filter((id) => id === b));
  await click("Close a");
  assert.equal(strip(), "[b]");
  await click("Close b");
  assert.equal(document.querySelector(".t-dialog__title")?.textContent, "Discard your changes to b?");
  await click("Cancel");
  assert.equal(strip(), "[b]");
  await until(() => !dialog.isOpen() && !document.querySelector(".t-scrim"));
});

test("a sweep spares pinned tabs and one that is being saved, and asks once about all changes", async () => {
  await openShop();
  const [a, b, c] = await openPages("a", "b", "c", "d", "e");
  await pickForTab("e", "Pin tab");
  assert.deepEqual([strip(), toastText()], ["[e] a b c d", "e is pinned: it shows in every project."]);
  for (const id of [a!, b!]) findTab(id)!.tab.hasChanges = true;
  findTab(c!)!.tab.saving = true;

  await person.click(control("a"), { button: "right" });
  assert.equal(control("Close left tabs").ariaDisabled, "true");
  await picture("preview-tab-menu");
  await press("Escape");
  for (const [answer, left] of [
    ["Cancel", "[e] a b c d"],
    ["Discard", "[e] c"],
  ]) {
    await pickForTab("d", "Close all tabs");
    assert.equal(document.querySelector(".t-dialog__title")?.textContent, "Discard your changes to a and b?");
    await click(answer!);
    await until(() => !dialog.isOpen() && !document.querySelector(".t-scrim"));
    assert.equal(strip(), left);
  }
});

test("a tab is dragged along the row but not among pinned ones, and out of it into a window", async () => {
  await openShop();
  const [a] = await openPages("a", "b", "c");
  await pickForTab("b", "Pin tab");
  await person.drag(control("c"), control("b"));
  await settled();
  assert.equal(strip(), "b [c] a");
  assert.equal(document.activeElement, control("c"), "its keys go on working");

  bridge.answer("previewDetach", () => ({ ok: true }));
  const { x, y } = control("a").getBoundingClientRect();
  await person.drag(control("a"), { x: x + 40, y: y + 300 });
  assert.equal(bridge.calls("previewDetach").length, 1);
  assert.deepEqual(bridge.calls("previewWindowDrag").at(-1), [a, null, true]);
  await push("onPreviewWindow", { id: a, open: true });
  await picture("preview-away");
  await assertAccessible("a tab in its own window");
  // The window has gone meanwhile, so the main process refuses.
  await click("Show window");
  assert.ok(isSeen("agentPreviewNative"));

  await push("onPreviewWindow", {
    id: "older",
    open: false,
    url: "https://z.test/",
    title: " z ",
    partition: "theirs",
  });
  assert.deepEqual([strip(), lastShown().id, lastShown().partition], ["b c a [z]", "older", "theirs"]);

  const fromCrash = { id: "kept", url: "https://y.test/", title: "y", partition: "theirs", place: "" };
  await push("onPreviewWindow", { ...fromCrash, open: false });
  assert.equal(strip(), "b c a [z] y");
});

test("each place has its own tabs and cookies; a pinned tab travels with those it had", async () => {
  await openShop();
  const [a, b] = await openPages("a", "b");
  const shopCookies = lastShown().partition;
  await goTo("blog");
  assert.ok(!isSeen("agentRightCol"));
  await openPages("c");
  assert.notEqual(lastShown().partition, shopCookies);
  await push("onPreviewNativeState", { id: a, title: "retitled" });
  await goTo("shop");
  assert.equal(strip(), "retitled [b]");

  await pickForTab("b", "Pin tab");
  await goTo("blog");
  assert.equal(strip(), "[b] c");
  await push("onPreviewOpenUrl", { url: "https://d.test/", opener: b });
  assert.deepEqual([strip(), lastShown().partition], ["b c [d.test]", shopCookies]);

  announce({ kind: "places-deleted", holds: (key) => key === SHOP.id });
  await settled();
  assert.deepEqual(closedPages(), [a]);

  // The page went with its project's cookies, and the tab that was pinned did not.
  await push("onPreviewCloseKey", { id: b, isCleared: true });
  await click("b");
  assert.deepEqual([strip(), lastShown().id], ["[b] c d.test", b]);
  assert.ok(lastShown().partition !== shopCookies);
});

test("the panel is open or closed in each place as it was left there, whatever travels along", async () => {
  await openShop();
  await openPages("a");
  const preview = await previewColumn();
  preview.openCustom({ id: "changes", label: "Changes", global: true, render: () => h("p") });
  await click("a");
  await goTo("blog");
  assert.ok(!isSeen("agentRightCol"));
  await goTo("shop");
  assert.equal(strip(), "[a] Changes");

  await click("Changes");
  await goTo("blog");
  assert.ok(!isSeen("agentRightCol"));
  await openPages("b");
  await goTo("shop");
  assert.equal(strip(), "a [Changes]");
  await click("Close preview");
  await goTo("blog");
  assert.equal(strip(), "[b] Changes");
});

test("what an unseen page or chat opens waits in its own place, behind a dot", async () => {
  await openShop();
  haveFiles();
  const [a] = await openPages("a");
  await goTo("blog");
  await push("onPreviewOpenUrl", { url: "https://ad.test/", opener: a });
  await push("onPreviewOpenUrl", { url: "javascript:alert(1)", chat: "shop" });
  await push("onPreviewOpenPath", { path: "/gone.pdf", chat: "shop" });
  assert.ok(!isSeen("agentRightCol") && !hasDot());

  await goTo("shop");
  assert.deepEqual([strip(), bridge.calls("resolvePath")], ["[a] ad.test gone.pdf", []]);
  await click("Show the page an agent opened");
  await until(() => part("agentPreviewDom").textContent.includes("File is missing"));
  await click("Show the page an agent opened");
  assert.deepEqual([strip(), hasDot()], ["a [ad.test] gone.pdf", false]);
});

test("what an agent opens while the user writes in the preview waits behind that, and a page's own new tab doesn't", async () => {
  await openShop();
  haveFiles();
  const [a] = await openPages("a");
  const opens = (url: string) => push("onPreviewOpenUrl", { url, chat: "shop" });
  await opens("https://b.test/");
  assert.equal(strip(), "a [b.test]");

  await click("a");
  document.querySelector<HTMLElement>("#agentPreviewNative textarea")!.focus();
  bridge.answer("previewFilledIn", (ids) => ids);
  await opens("https://c.test/");
  await push("onPreviewOpenPath", { path: "/plan.pdf", chat: "shop" });
  assert.deepEqual([strip(), hasDot()], ["[a] b.test c.test plan.pdf", true]);
  await push("onPreviewOpenUrl", { url: "https://d.test/", opener: a });
  assert.equal(strip(), "a b.test c.test plan.pdf [d.test]");
});

test("an agent's tab leaves a closed panel closed, can be taken over, and follows its chat", async () => {
  await openShop();
  const owner = { id: "t", agent: "Claude", chatTitle: "Shop", chat: "shop" };
  for (const _ of [1, 2])
    await push("onPreviewAgentTab", { ...owner, url: "https://a.test/", place: "", partition: "p" });
  assert.ok(!isSeen("agentRightCol"));
  await click("Show the page an agent opened");
  assert.deepEqual(
    [strip(), document.querySelector(".agent-strip")!.textContent],
    ["[a.test]", "Claude is using this tabTake over"],
  );
  await picture("preview-agent-tab");
  await assertAccessible("an agent's tab");

  await push("onPreviewAgentState", { ...owner, busy: false, takenOver: true });
  await click("Hand back");
  assert.deepEqual(bridge.calls("previewAgentControl"), [[{ id: "t", action: "hand-back" }]]);
  await push("onPreviewAgentState", { ...owner, chat: "blog", busy: true, takenOver: false });
  assert.ok(!isSeen("agentRightCol"));
  await goTo("blog");
  assert.deepEqual([hasDot(), closedPages()], [true, []]);
  await click("Show the page an agent opened");
  assert.ok(document.querySelector(".agent-strip")!.checkVisibility());
  announce({ kind: "chats-deleted", chatIds: ["blog"] });
  await until(() => !document.querySelector(".agent-strip")!.checkVisibility());
});

test("a file opens once in a place, as the kind that its name asks for, and apart from its tab in another", async () => {
  await openShop();
  const disk = haveFiles();
  const { openPath } = await previewColumn();
  assert.deepEqual([await openPath("gone.md"), toastText()], [null, "No file at gone.md"]);
  assert.deepEqual([await openPath("src"), bridge.calls("revealInFinder")], [null, [[`${SHOP.path}/src`]]]);
  for (const path of ["/a.pdf", "/b #1.html"]) await openPath(path).then(settled);
  assert.equal(lastShown().url, "file:///b%20%231.html");
  await openPath("c.zip").then(settled);
  await until(() => part("agentPreviewDom").textContent.includes("No preview for this file type"));
  await picture("preview-no-viewer");
  await assertAccessible("a file without a viewer");

  for (const reload of [undefined, true]) {
    await openPath("/a.pdf").then(settled);
    const { id: _, ...request } = lastShown();
    const expected = { kind: "pdf", path: "/a.pdf", ...(reload && { reload }) };
    assert.deepEqual([strip(), request], ["[a.pdf] b #1.html c.zip", expected]);
    disk.mtimeMs++;
  }
  assert.equal(part("agentPreviewMeta").textContent, "2 KB  |  PDF");
  const { id } = lastShown();
  await goTo("blog");
  await openPath("/a.pdf").then(settled);
  assert.notEqual(lastShown().id, id);
});

test("a PDF whose page can't be shown says so, and is loaded anew when it is opened again", async () => {
  await openShop();
  haveFiles();
  const { openPath } = await previewColumn();
  bridge.answer("previewShowNative", () => ({ ok: false, error: "That PDF is not a file." }));
  await openPath("/a.pdf");
  await until(() => part("agentPreviewDom").textContent.includes("PDF could not be loaded"));
  bridge.answer("previewShowNative", () => ({ ok: true }));
  await openPath("/a.pdf").then(settled);
  const { id: _, ...request } = lastShown();
  assert.deepEqual(
    [isSeen("agentPreviewNative"), request],
    [true, { kind: "pdf", path: "/a.pdf", reload: true }],
  );
});

test("text that is selected in a tab is copied", async () => {
  await openShop({ switches: { agentSelectionCopy: true } });
  const node = h("p", {}, h("span", {}, "invoice"));
  (await previewColumn()).openCustom({ id: "note", label: "Note", render: () => node });
  await until(() => node.isConnected);
  await person.click(node.firstElementChild!, { count: 2 });
  await until(() => toastText() === "Copied");
  assert.deepEqual(bridge.calls("copyText"), [["invoice"]]);
});

test("a long text begins at its top beside one that was read further down, and each keeps its place", async () => {
  await openShop();
  const column = await previewColumn();
  for (const id of ["one", "two"]) {
    const text = h("article", { style: "flex: none; height: 4000px" });
    column.openCustom({ id, label: id, icon: "note", render: () => text });
    await settled();
    assert.equal(part("agentPreviewDom").scrollTop, 0);
    part("agentPreviewDom").scrollTop = id === "one" ? 900 : 300;
    await settled();
  }
  await openPages("a");
  await click("one");
  assert.equal(part("agentPreviewDom").scrollTop, 900);
});
