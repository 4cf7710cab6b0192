import assert from "node:assert/strict";
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { setImmediate } from "node:timers/promises";
import { pathToFileURL } from "node:url";
import { turnedClock } from "../../../../test/clock.ts";
import { scratchFolder } from "../../../../test/folders.ts";
import type { AgentTab, NativeTab } from "../../../common/contract/records/preview.ts";
import type { ViewInput } from "../../../common/contract/records/web-view.ts";
import type { AppWindow, Display, MessageOptions, Page, Rect } from "../../../platform/desktop.ts";
import { Signal } from "../../../platform/signal.ts";
import type { WebView, WebViewOwner } from "../../../platform/web-view.ts";
import { hostIn } from "../../base/host.fixture.ts";
import type { AgentDriver } from "./tab.ts";
import { createTabs, type WebTabFollower } from "./tabs.ts";

const SHOP = "persist:tamsel-preview-shop";
const SIZE = { width: 400, height: 300 };
const PLACE = { ...SIZE, x: 0, y: 0, covers: [], isBehind: false };
const NO_KEYS = { altKey: false, ctrlKey: false, metaKey: false, shiftKey: false };
const AREA = { x: 0, y: 0, width: 1440, height: 900 };
const nothing = () => {};

function fakePage() {
  const [loadStart, destroyed, gone] = [new Signal(), new Signal(), new Signal()];
  const zoomed = new Signal<[level: number]>();
  const members = {
    onLoadStart: loadStart.listen,
    onDestroyed: destroyed.listen,
    onGone: gone.listen,
    zoomLevel: () => 0,
    onZoomChange: zoomed.listen,
  };
  const page = {
    ...members,
    focus: nothing,
    close: nothing,
    send: nothing,
  } as unknown as Page;
  return Object.assign(page, { loadStart, destroyed, gone, zoomed });
}

function fakeWindow(bounds: Partial<Rect>) {
  const closed = new Signal();
  const pages: Page[] = [];
  const window = {
    ...Object.fromEntries(
      ["show", "focus", "showInactive", "restore", "setParent", "setTitle"].map((name) => [name, nothing]),
    ),
    isOpen: true,
    hasFocus: true,
    onClosed: closed.listen,
    addView: (page: Page) => pages.push(page),
    views: () => pages,
    getBounds: () => bounds,
    setPosition: (x: number, y: number) => Object.assign(bounds, { x, y }),
    isFocused: () => window.hasFocus,
    isFullScreen: () => false,
    close: () => window.destroy(),
    destroy() {
      if (!window.isOpen) return;
      window.isOpen = false;
      closed.emit();
    },
  };
  return window as unknown as AppWindow & { isOpen: boolean; hasFocus: boolean };
}

function setUp(t: TestContext) {
  const folder = scratchFolder(t);
  mkdirSync(join(folder, "bridges"));
  writeFileSync(join(folder, "bridges", "preview-window-bridge.js"), "");
  const [dashboard, main, clock] = [fakePage(), fakeWindow(AREA), turnedClock()];
  main.addView(dashboard);
  const windows: ReturnType<typeof fakeWindow>[] = [];
  const views: ReturnType<typeof fakeView>[] = [];
  /** Pushes, and what was asked of the stores and the clipboard. */
  const heard: unknown[][] = [];

  function fakeView(store: string, owner: WebViewOwner) {
    const facts = {
      store,
      owner,
      loads: [] as string[],
      inputs: [] as string[],
      zooms: [] as string[],
      isOpen: true,
      isWatched: false,
      isFormsAnswer: false,
      isFilledIn: false,
    };
    const view = {
      state: () => ({
        url: facts.loads.at(-1) ?? "",
        title: "",
        loading: false,
        canGoBack: false,
        canGoForward: false,
        isFormsAnswer: facts.isFormsAnswer,
      }),
      async load(url) {
        facts.loads.push(url);
        return "";
      },
      reload: () => void facts.loads.push(facts.loads.at(-1)!),
      input: ({ type }) => facts.inputs.push(type),
      zoom: (step) => void facts.zooms.push(step),
      takeSelection: async () => "selected",
      hasEdits: async () => facts.isFilledIn,
      watch: (viewer) => Object.assign(facts, { isWatched: viewer !== null }),
      close: () => Object.assign(facts, { isOpen: false }),
    } as Partial<WebView> as WebView;
    return Object.assign(facts, { view });
  }
  const open = (store: string, owner: WebViewOwner) => views[views.push(fakeView(store, owner)) - 1]!.view;

  const display = { workArea: AREA } as Display;
  const host = hostIn(folder, {
    os: "linux",
    clock,
    mainWindow: { window: () => main, dashboard: () => dashboard, openDashboard: async () => true },
    desktop: {
      app: { resourcesPath: folder },
      screen: { all: () => [display], matching: () => display },
      files: { provideBytes: () => "" },
      clipboard: { writeText: async (text) => void heard.push(["clipboard", text]) },
      windows: {
        createPage: fakePage,
        create: ({ x, y, width, height }) => windows[windows.push(fakeWindow({ x, y, width, height })) - 1]!,
      },
    },
  });
  host.pages.push = ({ name }, payload) => void heard.push([name.replace("zpAgent.onPreview", ""), payload]);
  const stores = {
    copyCookies: async (...names: string[]) => void heard.push(["copy", ...names]),
    clear: async (name: string) => void heard.push(["clear", name]),
    prepare: (name: string) => void heard.push(["prepare", name]),
    setKeysOfApp() {},
  };
  const follower: WebTabFollower = {
    changed: (view) => heard.push(["follower", `changed ${view.state().url}`]),
    closed: (view) => heard.push(["follower", `closed ${view.state().url}`]),
  };
  const parts = {
    themeArguments: () => [],
    isAnswering: () => false,
    placeOf: () => null,
    serverFolderOf: () => "",
    followers: [follower],
  };
  const tabs = createTabs(host, { open, ...stores }, parts);

  return {
    folder,
    host,
    clock,
    tabs,
    dashboard,
    main,
    windows,
    views,
    told: (name: string) => heard.filter(([first]) => first === name).map((entry) => entry.at(-1)),
    async show(id: string, changes: object = {}) {
      const answer = tabs.show(dashboard, {
        id,
        kind: "browser",
        url: "a.test",
        partition: SHOP,
        ...changes,
      } as NativeTab);
      tabs.watch(dashboard, { id, ...PLACE });
      await setImmediate();
      return answer;
    },
    askForWindow: (owner: WebViewOwner, url: string) =>
      owner.windowRequested({ url, size: SIZE }, (next) => open("", next)),
  };
}

test("a show is refused with its reason, and makes no page then", async (t) => {
  const { show, views, folder } = setUp(t);
  const file = (name: string, bytes: number) => {
    writeFileSync(join(folder, name), Buffer.alloc(bytes));
    return join(folder, name);
  };
  mkdirSync(join(folder, "folder.pdf"));
  const cases: [object, string][] = [
    [{ kind: "file" }, "Invalid preview tab."],
    [{ url: "data:,text" }, "Enter a web address or a local HTML page."],
    [{ url: join(folder, "gone.html") }, "That local page no longer exists or cannot be read."],
    [{ url: file("large.html", 6 * 2 ** 20 + 1) }, "That local page is over the 6 MB preview limit."],
    [{ kind: "pdf", path: file("a.txt", 1) }, "That is not a PDF file."],
    [{ kind: "pdf", path: join(folder, "gone.pdf") }, "That PDF no longer exists."],
    [{ kind: "pdf", path: join(folder, "folder.pdf") }, "That PDF is not a file."],
  ];
  for (const [changes, error] of cases) assert.deepEqual(await show("a", changes), { ok: false, error });
  assert.equal(views.length, 0);
  assert.deepEqual(await show("a", { url: file("full.html", 6 * 2 ** 20) }), { ok: true });
});

test("a tab keeps its page and its store until its kind changes or it closes, whatever its id's length", async (t) => {
  const { show, views, tabs, folder } = setUp(t);
  const id = "a".repeat(3000);
  await show(id);
  await show(id, { url: "b.test", partition: "persist:tamsel-preview-other" });
  await show(id, { url: "c.test", navigate: true });
  writeFileSync(join(folder, "a.pdf"), "");
  await show(id, { kind: "pdf", path: join(folder, "a.pdf") });
  assert.deepEqual(tabs.command({ id, action: "navigate", url: "a.test" }), {
    ok: false,
    error: "Unknown preview action.",
  });
  assert.equal(views[1]!.owner.mayNavigate("https://a.test/", views[1]!.loads[0]!), false);
  tabs.close(id);
  await show("b", { partition: "persist:../elsewhere" });
  assert.deepEqual(
    views.map(({ store, loads, isOpen }) => [store, loads, isOpen]),
    [
      ["tamsel-preview-shop", ["https://a.test/", "https://c.test/"], false],
      ["tamsel-agent-preview", [`${pathToFileURL(join(folder, "a.pdf"))}#navpanes=0`], false],
      ["tamsel-agent-preview", ["https://a.test/"], true],
    ],
  );
});

test("other domains hear of web tabs, and of no PDF or sign-in window", async (t) => {
  const { show, views, tabs, told, folder, askForWindow } = setUp(t);
  writeFileSync(join(folder, "a.pdf"), "");
  await show("pdf", { kind: "pdf", path: join(folder, "a.pdf") });
  await show("web");
  askForWindow(views[1]!.owner, "https://b.test/");
  assert.equal(views.length, 3);
  for (const { owner } of views) owner.changed();
  tabs.destroyAll();
  assert.deepEqual(told("follower"), ["changed https://a.test/", "closed https://a.test/"]);
});

test("a browser starts ahead only for a store of the app's, and not while that is being deleted", async (t) => {
  const { tabs, told } = setUp(t);
  tabs.expectPage(SHOP);
  tabs.expectPage("persist:../elsewhere");
  const forgotten = tabs.forgetStores(["shop"]);
  tabs.expectPage(SHOP);
  await forgotten;
  assert.deepEqual(told("prepare"), ["tamsel-preview-shop"]);
});

test("a project's store is filled once, and cleared with its project", async (t) => {
  const { show, tabs, told, host } = setUp(t);
  const filled = () =>
    JSON.parse(readFileSync(join(host.dataDir, "agent-preview-partitions.json"), "utf8")).copied;
  await Promise.all([show("a"), show("b")]);
  await show("c");
  assert.deepEqual([told("copy"), filled()], [["tamsel-preview-shop"], [SHOP]]);
  await tabs.forgetStores(["shop", "///"]);
  assert.deepEqual([told("clear"), filled()], [["tamsel-preview-shop"], []]);
});

test("only the tab in front opens sign-in windows, two at most, and they close with it", async (t) => {
  const { show, views, windows, main, tabs, told, askForWindow } = setUp(t);
  await show("behind");
  await show("front");
  const [behind, front] = views.map(({ owner }) => owner) as [WebViewOwner, WebViewOwner];
  askForWindow(behind, "https://b.test/1");
  main.hasFocus = false;
  askForWindow(front, "https://b.test/2");
  main.hasFocus = true;
  askForWindow(front, "file:///a.html");
  assert.equal(windows.length, 0);

  askForWindow(front, "about:blank");
  const blank = tabs.ofWindow(windows[0]!.views()[0]!)!.hello();
  assert.equal(blank.state.url, "https://a.test/", "the page that writes it");
  askForWindow(views[2]!.owner, "https://b.test/3");
  for (const page of [4, 5]) askForWindow(front, `https://b.test/${page}`);
  const asTabs = [
    [1, "behind"],
    [2, "front"],
    [3, "front"],
    [5, "front"],
  ];
  assert.deepEqual(
    told("OpenUrl"),
    asTabs.map(([page, opener]) => ({ url: `https://b.test/${page}`, opener })),
  );

  behind.downloadRefused();
  assert.deepEqual(
    told("Notice").map((notice) => (notice as { id: string }).id),
    ["behind"],
  );
  tabs.close("front");
  assert.deepEqual(
    [...windows, ...views].map(({ isOpen }) => isOpen),
    [false, false, true, false, false, false],
  );
});

test("the user is told of a new tab that only the browser itself could open", async (t) => {
  const { show, views, told } = setUp(t);
  await show("a");
  const { owner } = views[0]!;
  owner.windowRequested({ url: "https://a.test/print", size: null, isForms: true }, null);
  for (const url of ["", "about:blank", "blob:https://a.test/1"])
    owner.windowRequested({ url, size: null }, null);
  const notices = told("Notice").map((notice) => (notice as { text: string }).text);
  assert.deepEqual(
    notices.map((text) => text.includes("Nothing was sent")),
    [true, false, false, false],
  );
  assert.deepEqual(told("OpenUrl"), []);
});

test("a page's mail link opens the mail program after a question, and a tab that has nothing else closes", async (t) => {
  const { show, views, host, told } = setUp(t);
  const asked: string[] = [];
  const opened: string[] = [];
  let answer = Promise.withResolvers<number>();
  Object.assign(host.desktop, {
    dialog: {
      message(_: AppWindow, { detail = "" }: MessageOptions) {
        asked.push(detail);
        return answer.promise;
      },
    },
    shell: { openExternal: async (url: string) => void opened.push(url) },
  });
  await show("one");
  const { owner } = views[0]!;
  // A page can't heap up questions.
  for (const url of ["vscode://b.test", "mailto:a@b.test", "mailto:c@b.test"])
    owner.programRequested(url, false);
  answer.resolve(0);
  await setImmediate();
  answer = Promise.withResolvers();
  owner.programRequested("tel:1", true);
  answer.resolve(1);
  await setImmediate();
  assert.deepEqual([asked, opened], [["The link writes to a@b.test.", "The link calls 1."], ["tel:1"]]);
  assert.deepEqual([views[0]!.isOpen, told("CloseKey")], [false, [{ id: "one", isCleared: false }]]);
});

test("a form is sent again only after a question, by whichever way its answer is reloaded", async (t) => {
  const { show, views, tabs, host, dashboard } = setUp(t);
  let questions = 0;
  let choice = 0;
  Object.assign(host.desktop, { dialog: { message: async () => ++questions && choice } });
  await show("one");
  const page = views[0]!;
  page.isFormsAnswer = true;
  const key = { type: "keydown", key: "r", code: "KeyR", keyCode: 82, location: 0, repeat: false } as const;
  const held = { ctrlKey: true, metaKey: false, altKey: false, shiftKey: false };
  const ways = [
    () => tabs.command({ id: "one", action: "reload" }),
    () => tabs.input(dashboard, "one", { ...key, ...held }),
    () => show("one", { reload: true }),
  ];
  for (const [at, reload] of ways.entries()) {
    for (choice = 0; choice < 2; choice++) {
      await reload();
      await setImmediate();
    }
    assert.deepEqual([questions, page.loads.length], [2 * at + 2, at + 2]);
  }
});

test("a dragged-out tab follows the mouse, obeys only its window, and outlives a reload of the dashboard", async (t) => {
  const { show, views, windows, tabs, told, dashboard, host } = setUp(t);
  await show("stays");
  await show("leaves");
  tabs.detach("leaves", { x: 200, y: 50 });
  tabs.drag("leaves", { x: 300, y: 60 }, false);
  tabs.drag("leaves", null, true);
  tabs.drag("leaves", { x: 900, y: 90 }, false);
  tabs.detach("leaves", null);
  assert.deepEqual(await show("leaves"), { ok: true, inWindow: true });
  assert.deepEqual([windows.length, views[1]!.isWatched], [1, false]);

  const own = windows[0]!.views()[0]!;
  for (const id of ["stays", "leaves"]) {
    tabs.watch(own, { id, ...PLACE });
    for (const page of [own, dashboard]) tabs.input(page, id, { type: "insert", text: "" });
  }
  assert.deepEqual(
    views.map(({ inputs }) => inputs.length),
    [0, 1],
  );

  dashboard.loadStart.emit();
  assert.deepEqual(
    views.map(({ isOpen }) => isOpen),
    [false, true],
  );
  windows[0]!.close();
  assert.deepEqual(told("Window").at(-1), {
    id: "leaves",
    open: false,
    url: "https://a.test/",
    title: "",
    partition: SHOP,
  });
  assert.deepEqual(host.settings.readSettings().previewWindowBounds, {
    x: 160,
    y: 42,
    width: 1100,
    height: 800,
  });

  tabs.detach("leaves", null);
  tabs.close("leaves");
  assert.deepEqual([windows[1]!.isOpen, told("Window").at(-1)], [false, { id: "leaves", open: true }]);
});

test("a path that is typed into a tab's own window opens its file: a page there, any other in the panel", async (t) => {
  const { show, tabs, folder, windows, told } = setUp(t);
  await show("a", { folder });
  tabs.detach("a", null);
  const page = windows[0]!.views()[0]!;
  for (const name of ["plan.md", "page.html"]) writeFileSync(join(folder, name), "");
  const open = (typed: string) => tabs.ofWindow(page)!.openFile(typed);
  assert.deepEqual(await open("./page.html"), {
    ok: true,
    url: `${pathToFileURL(join(folder, "page.html"))}`,
  });
  assert.deepEqual(await open("plan.md"), { ok: true, url: "" });
  assert.deepEqual(await open("docs/plan.md"), { ok: false, error: "No file at docs/plan.md" });
  assert.deepEqual(told("OpenPath"), [{ path: join(folder, "plan.md") }]);
});

test("web tabs outlive a dashboard that crashes, and the next one gets them once", async (t) => {
  const { show, tabs, views, dashboard, told } = setUp(t);
  await show("shop", { url: "shop.test" });
  dashboard.gone.emit();
  dashboard.loadStart.emit();
  for (let times = 0; times < 2; times++) tabs.giveBackTabs();
  const { id, url, place } = told("Window")[0] as { id: string; url: string; place: string };
  assert.deepEqual([id, url, place, told("Window").length], ["shop", "https://shop.test/", "", 1]);
  assert.ok(views[0]!.isOpen);

  dashboard.loadStart.emit();
  assert.ok(!views[0]!.isOpen, "one that is loaded again has put them behind");
});

test("a half-filled form outlives the app's window and waits for the next, and every other page goes with it", async (t) => {
  const { show, tabs, views, dashboard, told } = setUp(t);
  for (const id of ["read", "filled in"]) await show(id);
  views[1]!.isFilledIn = true;
  dashboard.destroyed.emit();
  await setImmediate();
  assert.deepEqual(
    views.map(({ isOpen, isWatched }) => [isOpen, isWatched]),
    [
      [false, false],
      [true, false],
    ],
  );
  tabs.giveBackTabs();
  assert.deepEqual(
    told("Window").map((tab) => (tab as { id: string }).id),
    ["filled in"],
  );
});

test("the app's key for the actual size also leads back the page that the wheel has zoomed", async (t) => {
  const { show, dashboard, views } = setUp(t);
  await show("behind");
  await show("in front");
  for (const level of [0.5, 0, 0]) dashboard.zoomed.emit(level);
  assert.deepEqual(
    views.map(({ zooms }) => zooms),
    [[], ["reset", "reset"]],
  );
});

test("a selection is copied a moment after it ends, unless the switch is off", async (t) => {
  const { show, tabs, dashboard, clock, told, host } = setUp(t);
  await show("a");
  const release: ViewInput = { type: "mouseup", x: 0, y: 0, button: 0, buttons: 0, detail: 1, ...NO_KEYS };
  for (const isOn of [true, false]) {
    host.settings.setSwitch("agentSelectionCopy", isOn);
    for (const pause of [30, 60]) {
      tabs.input(dashboard, "a", release);
      await clock.turn(pause);
    }
  }
  assert.deepEqual([told("clipboard"), told("Copied")], [["selected"], [{ id: "a" }]]);
});

function openAgentTab({ tabs }: ReturnType<typeof setUp>, driver: Partial<AgentDriver> = {}) {
  const page = tabs.openForAgent("https://a.test/", {
    owner: { agent: "Claude", chatTitle: "Shop", chat: "c", busy: true, takenOver: false },
    folder: "",
    place: null,
    driver: { touched: nothing, control: () => true, ...driver },
  });
  return page.load("https://a.test/").then(() => page);
}

test("an agent's tab outlives a reload of the dashboard, and a click in it takes it over", async (t) => {
  const app = setUp(t);
  const { tabs, dashboard, told, views } = app;
  const heard: string[] = [];
  const control = (action: string) => heard.push(action) > 0;
  const page = await openAgentTab(app, { touched: () => heard.push("touched"), control });
  dashboard.loadStart.emit();
  assert.deepEqual([views[0]!.isOpen, page.isInSight()], [true, false]);
  tabs.showAgentTabs();
  tabs.showAgentTabs();
  const joined = told("AgentTab") as AgentTab[];
  assert.deepEqual([joined.length, joined[0], page.isInSight()], [2, joined[1], true]);

  const { id } = joined[0]!;
  tabs.watch(dashboard, { id, ...PLACE });
  const place = { x: 0, y: 0, ...NO_KEYS };
  tabs.input(dashboard, id, { type: "wheel", deltaX: 0, deltaY: 9, ...place });
  tabs.input(dashboard, id, { type: "mousemove", button: 0, buttons: 0, detail: 0, ...place });
  tabs.input(dashboard, id, { type: "mousedown", button: 0, buttons: 1, detail: 1, ...place });
  assert.deepEqual(tabs.agentControl(id, "hand-back"), { ok: true });
  assert.deepEqual(tabs.agentControl(id, "close"), { ok: false, error: "Unknown action." });
  assert.deepEqual(heard, ["touched", "hand-back"]);
  tabs.close(id);
  assert.deepEqual([page.isOpen(), tabs.agentControl(id, "hand-back").ok], [false, false]);
});

test("the tab of a deleted chat stays as the user's own, and closes when it is out of sight", async (t) => {
  const app = setUp(t);
  const { tabs, dashboard, told } = app;
  const hidden = await openAgentTab(app);
  dashboard.loadStart.emit();
  hidden.setOwner(null);
  const shown = await openAgentTab(app);
  shown.setOwner(null);
  assert.deepEqual([hidden.isOpen(), shown.isOpen()], [false, true]);
  const before = told("AgentState").length;
  shown.setOwner({ agent: "Claude", chatTitle: "Shop", chat: "c", busy: false, takenOver: false });
  const { id } = told("AgentTab").at(-1) as AgentTab;
  assert.deepEqual([told("AgentState").length, tabs.agentControl(id, "take-over").ok], [before, false]);
});

test("an agent's tab out of sight takes its pop-ups in, never a local file, and closes when idle", async (t) => {
  const app = setUp(t);
  const { dashboard, told, views, clock, folder, askForWindow } = app;
  const pages = [await openAgentTab(app), await openAgentTab(app)] as const;
  dashboard.loadStart.emit();
  writeFileSync(join(folder, "local.html"), "");
  askForWindow(views[0]!.owner, pathToFileURL(join(folder, "local.html")).href);
  askForWindow(views[0]!.owner, "https://b.test/");
  await setImmediate();
  assert.deepEqual([views[0]!.loads, told("OpenUrl")], [["https://a.test/", "https://b.test/"], []]);

  await clock.turn(6 * 60_000);
  pages[1].used();
  await clock.turn(6 * 60_000);
  assert.deepEqual(
    pages.map((page) => page.isOpen()),
    [false, true],
  );
});
