/** The desktop that runs on every computer: windows and pages drawn by a Chromium-family browser. */

import { readFileSync } from "node:fs";
import { release } from "node:os";
import { join } from "node:path";
import type { AppWindow, BridgeReceiver, Desktop, Look, Os, Page } from "../desktop.ts";
import { Signal } from "../signal.ts";
import { createApp } from "./app.ts";
import { createBrowserHost, type HostBrowserOptions, type PageKind } from "./browser-host.ts";
import { crashDumpsOf } from "./browser-process.ts";
import { createClipboard, createPictures, createPower, createScreen, createShell } from "./computer.ts";
import type { Session } from "./devtools.ts";
import { createDialogs } from "./dialogs/index.ts";
import { createAppKeys } from "./keys/index.ts";
import { createOrigin } from "./origin.ts";
import { createOtherSites } from "./other-sites.ts";
import { runScript } from "./own-page.ts";
import { AppPage, type PageHost } from "./pages.ts";
import { createPanels } from "./panels/index.ts";
import { placeInMemory, placeOnScreen } from "./placement.ts";
import { createRecords, type Records, recordedPermissions } from "./recorded.ts";
import { openSurface, type Surface } from "./surface.ts";
import { createSurroundings } from "./surroundings.ts";
import { HostWindow, type WindowHost } from "./windows.ts";

export interface ChromiumOptions {
  os: Os;
  /** Says where the session's message bus and the user's folders are. */
  env?: Readonly<Record<string, string | undefined>>;
  browser: Omit<HostBrowserOptions, "os">;
  /** The look of the first window, which opens before the app can call `setLook`. */
  look: Look;
  /** The folder with the app's built pages. */
  pagesFolder: string;
  /** The folder with the host's own built scripts, which run in the pages. */
  scriptsFolder: string;
  version: string;
  isPackaged: boolean;
  resourcesPath: string;
  /** Where a second copy of the app finds the first. */
  instanceSocket: string;
  /** False only records what would leave the app (links, files handed to other programs), for tests. */
  outside: boolean;
  log?(line: string): void;
  /** Called in place of ending this process, for an app that runs inside a test. */
  exitProcess?(code: number): void;
}

export interface ChromiumDesktop extends Desktop {
  /** What the app requested and this host can't do, and what it handed to others. Tests read it. */
  readonly records: Records;
  /** Ends the browser. */
  close(): Promise<void>;
}

export function createChromiumDesktop(options: ChromiumOptions): ChromiumDesktop {
  const { os, log = () => {} } = options;
  const origin = createOrigin(options.pagesFolder);
  const script = (name: string) => readFileSync(join(options.scriptsFolder, `${name}.js`), "utf8");
  const scripts = { transport: script("transport"), window: script("window") };
  let look = options.look;
  const host = createBrowserHost({ ...options.browser, os }, origin, () => look, log);
  const records = createRecords();
  const shell = createShell({ os, outside: options.outside, records });
  const around = createSurroundings(options, host, records);
  const panels = createPanels(host, around.hasScreenReader, Boolean(options.env?.WAYLAND_DISPLAY), log);
  const windows = new Map<number, HostWindow>();
  /** Windows that hold a single dialog. They aren't the app's own, but live and close like those. */
  const dialogWindows = new Set<HostWindow>();
  const byBrowserPage = new Map<string, HostWindow>();
  const focused = new Signal<[AppWindow]>();
  const blurred = new Signal<[AppWindow]>();
  const allClosed = new Signal();
  const pageCreated = new Signal<[Page]>();
  let receiver: BridgeReceiver | null = null;
  let lastId = 0;

  const everyWindow = () => [...windows.values(), ...dialogWindows];
  const ownWindows = () => everyWindow().filter((window) => !window.options.panel);
  const focusedWindow = () => [...windows.values()].find((window) => window.isFocused()) ?? null;
  const holder = (page: AppPage) => [...windows.values()].find((window) => window.pages.includes(page));

  function openLink(url: string): void {
    if (/^(https?|mailto):/i.test(url)) void shell.openExternal(url).catch((error) => log(String(error)));
  }

  function openInUsersBrowser(url?: string): void {
    void shell.openInOwnCopy(host.running().program, url).catch((error) => log(String(error)));
  }

  // --------------------------------------------------------------------------------------------------- windows

  /** The browser's first window loads the page that draws it while the app still starts. */
  let firstWindow: { browserPage: string; surface: Promise<Surface> } | null = null;
  host.onFirstWindow.listen((browserPage) => {
    const surface = host.attach(browserPage).then((session) => drawOn(session, look.background));
    // A failure is reported to whoever asks for the window.
    surface.catch(() => {});
    firstWindow = { browserPage, surface };
  });

  const drawOn = (session: Session, background: string) =>
    openSurface({ session, origin, windowScript: scripts.window, background, locale: host.dateLocale() });

  const windowHost: WindowHost = {
    look: () => look,
    log,
    async open(window) {
      const panel = window.options.panel ? await panels.open() : null;
      const browserPage = panel?.page ?? (await host.newPage(pageKind(window)));
      byBrowserPage.set(browserPage, window);
      const prepared = firstWindow?.browserPage === browserPage ? await firstWindow.surface : null;
      const session = prepared?.session ?? (await host.attach(browserPage));
      const close = () => {
        panel?.close();
        byBrowserPage.delete(browserPage);
        void otherSites.takeOut(browserPage).finally(() => {
          host.closePage(browserPage);
          host.forget(session);
        });
      };
      // All pages share a process, so another page can crash this one. A dead page answers none of its open
      // commands.
      const died = new Promise<null>((resolve) => {
        session.on("Inspector.targetCrashed", () => resolve(null));
      });
      const opening = async () => ({
        placement: await (panel?.place(session, window) ?? place(window, browserPage, session)),
        surface: prepared ?? (await drawOn(session, window.background)),
      });
      const opened = await Promise.race([opening(), died]);
      if (!opened) {
        close();
        return windowHost.open(window);
      }
      listenToSurface(window, opened.surface);
      showWhenReady(window, browserPage, session).catch(() => {});
      return { ...opened, close };
    },
    adopt(window, page) {
      const former = holder(page);
      if (former !== window) former?.forget(page);
    },
    focusChanged(window, on) {
      if (on) for (const other of everyWindow()) if (other !== window) other.focusChanged(false);
      if (!dialogWindows.has(window)) (on ? focused : blurred).emit(window);
      app.noteFocus();
    },
    closed(window) {
      if (dialogWindows.delete(window)) return;
      windows.delete(window.id);
      if (!window.options.panel && !ownWindows().some((other) => !dialogWindows.has(other))) allClosed.emit();
    },
  };

  function pageKind({ options }: HostWindow): PageKind {
    // Where panels can't be shown, a browser's window in their place would take the keyboard.
    if (options.panel) return "hidden";
    return options.opensWhereLeft ? "main" : "other";
  }

  function place(window: HostWindow, browserPage: string, session: Session) {
    return options.browser.display
      ? placeOnScreen(host, browserPage, session, window.options.opensWhereLeft)
      : placeInMemory(session, window.getBounds());
  }

  const browserPageOf = (window: AppWindow | null) =>
    [...byBrowserPage].find(([, held]) => held === window)?.[0];

  async function nativeWindowOf(window: AppWindow | null) {
    const browserPage = browserPageOf(window);
    return browserPage ? host.nativeWindow(browserPage) : null;
  }

  async function showWhenReady(window: HostWindow, browserPage: string, session: Session): Promise<void> {
    const native = await host.nativeWindow(browserPage);
    if (!native) return;
    const parent = await nativeWindowOf(window.parent);
    if (parent) await native.keepAbove(parent);
    // The browser makes a new window nearly as high as the screen. With a title bar it is higher, and KDE then keeps
    // it at full height for good.
    if (!window.options.opensWhereLeft && !window.isMaximized())
      await host.changeWindow(browserPage, { ...window.getContentSize() });
    native.show();
    await runScript(
      session,
      "new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(done)))",
    );
    native.uncover();
  }

  host.onPageClosed.listen((browserPage) => byBrowserPage.get(browserPage)?.closedByUser());
  // If the user's own copy of the browser doesn't run, a click on its icon comes to the app's.
  host.onDockClick.listen(() => app.noteChoice() || openInUsersBrowser());
  host.onForeignLink.listen(openInUsersBrowser);
  host.onRestarted.listen((exitCode) => {
    byBrowserPage.clear();
    for (const window of everyWindow()) {
      for (const page of window.pages) page.crash("killed", exitCode);
      dialogs.leave(window);
      window.lose();
      window.reenter();
    }
    for (const window of dialogWindows) window.open();
    // A Mac's browser ends only when it is told to quit, in its menu or in the Dock.
    if (os === "darwin" && exitCode === 0) app.quit();
  });

  function listenToSurface(window: HostWindow, surface: Surface): void {
    const owner = (frame: string) => window.pages.find((page) => page.owns(frame));
    surface.onFrame.listen((frame, name, url) => {
      for (const page of window.pages) page.frameNavigated(frame, name, url);
    });
    surface.onHandshake.listen((context, endpoint) => owner(context.frame)?.connect(context, endpoint));
    // What a frame inside a page says reaches nobody: only the page's own frame has an owner.
    surface.onMessage.listen((context, text) => owner(context.frame)?.receive(text));
    surface.onConsole.listen((context, message) => owner(context.frame)?.reportConsole(message));
    surface.onLink.listen(openLink);
    surface.onLost.listen((how) => {
      for (const page of window.pages) {
        if (how === "crashed") page.crash("crashed", 1);
        else page.startAgain();
      }
      window.draw();
    });
    surface.onWindow.listen((message) => {
      if (message.kind === "key") keys.press(message.press);
      else if (message.kind === "edit") surface.edit(message.command);
      else if (message.kind === "closing") void letClose(window, surface);
      else if (message.kind === "covering") {
        otherSites.cover(window, message);
      } else if (message.kind === "dialog") dialogs.receive(message.box, message.message);
      else if (options.browser.display && !window.options.panel) {
        // A window loses the keyboard as it closes, and can then be asked nothing more.
        followWindow(window, surface, message.kind === "focus" && message.on).catch(() => {});
      }
    });
    const sendKeys = () => surface.post({ kind: "keys", takes: keys.taken() });
    surface.onRestarted.listen(() => {
      sendKeys();
      // The browser gives the keyboard of a dead page to nobody, although the window still has it.
      if (window.isFocused()) window.focus();
    });
    sendKeys();
    dialogs.enter(window, surface);
  }

  /** The user moved, resized or chose the window. */
  async function followWindow(window: HostWindow, surface: Surface, isFocused: boolean): Promise<void> {
    window.focusChanged(isFocused || (await surface.hasFocus()));
    const { bounds } = await surface.session.send("Browser.getWindowForTarget");
    const { left: x, top: y, width, height, windowState } = bounds;
    // A window that the app has hidden is a minimised one to the browser.
    if (!window.isVisible()) return;
    window.stateChanged(windowState);
    if (windowState !== "minimized") window.boundsChanged({ x, y, width, height });
    // Where the system can't be told the minimum size, a window that was made too small grows back.
    const { minWidth = 0, minHeight = 0 } = window.options;
    if (windowState === "normal" && (width < minWidth || height < minHeight)) window.setBounds({});
  }

  // ------------------------------------------------------------------------------------------------------ pages

  const pageHost: PageHost = {
    os,
    transportScript: scripts.transport,
    receiver() {
      if (!receiver) throw new Error("Nobody answers pages yet.");
      return receiver;
    },
    redraw: (page) => holder(page)?.draw(),
    focus(page) {
      const window = holder(page);
      window?.focus();
      window?.surface?.post({ kind: "focus", view: page.id });
    },
    close: (page) => holder(page)?.forget(page),
    takenKeys: () => keys.taken(),
    pressKey: (press) => keys.press(press),
  };

  const app = createApp({
    ...options,
    crashDumpsPath: () => crashDumpsOf(host.running().profile),
    osVersion: release(),
    shellVersion: host.version,
    whenReady: host.start,
    processIds: host.processIds,
    records,
    setLook(next) {
      look = next;
      for (const window of everyWindow()) window.draw();
      host.lookChanged();
    },
    loginItem: around.loginItem,
    windows: everyWindow,
    hasFocus: () => focusedWindow() !== null,
    // The focused window comes first, as others may have been opened after it.
    frontWindow: () =>
      ownWindows().find((window) => window.isFocused()) ??
      ownWindows().findLast((window) => window.isVisible()),
    onPageCreated: pageCreated.listen,
    end: close,
  });

  const dialogs = createDialogs({
    os,
    records,
    openWindow(windowOptions) {
      const window = new HostWindow(++lastId, windowOptions, windowHost);
      dialogWindows.add(window);
      window.show();
      return window;
    },
    workArea: () => host.displays()[0]!.workArea,
  });

  const clipboard = createClipboard(host.service);
  const { display, xDisplay } = options.browser;
  const otherSites = createOtherSites({
    os,
    host,
    xDisplay: display ? xDisplay : undefined,
    clipboard,
    look: () => look,
    frameScript: () => script("web-frame"),
    windowOf: (page) => [...windows.values()].find((window) => window.pages.some(({ id }) => id === page)),
    nativeWindowOf,
    takenKeys: () => keys.taken(),
    openForeignLink: openInUsersBrowser,
    log,
  });

  const keys = createAppKeys({
    os,
    records,
    globalKeys: around.globalKeys,
    dialogs,
    versions: () => `Version ${options.version} · ${host.version()} · Node ${process.versions.node}`,
    windows: () => windows.values(),
    focusedWindow,
    openDevTools(window) {
      const browserPage = browserPageOf(window);
      if (browserPage) void host.openDevTools(browserPage).catch((error) => log(String(error)));
    },
    quit: () => app.quit(),
    changed: otherSites.sendKeys,
  });

  /** The user is closing the window, and its page holds that up until the web pages in it are out. */
  async function letClose(window: HostWindow, { session }: Surface): Promise<void> {
    await otherSites.takeOut(browserPageOf(window));
    await session.send("Runtime.terminateExecution").catch(() => {});
  }

  async function close(): Promise<void> {
    around.close();
    await Promise.all([host.close(), otherSites.close()]);
    app.releaseLock();
  }

  return {
    app,
    windows: {
      create(windowOptions) {
        const window = new HostWindow(++lastId, windowOptions, windowHost);
        windows.set(window.id, window);
        if (windowOptions.show !== false) window.show();
        return window;
      },
      canShowPanels: panels.canShow,
      createPage(pageOptions) {
        const page = new AppPage(++lastId, pageOptions, pageHost);
        pageCreated.emit(page);
        return page;
      },
      all: () => [...windows.values()],
      focused: focusedWindow,
      onFocus: focused.listen,
      onBlur: blurred.listen,
      onAllClosed: allClosed.listen,
    },
    screen: {
      ...createScreen(host.displays, host.onDisplays.listen, around.cursor),
      async picture({ bounds }) {
        const { screenPicture } = await import("../system/screen-picture.ts");
        return screenPicture(os, bounds, host.running().profile);
      },
      pickPicture: around.pickPicture,
    },
    power: { ...createPower(host.onServiceEvent.listen, host.onSessionEnded.listen), ...around.power },
    sound: around.sound,
    clipboard,
    pictures: createPictures(host.service),
    webViews: otherSites.views,
    setWebProxy: otherSites.setProxy,
    shell,
    notifications: around.notifications,
    dialog: dialogs,
    menu: keys.menu,
    shortcuts: keys.shortcuts,
    tray: around.tray,
    permissions: recordedPermissions(records),
    files: origin,
    bridge: {
      setReceiver: (next) => {
        receiver = next;
      },
    },
    records,
    close,
  };
}
