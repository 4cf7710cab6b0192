/** The routing over the real main window, with pages that only write down what they are told. */
import assert from "node:assert/strict";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import test, { type TestContext } from "node:test";
import { setImmediate } from "node:timers/promises";
import { HostWindow } from "../../../platform/chromium/windows.ts";
import type { Desktop, PageOptions, WindowOptions } from "../../../platform/desktop.ts";
import { Signal } from "../../../platform/signal.ts";
import { createPageRegistry } from "../../base/page-registry.ts";
import { freshStores } from "../../base/settings.fixture.ts";
import type { Dictation } from "../../dictation/index.ts";
import { createThemeStore } from "./looks/theme-store.ts";
import { createMainWindow } from "./main-window.ts";
import { createPaneRouter } from "./open-dashboard.ts";

type Lack = Awaited<ReturnType<Dictation["unfinishedSetup"]>>;

function shell(t: TestContext, { workArea = { width: 1280, height: 800 } } = {}) {
  const { dataDir, settings, flags } = freshStores(t);
  for (const pane of ["dashboard", "onboarding"]) writeFileSync(join(dataDir, `${pane}-bridge.js`), "");
  const world = { signedIn: true, closing: false, active: false, crashed: false, lack: null as Lack };
  const operations = Promise.withResolvers<void>();
  const happened: string[] = [];
  const silent = new Signal().listen;

  const createPage = ({ kind }: PageOptions) => {
    happened.push(`made ${kind}`);
    world.crashed = false;
    const send = (channel: string, payload: unknown) => happened.push(`${channel} ${payload}`);
    const events = { onLoaded: silent, onLoadStart: silent, onGone: silent };
    const state = { isReady: () => false, isDestroyed: () => false, isCrashed: () => world.crashed };
    return { kind, send, ...events, ...state, close() {}, leave() {} };
  };
  const withoutBrowser = {
    open: () => new Promise<never>(() => {}),
    look: () => ({ tone: "dark" as const, background: "#000000" }),
  };
  const host = { ...withoutBrowser, adopt() {}, focusChanged() {}, closed() {}, log() {} };
  const desktop = {
    app: { os: "linux", isActive: () => world.active, focus() {} },
    screen: { primary: () => ({ workArea }) },
    windows: { create: (options: WindowOptions) => new HostWindow(1, options, host), createPage },
  } as unknown as Desktop;

  const mainWindow = createMainWindow({
    desktop,
    bridgesFolder: dataDir,
    theme: createThemeStore(settings),
    paneArguments: () => [],
    isQuietLaunch: false,
    log() {},
  });
  const router = createPaneRouter({
    mainWindow,
    settings,
    flags,
    registry: createPageRegistry(),
    account: { isSignedIn: async () => world.signedIn },
    dictation: {
      support: () => ({ supported: true, assetsInstalled: true }),
      unfinishedSetup: async () => world.lack,
    },
    analytics: { track() {} },
    windowIpcReady: operations.promise,
    isClosing: () => world.closing,
  });
  const shown = () =>
    mainWindow
      .window()
      ?.views()
      .map(({ kind }) => kind)
      .join();
  return {
    dataDir,
    settings,
    flags,
    world,
    happened,
    mainWindow,
    router,
    shown,
    register: operations.resolve,
  };
}

function readyShell(t: TestContext, options?: Parameters<typeof shell>[1]) {
  const made = shell(t, options);
  made.flags.markOnboarded({ dictation: true });
  made.register();
  return made;
}

test("an open waits for the page operations, and shows nothing once the app is on its way out", async (t) => {
  const { world, happened, router, register } = shell(t);
  const opened = router.openDashboard();
  await setImmediate();
  world.closing = true;
  register();
  assert.deepEqual([await opened, happened], [false, []]);
});

test("every open ends on onboarding until the user is signed in and set up; each pane is made once", async (t) => {
  const { flags, world, happened, router, shown, register } = shell(t);
  const open = async () => (await router.openDashboard("help")) && shown();
  register();
  assert.equal(await open(), "onboarding");
  flags.markOnboarded({ dictation: false });
  world.lack = "permissions";
  assert.equal(await open(), "dashboard");
  world.signedIn = false;
  assert.equal(await open(), "onboarding");
  assert.deepEqual(happened, ["made onboarding", "made dashboard", "zpDash.onShowView help"]);
});

test("a page that has died for good is made anew for whoever asks for the app", async (t) => {
  const { world, happened, router } = readyShell(t);
  await router.openDashboard();
  world.crashed = true;
  await router.openDashboard();
  await router.openDashboard();
  assert.deepEqual(happened, ["made dashboard", "made dashboard"]);
});

test("a set-up by the first flow is sent back for what it lacks", async (t) => {
  const { dataDir, world, happened, router, shown } = readyShell(t);
  writeFileSync(join(dataDir, "onboarded.json"), "{}");
  const seen = [];
  for (const lack of ["permissions", "speech-model", null] as const) {
    world.lack = lack;
    await router.openDashboard();
    seen.push(`${shown()} ${router.isUpdateMode()}`);
  }
  assert.deepEqual(seen, ["onboarding false", "onboarding true", "dashboard false"]);
  assert.deepEqual(happened, ["made onboarding", "zp.onUpdateMode undefined", "made dashboard"]);
});

test("whoever must sign in again after waiting for the speech model gets a page that can do it", async (t) => {
  const { dataDir, world, happened, router } = readyShell(t);
  writeFileSync(join(dataDir, "onboarded.json"), "{}");
  world.lack = "speech-model";
  await router.openDashboard();
  world.signedIn = false;
  await router.openDashboard();
  await router.openDashboard();
  assert.deepEqual([happened, router.isUpdateMode()], [["made onboarding", "made onboarding"], false]);
});

test("what an older set-up lacks may be found out late, and then only an open dashboard gives way", async (t) => {
  const { dataDir, world, router, shown } = readyShell(t);
  writeFileSync(join(dataDir, "onboarded.json"), "{}");
  await router.openDashboard();
  await router.recheckSetup();
  assert.equal(shown(), "dashboard");
  Object.assign(world, { lack: "speech-model", signedIn: false });
  await router.recheckSetup();
  assert.equal(shown(), "dashboard");
  world.signedIn = true;
  await router.recheckSetup();
  assert.deepEqual([shown(), router.isUpdateMode()], ["onboarding", true]);
  world.lack = "permissions";
  await router.recheckSetup();
  assert.equal(router.isUpdateMode(), true);
});

test("a pending review of the permissions opens Settings once, when no other screen was asked for", async (t) => {
  const { settings, happened, router } = readyShell(t);
  settings.writeSettingsOrThrow({ permissionIdentityReviewNeeded: true });
  for (const view of ["agents", undefined, undefined] as const) await router.openDashboard(view);
  assert.deepEqual(happened.slice(1), ["zpDash.onShowView agents", "zpDash.onShowView settings"]);
});

test("only the user's own request, or an app that is in front already, takes the keyboard", async (t) => {
  const { world, mainWindow, router } = readyShell(t);
  const after = async (userAsked: boolean) => {
    await router.openDashboard(undefined, { userAsked });
    const window = mainWindow.window()!;
    return { visible: window.isVisible(), minimized: window.isMinimized(), focused: window.isFocused() };
  };
  const inFront = { visible: true, minimized: false, focused: true };
  assert.deepEqual(await after(false), { ...inFront, focused: false });
  mainWindow.window()!.minimize();
  assert.deepEqual(await after(false), { visible: true, minimized: true, focused: false });
  assert.deepEqual(await after(true), inFront);
  mainWindow.window()!.hide();
  world.active = true;
  assert.deepEqual(await after(false), inFront);
});

test("the window fills the work area, and can be made to sit beside another, but not to reach beyond a display", async (t) => {
  for (const [workArea, least] of [
    [
      { width: 1280, height: 800 },
      { width: 720, height: 440 },
    ],
    // 1366 by 768 pixels at 200 %.
    [
      { width: 683, height: 384 },
      { width: 683, height: 344 },
    ],
  ]) {
    const { mainWindow, router } = readyShell(t, { workArea });
    await router.openDashboard();
    const window = mainWindow.window()!;
    assert.deepEqual(window.getContentSize(), workArea);
    window.setBounds({ width: 100, height: 100 });
    assert.deepEqual(window.getContentSize(), least);
  }
});
