/** Keeps one browser running for as long as the app does, and makes the browser pages that the app's windows need. */
import type { Display } from "../desktop.ts";
import { Signal } from "../signal.ts";
import { type Browser, type BrowserOptions, startBrowser } from "./browser-process.ts";
import type { Session } from "./devtools.ts";
import type { Origin } from "./origin.ts";
import { openService, type Service } from "./service.ts";

export interface BrowserHost {
  /** Starts the browser; everything else needs it running. */
  start(): Promise<void>;
  version(): string;
  displays(): Display[];
  /** The page behind the scenes; a new one after the browser had to start again. */
  service(): Promise<Service>;
  /** Makes a browser page and answers its name. `unseen` ones never reach the screen. */
  newPage(options: { unseen: boolean }): Promise<string>;
  attach(page: string): Promise<Session>;
  forget(session: Session): void;
  closePage(page: string): void;
  /** Changes the window around a page. Without a display there is none, and nothing happens. */
  changeWindow(page: string, bounds: Record<string, unknown>): void;
  processIds(): Promise<number[]>;
  close(): Promise<void>;

  /** The person closed the window around a page. */
  readonly onPageClosed: Signal<[page: string]>;
  /** A page of the app asked for a window of its own. */
  readonly onPopup: Signal<[opener: string, url: string]>;
  readonly onServiceMade: Signal<[page: Service]>;
  /** The browser died and runs again, without any page. */
  readonly onRestarted: Signal<[exitCode: number]>;
}

const PERMISSIONS = [
  "audioCapture",
  "clipboardReadWrite",
  "clipboardSanitizedWrite",
  "idleDetection",
  "notifications",
  "videoCapture",
];

const QUICK_DEATH_MS = 10_000;

/** The display of a computer without one. */
const NO_DISPLAY: Display = {
  id: 1,
  bounds: { x: 0, y: 0, width: 1440, height: 900 },
  workArea: { x: 0, y: 0, width: 1440, height: 900 },
  scaleFactor: 1,
};

export function createBrowserHost(
  options: BrowserOptions,
  origin: Origin,
  log: (line: string) => void,
): BrowserHost {
  const onScreen = options.display;
  const onPageClosed = new Signal<[string]>();
  const onPopup = new Signal<[string, string]>();
  const onRestarted = new Signal<[number]>();
  const onServiceMade = new Signal<[Service]>();
  const awaited = new Map<string, (page: string) => void>();
  const ours = new Set<string>();
  let browser: Browser | undefined;
  let service: Promise<Service>;
  let displays = [NO_DISPLAY];
  let spareWindow: Promise<string> | null = null;
  let lastWindow = 0;
  let quickDeaths = 0;
  let closing = false;
  let version = "";

  const tools = () => browser!.tools;
  const control = () => tools().browser;

  async function start(): Promise<void> {
    const started = performance.now();
    // The window the browser opens with is the quickest to have, so the first that the app needs gets it.
    const name = onScreen ? blankPage() : "";
    spareWindow = onScreen ? pageAt(name) : null;
    browser = startBrowser(options, onScreen ? { url: name, width: 1040, height: 720 } : undefined);
    void browser.ended.then(({ exitCode }) => restart(exitCode, started));
    control().on("Target.targetCreated", ({ targetInfo }) => meet(targetInfo));
    control().on("Target.targetInfoChanged", ({ targetInfo }) => meet(targetInfo));
    control().on(
      "Target.targetDestroyed",
      ({ targetId }) => ours.delete(targetId) && onPageClosed.emit(targetId),
    );
    await control().send("Target.setDiscoverTargets", { discover: true, filter: [{ type: "page" }] });
    await control().send("Browser.grantPermissions", { permissions: PERMISSIONS });
    service = makeService();
    if (onScreen) displays = await (await service).displays();
    version = (await control().send("Browser.getVersion")).product;
  }

  async function makeService(): Promise<Service> {
    const page = await newPage({ unseen: true });
    const session = await attach(page);
    session.on("Inspector.targetCrashed", () => {
      closePage(page);
      service = makeService();
    });
    const made = await openService(session, origin);
    onServiceMade.emit(made);
    return made;
  }

  async function restart(exitCode: number, started: number): Promise<void> {
    if (closing) return;
    log(`The browser ended (${exitCode}) and starts again.`);
    ours.clear();
    // A browser that can't live must not be started in a circle.
    quickDeaths = performance.now() - started < QUICK_DEATH_MS ? quickDeaths + 1 : 0;
    await new Promise((resolve) => setTimeout(resolve, Math.min(quickDeaths, 10) * 500));
    await start();
    onRestarted.emit(exitCode);
  }

  function meet({ targetId, url, openerId }: { targetId: string; url: string; openerId?: string }): void {
    awaited.get(url)?.(targetId);
    awaited.delete(url);
    if (!openerId || !ours.has(openerId) || url === "" || url === "about:blank") return;
    void control()
      .send("Target.closeTarget", { targetId })
      .catch(() => {});
    onPopup.emit(openerId, url);
  }

  const pageAt = (url: string) => new Promise<string>((resolve) => void awaited.set(url, resolve));

  /** What a new window shows for the blink of an eye. Each has an address of its own, by which it is known. */
  const blankPage = () =>
    `data:text/html,<title>Tamsel</title><body style="background:black">${++lastWindow}`;

  async function newPage({ unseen }: { unseen: boolean }): Promise<string> {
    const page = await (onScreen && !unseen ? windowPage() : plainPage());
    ours.add(page);
    return page;
  }

  async function plainPage(): Promise<string> {
    const kind = onScreen ? { hidden: true } : { newWindow: true };
    return (await control().send("Target.createTarget", { url: "about:blank", ...kind })).targetId;
  }

  function windowPage(): Promise<string> {
    const spare = spareWindow;
    spareWindow = null;
    if (spare) return spare;
    const name = blankPage();
    const opened = pageAt(name);
    browser!.openAppWindow(name);
    return opened;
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
    start,
    version: () => version,
    displays: () => displays,
    service: () => service,
    newPage,
    attach,
    forget: (session) => tools().forget(session.id),
    closePage,
    changeWindow(targetId, bounds) {
      if (!onScreen) return;
      void control()
        .send("Browser.getWindowForTarget", { targetId })
        .then(({ windowId }) => control().send("Browser.setWindowBounds", { windowId, bounds }))
        // The window may have closed meanwhile, and a panel has none.
        .catch(() => {});
    },
    async processIds() {
      const { processInfo } = await control().send("SystemInfo.getProcessInfo");
      return processInfo.map((entry: { id: number }) => entry.id);
    },
    async close() {
      if (closing || !browser) return;
      closing = true;
      await control()
        .send("Browser.close")
        .catch(() => {});
      await browser.ended;
    },
    onPageClosed,
    onPopup,
    onRestarted,
    onServiceMade,
  };
}
