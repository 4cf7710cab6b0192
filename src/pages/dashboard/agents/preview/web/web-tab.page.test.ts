import { assertAccessible } from "../../../../../../test/pages/accessibility.ts";
import { bridge, setTheme, toastText } from "../../../../../../test/pages/agents/view.ts";
import { assert, person, picture, test, until } from "../../../../../../test/pages/harness.ts";
import type { DevServer } from "../../../../../common/contract/records/preview.ts";
import { menu } from "../../../../design/menu.ts";
import { justBeforePress } from "../../../../design/page.fixture.ts";
import { findSpace } from "../../model/projects/project-tree.ts";
import { redraw } from "../../model/redraw.ts";
import {
  click,
  control,
  goTo,
  isSeen,
  openPages,
  openShop,
  part,
  press,
  SHOP,
  settled,
  strip,
} from "../column.fixture.ts";
import { places } from "../tabs/places.ts";
import { PREFIX, readBookmarks, saveBookmark } from "./bookmark-store.ts";

const address = () => part<HTMLInputElement>("agentPreviewAddress");
const body = () => part("agentPreviewDom").textContent;
const loaded = () => bridge.calls("previewShowNative").map(([tab]) => tab.kind === "browser" && tab.url);
const BOOKMARKS_KEY = PREFIX + encodeURIComponent(SHOP.id);
const DEV = {
  cwd: SHOP.path,
  id: "dev",
  name: "dev",
  port: 5173,
  url: "",
  error: "",
  log: "",
};

async function push(subscription: string, payload: object): Promise<void> {
  bridge.push(subscription, payload);
  await settled();
}

async function openEmptyTab(): Promise<void> {
  await openShop();
  const server = (id: string): DevServer => ({
    id,
    name: id,
    source: "package",
    port: null,
    status: "idle",
    url: "",
    isForeign: false,
  });
  bridge.answer("previewServers", ({ cwd }) => ({
    ok: true,
    source: "package",
    servers: cwd === SHOP.path ? [server("dev"), server("start")] : [],
  }));
  bridge.answer("previewServerStart", () => ({ ok: true, server: { ...DEV, status: "starting" } }));
  await click("Open a web page in the preview");
  await until(() => isSeen("agentPreviewDom") && body().includes("package.json"));
  await settled();
}

test("a new tab takes an address, and a refused one stays in the field", async () => {
  await openEmptyTab();
  await person.type("about:blank\n");
  assert.deepEqual(
    [toastText(), address().value],
    ["Enter a web address or a local HTML page.", "about:blank"],
  );
  await press("Control+L");
  await person.type("localhost:3000\n");
  await settled();
  assert.deepEqual([loaded(), document.activeElement?.ariaLabel], [["http://localhost:3000/"], "Web page"]);
  await click("Stop loading");
  assert.equal(bridge.calls("previewNativeCommand")[0]![0].action, "stop");
});

test("a typed path opens its file, and one that isn't there never leaves the computer", async () => {
  await openEmptyTab();
  bridge.answer("resolvePath", ({ path }) =>
    path.endsWith("docs/logo.png")
      ? { ok: true, path: `${SHOP.path}/docs/logo.png`, isDirectory: false }
      : { ok: false, path },
  );
  await person.type("docs/gone.png\n");
  await until(() => toastText() === "No file at docs/gone.png");
  await press("Control+L");
  await person.type("docs/logo.png\n");
  await until(() => strip() === "[logo.png]");
  assert.deepEqual(loaded(), []);
});

test("typing outlasts a new title but not a new address, and a new load puts a failure behind", async () => {
  await openShop();
  const [id] = await openPages("a");
  await person.click(address());
  await person.type("half");
  await push("onPreviewNativeState", { id, title: "x".repeat(60) });
  assert.deepEqual([address().value, strip().length], ["half", 50]);
  await push("onPreviewNativeState", {
    id,
    url: "https://b.test/",
    loading: false,
    error: "Nobody answers.",
  });
  assert.equal(address().value, "https://b.test/");
  assert.match(body(), /Page could not be loadedNobody answers/);
  await push("onPreviewNativeState", { id, loading: true });
  assert.ok(isSeen("agentPreviewNative"));
});

test("once a page without a title has loaded, its tab no longer has the last page's", async () => {
  await openShop();
  const [id] = await openPages("a");
  const url = "http://localhost:3000/stock.json";
  for (const [news, label] of [
    [{ title: "The shop", loading: false }, "[The shop]"],
    [{ title: "", loading: true }, "[The shop]"],
    [{ title: "", loading: false }, "[localhost]"],
  ] as const) {
    await push("onPreviewNativeState", { id, url, ...news });
    assert.equal(strip(), label);
  }
});

test("a page that has changed, and keeps what was filled in, is loaded again by a button", async () => {
  await openShop();
  const [id] = await openPages("a");
  await push("onPreviewNativeState", { id, isOld: true });
  await push("onPreviewNativeState", { id, title: "Shop", loading: false });
  await picture("preview-old-page");
  const column = part("agentRightCol");
  const usual = column.style.cssText;
  column.style.setProperty("width", "360px", "important");
  await settled();
  const room = address().getBoundingClientRect().width;
  assert.ok(room > 60, `The address has ${room}px in a narrow column.`);
  await picture("preview-old-page-narrow");
  column.style.cssText = usual;
  await person.click(part("agentPreviewRenew"));
  assert.equal(bridge.calls("previewNativeCommand").at(-1)![0].action, "reload");
  await push("onPreviewNativeState", { id, loading: true });
  assert.ok(!isSeen("agentPreviewRenew"));
});

test("the tab of a page that another worktree's server has says whose it is", async () => {
  await openShop();
  const [id] = await openPages("a");
  const servedFrom = (serverFolder: string) =>
    push("onPreviewNativeState", { id, title: "Plants", serverFolder });
  await servedFrom(`${SHOP.path}/.worktrees/checkout`);
  assert.equal(strip(), "[checkout: Plants]");
  await servedFrom(SHOP.path);
  assert.equal(strip(), "[Plants]");
});

test("a press on Reload does not stop a page that has just begun to load by itself", async () => {
  await openShop();
  const [id] = await openPages("a");
  const { x, y, width, height } = control("Reload").getBoundingClientRect();
  await justBeforePress(() => push("onPreviewNativeState", { id, loading: true }));
  assert.equal(control("Stop loading").getBoundingClientRect().x, x);
  await person.click({ x: x + width / 2, y: y + height / 2 });
  assert.deepEqual(bridge.calls("previewNativeCommand"), []);
  await click("Stop loading");
  assert.equal(bridge.calls("previewNativeCommand")[0]![0].action, "stop");
});

test("after a press on a page's tab, or on a button that it may ask about, the keys are the page's", async () => {
  await openShop();
  const [id] = await openPages("a", "b");
  const chats = bridge.chats.size;
  for (const pressed of ["a", "Back", "Forward", "Reload"]) {
    await push("onPreviewNativeState", { id, canGoBack: true, canGoForward: true, loading: false });
    part<HTMLTextAreaElement>("agentComposerInput").focus();
    await click(pressed);
    assert.equal(document.activeElement?.ariaLabel, "Web page", pressed);
  }
  await press("Control+F");
  assert.equal(bridge.chats.size, chats, "who looks for a word wants no new chat");

  const shown = places.strip.activeId;
  await push("onOutput", { id: shown, output: { kind: "unused-key", key: "l" } });
  assert.equal(document.activeElement, address());
  await click("a");
  await push("onOutput", { id: shown, output: { kind: "unused-key", key: "t" } });
  assert.equal(strip(), "a b [New tab]");
});

test("the close key closes the tab of a page that asks a question", async () => {
  await openShop();
  const [, id] = await openPages("a", "b");
  const dialog = { type: "alert", message: "Again", defaultText: "", url: "https://b.test/" };
  await push("onOutput", { id, output: { kind: "dialog", dialog } });
  document.querySelector<HTMLElement>(".web-view__question button")!.focus();
  await press("Control+W");
  assert.equal(strip(), "[a]");
});

test("a server that fails says why, and one that comes up opens in the tab that started it", async () => {
  await openEmptyTab();
  await click("Start dev");
  assert.match(body(), /dev Starting…/);
  await push("onPreviewServerState", {
    ...DEV,
    status: "error",
    error: "Port 5173 is in use.",
    log: "EADDRINUSE",
  });
  await click("Show output");
  await assertAccessible("the list of servers");
  await picture("preview-servers");

  await click("Try dev again");
  await click("New browser tab");
  await push("onPreviewServerState", {
    ...DEV,
    cwd: "/elsewhere",
    status: "running",
    url: "http://localhost:1/",
  });
  await push("onPreviewServerState", { ...DEV, status: "running", url: "http://localhost:5173/" });
  assert.equal(strip(), "dev [New tab]");
  assert.match(body(), /devRunning:5173Open/);
  await click("Stop dev");
  assert.deepEqual(bridge.calls("previewServerStop"), [[{ cwd: SHOP.path, id: "dev" }]]);
  await click("dev");
  assert.deepEqual(loaded(), ["http://localhost:5173/"]);
});

test("a server that prints no address runs beside the advice, and opens once it is known", async () => {
  await openEmptyTab();
  await click("Start dev");
  const error = "Enter its address above.";
  await push("onPreviewServerState", { ...DEV, status: "running", port: null, url: "", error });
  assert.match(body(), /devRunningEnter its address above\./);
  await assertAccessible("a server without an address");
  await picture("preview-server-without-address");
  await push("onPreviewServerState", { ...DEV, status: "running", url: "http://localhost:5173/" });
  assert.deepEqual(loaded(), ["http://localhost:5173/"]);
});

test("the page of a server that has died offers to start it, also where an agent had started it", async () => {
  await openEmptyTab();
  const [idle] = (await window.zpAgent.previewServers({ cwd: SHOP.path })).servers as [DevServer];
  const url = "http://localhost:5173/";
  const list = (server: Partial<DevServer>) =>
    bridge.answer("previewServers", () => ({
      ok: true,
      source: "package",
      servers: [{ ...idle, ...server }],
    }));
  list({ status: "running", url, port: 5173, isForeign: true });
  bridge.begin("shop").end("It runs.");
  await until(() => body().includes("Running"));
  await click("Open");
  list({});
  const { id } = places.strip.tabs[0]!;
  const error = "Nothing answers at localhost:5173. Is its server running?";
  await push("onPreviewNativeState", { id, url, error, loading: false });
  await until(() => /Is its server running\?Reloaddev/.test(body()));
  for (const theme of ["light", "tamsel"] as const) {
    setTheme(theme);
    await picture(`preview-server-died-${theme}`);
  }
  await assertAccessible("the page of a server that has died");
  await click("Start dev");
  await push("onPreviewServerState", { ...DEV, status: "running", url: "http://localhost:5174/" });
  assert.equal(loaded().at(-1), "http://localhost:5174/");
});

test("an empty tab offers a server as soon as an agent has made it", async () => {
  await openEmptyTab();
  const made: DevServer = {
    id: "shop",
    name: "shop",
    source: "launch",
    port: 80,
    status: "idle",
    url: "",
    isForeign: false,
  };
  bridge.answer("previewServers", () => ({ ok: true, source: "launch", servers: [made] }));
  bridge.begin("shop").end("It is done.");
  await until(() => body().includes(":80"));
});

test("a server that runs already is opened, and what its start failed with goes", async () => {
  await openEmptyTab();
  const url = "http://localhost:5173/";
  bridge.answer("previewServerStart", () => ({ ok: false, error: "Port 5173 is already in use." }));
  await click("Start dev");
  assert.match(body(), /Port 5173 is already in use/);

  const running: DevServer = {
    ...{ id: "dev", name: "dev", source: "launch", port: 5173 },
    ...{ status: "running", url, isForeign: true },
  };
  bridge.answer("previewServers", () => ({ ok: true, source: "launch", servers: [running] }));
  await click("Try dev again");
  await until(() => /devRunning:5173OpenRun/.test(body()));
  await assertAccessible("a server that runs already");
  await picture("preview-server-runs");
  await click("Open");
  assert.deepEqual(loaded(), [url]);
});

test("what is typed after a server's start button has made way for the page is the page's, and no message", async () => {
  await openEmptyTab();
  await person.click(control("Start dev"));
  await push("onPreviewServerState", { ...DEV, status: "running", url: "http://localhost:5173/" });
  await person.type("Greener");
  assert.equal(document.activeElement?.ariaLabel, "Web page");
  assert.equal(part<HTMLTextAreaElement>("agentComposerInput").value, "");
});

test("a server that is stopped and started again while it starts still opens in its tab", async () => {
  await openEmptyTab();
  const stopped = { ok: true, server: { ...DEV, status: "stopped" } } as const;
  bridge.answer("previewServerStart", () => stopped);
  const answer = bridge.hold("previewServerStart");
  for (const button of ["Start dev", "Stop dev", "Start dev"]) await click(button);
  answer();
  await settled();
  assert.match(body(), /dev Starting…/);
  await push("onPreviewServerState", { ...DEV, status: "running", url: "http://localhost:5173/" });
  assert.deepEqual(loaded(), ["http://localhost:5173/"]);
});

test("a tab that was sent elsewhere no longer waits for its server, and no folder shows another's list", async () => {
  await openEmptyTab();
  await click("Start dev");
  await press("Control+L");
  await person.type("a.test\n");
  await push("onPreviewServerState", { ...DEV, status: "running", url: "http://localhost:5173/" });
  assert.deepEqual(loaded(), ["https://a.test/"]);

  const answer = bridge.hold("previewServers");
  await click("New browser tab");
  await goTo("blog");
  await click("Open a web page in the preview");
  assert.equal(body(), "");
  answer();
  await until(() => body().includes("add .claude/launch.json to “blog”."));
});

test("a page is bookmarked for its project, found, opened and removed", async () => {
  await openShop();
  await openPages("a");
  await click("Bookmark this page");
  await person.type(" \n");
  assert.match(menu.element()!.textContent, /Enter a bookmark name\./);
  await assertAccessible("the bookmark's editor");
  await picture("bookmark-editor");
  await person.type("Orders\n");
  await settled();
  assert.deepEqual(readBookmarks(SHOP.id), [{ name: "Orders", url: "https://a.test/" }]);
  assert.equal(control("Edit bookmark").ariaPressed, "true");

  saveBookmark(SHOP.id, { name: "Stock", url: "https://b.test" });
  await click("Bookmarks");
  await assertAccessible("the bookmarks");
  setTheme("light");
  await picture("bookmarks-light");
  setTheme("tamsel");
  await click("Remove Orders");
  await click("Remove bookmark");
  await person.type("B.TE");
  await person.press("Tab");
  await press("Enter");
  assert.deepEqual([strip(), readBookmarks(SHOP.id).length], ["a [b.test]", 1]);

  await goTo("blog");
  await openPages("b");
  assert.equal(control("Bookmark this page").ariaPressed, "false");
});

test("the store keeps one bookmark an address, has a limit, and never writes over what it can't read", async () => {
  const full = Array.from({ length: 1000 }, (_, at) => ({ name: "n", url: `https://a.test/${at}` }));
  await openShop({ stored: { [BOOKMARKS_KEY]: JSON.stringify(full) } });
  saveBookmark(SHOP.id, { name: "x".repeat(250), url: "https://A.test/0" });
  assert.deepEqual([readBookmarks(SHOP.id).length, readBookmarks(SHOP.id)[0]!.name.length], [1000, 200]);
  assert.throws(() => saveBookmark(SHOP.id, { name: "n", url: "https://b.test" }), /1,000 bookmarks/);
  for (const url of ["https://me:secret@a.test/", "file:///a.html"])
    assert.throws(() => saveBookmark(SHOP.id, { name: "n", url }), /valid website address/);

  for (const damaged of ["{", '[{"url":"https://a.test/"}]']) {
    localStorage.setItem(BOOKMARKS_KEY, damaged);
    assert.throws(() => saveBookmark(SHOP.id, full[0]!), /could not be read/);
    assert.equal(localStorage.getItem(BOOKMARKS_KEY), damaged);
  }
  await openPages("a");
  await click("Bookmark this page");
  assert.match(menu.element()!.textContent, /Your saved data has been kept/);
});

test("English learning is turned on where it can help, with the chat on screen", async () => {
  await openShop();
  const [id] = await openPages("a");
  const english = () => part<HTMLButtonElement>("agentPreviewEnglish");
  assert.ok(english().hidden);
  await push("onPreviewNativeState", { id, url: "https://www.youtube.com/watch?v=one" });
  assert.match(english().ariaLabel!, /^English learning: pause the video/);
  bridge.answer("englishSet", ({ enabled }) => ({ ok: true, settings: { enabled: enabled === true } }));
  await person.click(english());
  await settled();
  const [[asked]] = bridge.calls("englishSet") as [[{ enabled: boolean; chatId?: string }]];
  assert.deepEqual([asked.enabled, english().ariaPressed], [true, "true"]);
  await picture("english-button");
  await push("onEnglishSettings", { enabled: false });
  assert.equal(english().ariaPressed, "false");
});

test("English learning goes on with the chat on screen after its project was moved", async () => {
  await openShop();
  const latest = () => bridge.calls("englishChat").at(-1)![0];
  const { chatId } = latest();
  findSpace(SHOP.id)!.path = "/moved/shop";
  redraw.lists();
  redraw.now();
  assert.deepEqual(latest(), { repoPath: "/moved/shop", chatId });
});
