/** Keeps one browser running for as long as the app does, and makes the browser pages that the app's windows need. */
import { dateLocale } from "../../common/rules/date-locale.ts";
import type { Display, Look, Os } from "../desktop.ts";
import type { IconShape } from "../draw-icon.ts";
import { Signal } from "../signal.ts";
import { createXDisplay, type XDisplay } from "../x11/connection.ts";
import { displayAtPointer } from "../x11/displays.ts";
import { type NewWindows, watchNewWindows } from "../x11/new-windows.ts";
import { type BlankPage, blankPage } from "./blank-page.ts";
import { type Browser, type BrowserOptions, startBrowser, WINDOW_CLASS } from "./browser-process.ts";
import { hasPlace, placeFirstWindow } from "./browser-profile.ts";
import type { Session } from "./devtools.ts";
import { readDisplays } from "./displays.ts";
import type { BrowserSeat } from "./find-browser.ts";
import { claimWindow, type NativeWindow } from "./native-window.ts";
import type { Origin } from "./origin.ts";
import { openService, type Service, type ServiceEvent } from "./service.ts";

/**
 * A "hidden" page is never painted. "main" and "other" pages each have a window, and that of a "main" one
 * opens where the last was left. A "carrier" opens a minimised window with tabs, to which each "tab" is
 * added.
 */
export type PageKind = "hidden" | "main" | "other" | "carrier" | "tab";

export interface BrowserHost {
  /** Starts the browser; everything else needs it running. */
  start(): Promise<void>;
  /** The options of the browser that runs, with the seat that it was given. */
  running(): BrowserOptions;
  version(): string;
  /** The language of dates and times in the app's pages. */
  dateLocale(): string;
  /** Gives no connection where the windows are not on an X server. */
  readonly xDisplay: XDisplay;
  displays(): Display[];
  /** The hidden service page; a new one after the browser had to start again. */
  service(): Promise<Service>;
  /** Makes a browser page and returns its name. */
  newPage(kind: PageKind): Promise<string>;
  /** The system's window around a page; null where the host can't reach it. */
  nativeWindow(page: string): Promise<NativeWindow | null>;
  /** Title bars follow the look that the app has from now on. */
  lookChanged(): void;
  /** Makes a window with tabs that nobody sees, and returns its first page. */
  openCarrier(): Promise<string>;
  attach(page: string): Promise<Session>;
  forget(session: Session): void;
  closePage(page: string): void;
  /** In a window of the browser's own. */
  openDevTools(page: string): Promise<void>;
  /** Moves, resizes or hides the window around a page, as far as the user's system lets it. */
  changeWindow(page: string, bounds: Record<string, unknown>): Promise<void>;
  processIds(): Promise<number[]>;
  close(): Promise<void>;

  /** A window is about to open, which a Wayland desktop will know by this id. */
  readonly onWindowAhead: Signal<[desktopId: string]>;
  /** The window that the browser starts with is there. `newPage` gives it to the first who asks for one. */
  readonly onFirstWindow: Signal<[page: string]>;
  /** The user closed the window around a page. */
  readonly onPageClosed: Signal<[page: string]>;
  /** On a Mac: the user has clicked the browser's icon in the Dock. */
  readonly onDockClick: Signal;
  /** On a Mac: the system took this browser for the user's own, and handed it a link from another app. */
  readonly onForeignLink: Signal<[url: string]>;
  readonly onServiceEvent: Signal<[notice: ServiceEvent]>;
  readonly onDisplays: Signal<[change: "added" | "removed" | "changed", display: Display]>;
  /** The browser died and runs again, without any page. */
  readonly onRestarted: Signal<[exitCode: number]>;
  /** The browser can't start again, since the X server has gone: the user has logged out. */
  readonly onSessionEnded: Signal;
}

/** Whether the user sees a page of this kind. */
const isWindow = (kind: PageKind): kind is "main" | "other" => kind === "main" || kind === "other";

const PERMISSIONS = [
  "audioCapture",
  "clipboardReadWrite",
  "clipboardSanitizedWrite",
  "idleDetection",
  "notifications",
  "videoCapture",
  "windowManagement",
];

const TARGETS: Partial<Record<PageKind, object>> = {
  hidden: { hidden: true },
  carrier: { newWindow: true, background: true, focus: false, windowState: "minimized" },
  tab: { background: true, focus: false },
};

const QUICK_DEATH_MS = 10_000;
/** How long the browser's first window is kept for the app, which may not open any at its start. */
const SPARE_WINDOW_MS = 1000;
/**
 * When the service page is made if nobody has asked for it. Any sooner, it would hold up the first window and
 * what that loads, which takes seconds on a busy computer.
 */
const SERVICE_MS = 5000;
const LONGEST_END_MS = 5000;
/** The pauses before each check on a browser that opens a window. */
const PAUSES_MS = [2000, 5000];
const LONGEST_ANSWER_MS = 10_000;

/** The display of a computer without one. */
const NO_DISPLAY: Display = {
  id: 1,
  bounds: { x: 0, y: 0, width: 1440, height: 900 },
  workArea: { x: 0, y: 0, width: 1440, height: 900 },
  scaleFactor: 1,
};

export interface HostBrowserOptions extends Omit<BrowserOptions, keyof BrowserSeat> {
  os: Os;
  /** The first that starts is taken. */
  seats: readonly BrowserSeat[];
  /** The icon of every window, where the browser's own could be seen otherwise. */
  icon: IconShape;
  /** For dates and times in pages. By default, that of the user's computer. */
  locale?: string;
}

interface SeenPage {
  targetId: string;
  url: string;
  openerId?: string;
}

const pause = (ms: number) => new Promise<void>((resolve) => void setTimeout(resolve, ms).unref());

const settlesWithin = (limitMs: number, work: Promise<unknown>) =>
  Promise.race([
    work.then(
      () => true,
      () => true,
    ),
    new Promise<false>((resolve) => void setTimeout(resolve, limitMs, false).unref()),
  ]);

export function createBrowserHost(
  { seats, icon, ...options }: HostBrowserOptions,
  origin: Origin,
  look: () => Look,
  log: (line: string) => void,
): BrowserHost {
  const onScreen = options.display;
  const onWindowAhead = new Signal<[string]>();
  const onFirstWindow = new Signal<[string]>();
  const onPageClosed = new Signal<[string]>();
  const onDockClick = new Signal();
  const onForeignLink = new Signal<[string]>();
  const onRestarted = new Signal<[number]>();
  const onSessionEnded = new Signal();
  const onServiceEvent = new Signal<[ServiceEvent]>();
  const onDisplays = new Signal<[change: "added" | "removed" | "changed", display: Display]>();
  const awaited = new Map<string, (page: string) => void>();
  const ours = new Map<string, PageKind>();
  /**
   * All pages of the browser. A browser that was started with a window ends with the last of them. A Mac's goes on until
   * it is told to quit.
   */
  const open = new Set<string>();
  const endsWithWindows = onScreen && options.os !== "darwin";
  let isEnding = false;
  const xDisplay = createXDisplay(onScreen ? options.xDisplay : undefined);
  /** Null where the windows are not on an X server. */
  let newWindows: NewWindows | null = null;
  const nativeByPage = new Map<string, Promise<NativeWindow | null>>();
  let seat = seats[0]!;
  let browser: Browser | undefined;
  let service: Promise<Service> | null = null;
  let displays = [NO_DISPLAY];
  let spareWindow: Promise<string> | null = null;
  let lastWindow = 0;
  let quickDeaths = 0;
  let closing = false;
  /** Set when the user opens DevTools. From then on, windows of the browser's own are wanted. */
  let wantsDevTools = false;
  let version = "";
  let locale = options.locale ?? "";

  const running = () => ({ ...options, ...seat });
  const tools = () => browser!.tools;
  const control = () => tools().browser;

  async function start({ withWindow = true } = {}): Promise<void> {
    const started = performance.now();
    // The watch for new windows begins before the browser starts. Otherwise the browser's first window could
    // be on the screen already.
    if (onScreen && options.xDisplay)
      newWindows ??= watchNewWindows(options.xDisplay, { windowClass: WINDOW_CLASS, icon });
    // The window the browser opens with is the quickest to have, so the first that the app needs gets it. And on a
    // screen the browser makes no hidden pages while it has no window.
    const blank = withWindow ? blankPage("main", ++lastWindow, look(), seat.profile) : undefined;
    if (blank && onScreen && !hasPlace(seat.profile, blank.placementKey))
      placeFirstWindow(seat.profile, blank.placementKey, options.os, await displayAtPointer(xDisplay));
    if (blank) onWindowAhead.emit(blank.desktopId);
    const mine = startBrowser(running(), look(), blank);
    const window = blank ? windowOn(blank) : null;
    spareWindow = window;
    void window?.then((page) => onFirstWindow.emit(page));
    browser = mine;
    open.clear();
    isEnding = false;
    control().on("Target.targetCreated", ({ targetInfo }) => {
      open.add(targetInfo.targetId);
      isEnding = false;
      targetSeen(targetInfo);
      if (options.os === "darwin") openedBySystem(targetInfo);
    });
    control().on("Target.targetInfoChanged", ({ targetInfo }) => targetSeen(targetInfo));
    control().on("Target.targetDestroyed", ({ targetId }) => {
      releaseNative(targetId);
      isEnding = open.delete(targetId) && open.size === 0 && withWindow && endsWithWindows;
      if (ours.delete(targetId)) onPageClosed.emit(targetId);
    });
    service = null;
    const answers = Promise.all([
      control().send("Browser.getVersion"),
      onScreen ? readDisplays(control()) : displays,
      control().send("Target.setDiscoverTargets", { discover: true, filter: [{ type: "page" }] }),
    ]);
    // Finding the language takes up to 30 ms the first time. The browser is still starting meanwhile.
    locale ||= dateLocale(process.env);
    const [{ product }, found] = await answers;
    version = product;
    displays = found;
    // The browser is slow to answer this, and the first window needs no permissions.
    control()
      .send("Browser.grantPermissions", { permissions: PERMISSIONS })
      .catch((error) => log(`Pages have no permissions: ${error.message}`));
    const serveUnasked = () => void (!closing && browser === mine && serve());
    setTimeout(serveUnasked, SERVICE_MS).unref();
    setTimeout(() => {
      if (!window || spareWindow !== window) return;
      // The service page comes first: without a window, the browser makes no hidden page.
      serveUnasked();
      spareWindow = null;
      void window.then(closePage);
    }, SPARE_WINDOW_MS).unref();
    void mine.ended.then(({ exitCode }) => restart(exitCode, performance.now() - started));
  }

  function releaseNative(page: string): void {
    void nativeByPage.get(page)?.then((native) => native?.release());
    nativeByPage.delete(page);
  }

  async function startOnAnySeat(): Promise<void> {
    const refusals: string[] = [];
    for (const next of seats) {
      // A profile in another place helps only a browser that could not use the first.
      const isSameProgram = next.program === seat.program && next !== seat;
      if (isSameProgram && !refusals.at(-1)?.includes(seat.profile)) continue;
      seat = next;
      try {
        return await start();
      } catch (error) {
        const words = (await browser?.lastWords()) || (error as Error).message;
        log(`The browser could not start: ${next.program} on ${next.profile}: ${words}`);
        refusals.push(words);
      }
    }
    const reasons = refusals.map((words) => words.split("\n").at(-1));
    throw new Error(`The browser could not start: ${seat.program}\n${[...new Set(reasons)].join("\n")}`);
  }

  async function restart(exitCode: number, livedMs: number): Promise<void> {
    // Hidden pages and panels live on without a window. If they counted, a window that nobody asked for would
    // open, close and end the browser again, for ever.
    const withWindow = [...ours.values()].some(isWindow);
    ours.clear();
    // The browser has ended, so it won't report the end of these pages.
    for (const page of [...nativeByPage.keys()]) releaseNative(page);
    newWindows?.browserEnded();
    // A browser that keeps crashing is restarted with a growing delay.
    quickDeaths = exitCode !== 0 && livedMs < QUICK_DEATH_MS ? quickDeaths + 1 : 0;
    let hasDisplay = onScreen && options.xDisplay;
    while (!closing) {
      log(`The browser ended (${exitCode}) and starts again${withWindow ? "" : ", without a window"}.`);
      await new Promise((resolve) => setTimeout(resolve, Math.min(quickDeaths, 10) * 500));
      if (closing) return;
      try {
        await start({ withWindow });
        return onRestarted.emit(exitCode);
      } catch {
        quickDeaths++;
        if (!hasDisplay || (await xDisplay.connect())) continue;
        // Told once. An app that can't save its chats stays, and has its window again when the display comes back.
        hasDisplay = false;
        onSessionEnded.emit();
      }
    }
  }

  function changeDisplays(next: Display[]): void {
    const former = displays;
    displays = next;
    const same = (one: Display) => (other: Display) => one.id === other.id;
    for (const display of next) {
      const known = former.find(same(display));
      if (!known) onDisplays.emit("added", display);
      else if (JSON.stringify(known) !== JSON.stringify(display)) onDisplays.emit("changed", display);
    }
    for (const display of former) if (!next.some(same(display))) onDisplays.emit("removed", display);
  }

  function serve(): Promise<Service> {
    if (service) return service;
    const making = makeService();
    // The caller hears why there is no service page, and the next caller tries again: by then there may be a
    // window.
    making.catch(() => {
      if (service === making) service = null;
    });
    service = making;
    return making;
  }

  async function makeService(): Promise<Service> {
    const page = await newPage("hidden");
    const session = await attach(page);
    session.on("Inspector.targetCrashed", () => {
      closePage(page);
      // A dead page answers none of its open commands, so they are made to fail.
      tools().forget(session.id);
      service = null;
      serve();
    });
    const made = await openService(session, origin, locale);
    made.onServiceEvent.listen((notice) => {
      onServiceEvent.emit(notice);
      if (notice.kind === "displays") void readDisplays(control()).then(changeDisplays, () => {});
    });
    return made;
  }

  function targetSeen({ targetId, url, openerId }: SeenPage): void {
    awaited.get(url)?.(targetId);
    awaited.delete(url);
    // A page that opens a window of its own has already said where to (`surface.ts`).
    if (openerId && ours.has(openerId)) closePage(targetId);
    // Before a window's first page can refuse keys, one of them may open a window of the browser's own.
    else if (/^(chrome|edge|devtools):/.test(url) && !options.devToolsPort && !wantsDevTools)
      closePage(targetId);
  }

  function openedBySystem({ targetId, url, openerId }: SeenPage): void {
    // A browser whose windows are all those of apps answers a click in the Dock with a new window of its own.
    if (/^\w+:\/\/newtab\b/.test(url)) onDockClick.emit();
    if (openerId || options.devToolsPort || !/^(https?|file):/.test(url)) return;
    closePage(targetId);
    onForeignLink.emit(url);
  }

  /** Waits for the window that opens on this page. */
  async function windowOn({ url, name }: BlankPage, cover?: string): Promise<string> {
    const wanted = { name, tone: look().tone, cover };
    const native = newWindows ? claimWindow({ xDisplay, newWindows }, wanted) : Promise.resolve(null);
    const page = await new Promise<string>((resolve) => void awaited.set(url, resolve));
    nativeByPage.set(page, native);
    return page;
  }

  async function newPage(kind: PageKind): Promise<string> {
    const page = await (isWindow(kind) && (onScreen || spareWindow) ? windowPage(kind) : plainPage(kind));
    ours.set(page, kind);
    return page;
  }

  async function plainPage(kind: PageKind): Promise<string> {
    const target = onScreen ? TARGETS[kind] : { newWindow: true };
    return (await control().send("Target.createTarget", { url: "about:blank", ...target })).targetId;
  }

  async function windowPage(kind: "main" | "other"): Promise<string> {
    const spare = spareWindow;
    spareWindow = null;
    if (spare) return spare;
    // If the program were asked for a window now, it would start a browser of its own. The next browser of
    // ours opens the window.
    if (isEnding && (await settlesWithin(LONGEST_END_MS, browser!.ended)))
      throw new Error("the browser has ended with its last window");
    const blank = blankPage(kind, ++lastWindow, look(), seat.profile);
    onWindowAhead.emit(blank.desktopId);
    browser!.openAppWindow(blank.url);
    // A window of a browser that runs already paints one white frame before its first page.
    void endIfHung(browser!);
    return windowOn(blank, look().background);
  }

  /** Now and then, a browser whose window closes while another opens is caught in a loop of its own for ever. */
  async function endIfHung({ tools, process }: Browser): Promise<void> {
    for (const pauseMs of PAUSES_MS) {
      await pause(pauseMs);
      if (await settlesWithin(LONGEST_ANSWER_MS, tools.browser.send("Browser.getVersion"))) continue;
      log("The browser doesn't answer any more, so it is ended.");
      process.kill("SIGKILL");
      return;
    }
  }

  function closePage(targetId: string): void {
    ours.delete(targetId);
    void control()
      .send("Target.closeTarget", { targetId })
      .catch(() => {});
  }

  async function attach(targetId: string): Promise<Session> {
    const { sessionId } = await control().send("Target.attachToTarget", { targetId, flatten: true });
    return tools().session(sessionId);
  }

  return {
    start: startOnAnySeat,
    running,
    version: () => version,
    dateLocale: () => locale,
    xDisplay,
    displays: () => displays,
    service: serve,
    newPage,
    async openCarrier() {
      const isWithdrawn = await newWindows?.withdrawNext();
      const page = await newPage("carrier");
      if (await isWithdrawn?.()) return page;
      closePage(page);
      throw new Error("the window manager does not list their window");
    },
    nativeWindow: async (page) => nativeByPage.get(page) ?? null,
    lookChanged() {
      for (const native of nativeByPage.values()) void native.then((window) => window?.setTone(look().tone));
    },
    attach,
    forget: (session) => tools().forget(session.id),
    closePage,
    async openDevTools(targetId) {
      wantsDevTools = true;
      await control().send("Target.openDevTools", { targetId });
    },
    async changeWindow(targetId, bounds) {
      const { windowId } = await control().send("Browser.getWindowForTarget", { targetId });
      await control().send("Browser.setWindowBounds", { windowId, bounds });
    },
    async processIds() {
      const { processInfo } = await control().send("SystemInfo.getProcessInfo");
      return processInfo.map((entry: { id: number }) => entry.id);
    },
    async close() {
      if (closing || !browser) return;
      closing = true;
      xDisplay.close();
      newWindows?.close();
      control()
        .send("Browser.close")
        .catch(() => {});
      // One that hangs would keep the app from ending, and a new start would only find that it runs already.
      if (!(await settlesWithin(LONGEST_ANSWER_MS, browser.ended))) browser.process.kill("SIGKILL");
      await browser.ended;
    },
    onWindowAhead,
    onFirstWindow,
    onPageClosed,
    onDockClick,
    onForeignLink,
    onRestarted,
    onSessionEnded,
    onServiceEvent,
    onDisplays,
  };
}
