/**
 * The browser of one store. Only a browser's own profile lasts on disk, so each store in use has a process of its own.
 * Nobody sees its windows, where it has any, before one is put into a window of the app. No page in it exists unless the
 * host made or accepted it.
 */
import { randomUUID } from "node:crypto";
import { mkdirSync, rmSync } from "node:fs";
import { setTimeout as sleep } from "node:timers/promises";
import type { Size } from "../../../common/contract/records/geometry.ts";
import type { Pasted } from "../../../common/contract/records/web-view.ts";
import type { PageWindow, PageWindows } from "../../x11/page-windows.ts";
import { type BrowserOptions, crashDumpsOf, environmentOf, spawnBrowser } from "../browser-process.ts";
import { prepareProfile, removeForeignLock, withoutOpeners } from "../browser-profile.ts";
import type { DevTools, Session } from "../devtools.ts";
import { runScript } from "../own-page.ts";
import { CLIPBOARD_ORIGIN, openInnerClipboard } from "./clipboard.ts";

/** A page of the browser. It waits to be told `Runtime.runIfWaitingForDebugger`. */
export interface Target {
  readonly id: string;
  readonly session: Session;
  /** Null where the browser has no display, and for a page that came as a tab of a window that is there already. */
  readonly window: PageWindow | null;
}

/** What a page goes for first. */
export interface FirstRequest {
  url: string;
  method: string;
}

/** What the browser tells whoever holds one of its pages. */
export interface TargetHolder {
  hasFrame(frameId: string): boolean;
  /**
   * The page has opened another. It is closed again unless `hold` is called for it before this resolves. What this answers
   * is then told what the page went for, if anything. None of that has been sent.
   */
  opened(popup: Target): Promise<((first: FirstRequest | null) => void) | undefined>;
  downloadRefused(): void;
  /** Any page of the browser may have copied this. It is null when the browser has put it on the system's clipboard. */
  copied(content: { text: string; png: string } | null): void;
  lost(how: "closed" | "browser-ended"): void;
}

export interface StoreBrowser {
  readonly tools: DevTools;
  /** Pixels of a frame to one of the page's. It is fixed when the browser starts. */
  readonly density: number;
  readonly userAgent: string;
  /** Resolves once pages may load. That takes the browser a while, in which a page can already be made. */
  readonly permitted: Promise<unknown>;
  /** Where the browser has a display, the page has this size from the start. */
  newPage(size?: Size): Promise<Target>;
  hold(target: Target, holder: TargetHolder): void;
  closePage(target: Target): void;
  /** Puts this on the clipboard that the browser's pages paste from. */
  prepareToPaste(pasted: Pasted): Promise<void>;
  close(): Promise<void>;
  readonly ended: Promise<unknown>;
}

const SWITCHES = [
  // Many logins are cookies without a date, which only a browser that goes on with its last session keeps.
  "--restore-last-session",
  "--deny-permission-prompts",
  // Sharing the screen is no permission: the browser would open a chooser that nobody sees.
  "--use-fake-ui-for-media-stream=deny",
  "--disable-auto-reload",
  // A dev server that speaks HTTPS has mostly made its certificate itself. This holds for this computer only.
  "--allow-insecure-localhost",
  // A person is at the keyboard, and sign-in pages turn away a browser that says otherwise.
  "--disable-blink-features=AutomationControlled",
];

/** The browser would play a video in a small window of its own, which nobody sees. */
const WITHOUT_SMALL_VIDEO = "pictureInPictureEnabled=false";

const WITHOUT_DISPLAY = [
  "--headless=new",
  "--no-startup-window",
  "--hide-scrollbars=false",
  // The browser would tell pages that nothing can hover.
  `--blink-settings=primaryHoverType=2,availableHoverTypes=2,primaryPointerType=4,availablePointerTypes=4,${WITHOUT_SMALL_VIDEO}`,
];

const WITH_WINDOWS = [
  "--ozone-platform=x11",
  `--blink-settings=${WITHOUT_SMALL_VIDEO}`,
  // This turns off the browser's own keys: for a new window, its history, the page's source.
  "--force-app-mode",
  // An agent's page is used while it lies under others.
  "--disable-backgrounding-occluded-windows",
];

const UNWANTED_FEATURES = [
  // Two tabs of one site would share a process, and hang together.
  "ProcessPerSiteUpToMainFrameThreshold",
  // The browser doesn't report that a page has asked for such a window, and the page would hang until it is
  // refused.
  "DocumentPictureInPictureAPI",
  // A page that comes back from this cache has lost the host's script.
  "BackForwardCache",
];

/**
 * A page has the size that its viewer gives it, and its picture is taken from the page itself. What its window shows is
 * drawn on top of that, for nobody: a third of each frame's time, were the window as large as the page.
 */
const WINDOW = { width: 1280, height: 100 };

/** The size of a page that nobody has watched yet. */
export const FIRST_SIZE: Size = { width: 1280, height: 800 };

/** Ends only a browser that hangs: on a busy computer a healthy one needs half a minute. */
const START_LIMIT_MS = 60_000;
const CLOSE_LIMIT_MS = 3000;
/**
 * How long to wait for a new window's first request. It may stay empty for good, or until its opener has made
 * or fetched what belongs there.
 */
const REQUEST_MS = 4000;

/**
 * With `windows` its pages can be put into the windows of the app. Rejects when the browser's windows don't come.
 * `foreignLink` hears of an address that the system wants to have opened, as it takes this browser for the user's own.
 */
export async function startStoreBrowser(
  options: BrowserOptions,
  density: number,
  windows: PageWindows | null,
  foreignLink?: (url: string) => void,
): Promise<StoreBrowser> {
  mkdirSync(options.profile, { recursive: true, mode: 0o700 });
  removeForeignLock(options.profile);
  // The dumps hold the memory of other sites' pages, which nobody may read or send.
  rmSync(crashDumpsOf(options.profile), { recursive: true, force: true });
  // The browser's offers to fill in a form could not be seen, and would still take keys.
  prepareProfile(options.profile);
  // The browser names the class of its first window by the address in it.
  const name = `pages-${randomUUID()}`;
  const openerUrl = `data:text/html,${name}`;
  const own = windows?.awaitBrowser(name, () => tellCopied(null));
  const switches = [
    ...SWITCHES,
    ...(own ? [...WITH_WINDOWS, `--app=${openerUrl}`] : WITHOUT_DISPLAY),
    `--force-device-scale-factor=${density}`,
  ];
  const usual = environmentOf(options);
  const env = process.platform === "linux" ? withoutOpeners(options.profile, usual) : usual;
  const launch = { switches, unwanted: UNWANTED_FEATURES, env };
  const { tools, process: child, ended } = spawnBrowser(options, launch);
  const control = tools.browser;
  const holders = new Map<string, TargetHolder>();
  const awaited = new Map<string, { size: Size; take(target: Target): void }>();
  /** The page in the first window, which opens all others: so none of them has the browser's own bars. */
  const opener = Promise.withResolvers<Target>();
  let openerId = "";
  let lastPage = 0;
  /** The browser's numbers for the windows that pages have opened. */
  const openedWindows = new Set<number>();

  function closePage({ id, window }: Target): void {
    holders.delete(id);
    window?.release();
    control.send("Target.closeTarget", { targetId: id }).catch(() => {});
  }

  /**
   * Closes a page that nobody has accepted. It often shares a thread with its opener, which would hang along
   * with it if it were never run. So it runs, and is closed once its first request has failed: a request that
   * is only held back would be sent as the page closes.
   */
  async function refuse(target: Target): Promise<FirstRequest | null> {
    const { session } = target;
    const hasFailed = new Promise<FirstRequest>((resolve) => {
      session.on("Fetch.requestPaused", ({ requestId, request: { url, urlFragment = "", method } }) => {
        const tell = () => resolve({ url: url + urlFragment, method });
        session.send("Fetch.failRequest", { requestId, errorReason: "Aborted" }).then(tell, tell);
      });
    });
    for (const method of ["Fetch.enable", "Runtime.runIfWaitingForDebugger"])
      session.send(method).catch(() => {});
    const first = await Promise.race([hasFailed, sleep(REQUEST_MS, null)]);
    closePage(target);
    return first;
  }

  /**
   * Pages that are opened without a size are tabs of one window. Only the first of them may ask for it: the others would
   * be given the window of whichever page is opened next.
   */
  async function isInNewWindow(targetId: string): Promise<boolean> {
    const { windowId } = await control.send("Browser.getWindowForTarget", { targetId });
    const isNew = !openedWindows.has(windowId);
    openedWindows.add(windowId);
    return isNew;
  }

  /** Each new page waits here before it has run or fetched anything. */
  control.on("Target.attachedToTarget", async ({ sessionId, targetInfo, waitingForDebugger }) => {
    if (targetInfo.type === "iframe") return;
    const page = { id: targetInfo.targetId, session: tools.session(sessionId) };
    if (targetInfo.url === openerUrl) {
      openerId = page.id;
      return opener.resolve({ ...page, window: null });
    }
    const windowFor = (size: Size, title?: string) =>
      own
        ? windows!.take(
            own.id,
            { width: Math.round(size.width * density), height: Math.round(size.height * density) },
            title,
          )
        : null;
    const [url, asked] = own ? ([...awaited][0] ?? []) : [targetInfo.url, awaited.get(targetInfo.url)];
    if (asked && (!own || targetInfo.openerId === openerId)) {
      // At once, since the next page may be reported before anything that waits here goes on.
      awaited.delete(url!);
      return asked.take({ ...page, window: windowFor(asked.size, url) });
    }
    if (!waitingForDebugger) return;
    // What a page opens has no address yet.
    if (!targetInfo.openerId && /^(https?|file):/.test(targetInfo.url)) foreignLink?.(targetInfo.url);
    const hasWindow = own && (await isInNewWindow(page.id).catch(() => false));
    const target = { ...page, window: hasWindow ? windowFor(FIRST_SIZE) : null };
    const refused = await holders.get(targetInfo.openerId)?.opened(target);
    if (holders.has(target.id)) return;
    const first = await refuse(target);
    refused?.(first);
  });
  control.on("Target.detachedFromTarget", ({ sessionId }) => tools.forget(sessionId));
  control.on("Target.targetDestroyed", async ({ targetId }) => {
    const holder = holders.get(targetId);
    // When the browser was told to end, nobody has closed its pages.
    if (!holder || (await isEnding()) || !holders.delete(targetId)) return;
    holder.lost("closed");
  });
  control.on("Browser.downloadWillBegin", ({ frameId }) => {
    for (const holder of holders.values()) if (holder.hasFrame(frameId)) holder.downloadRefused();
  });
  void windows?.ended.then(() => child.kill("SIGKILL"));
  void ended.then(() => {
    for (const holder of holders.values()) holder.lost("browser-ended");
    holders.clear();
  });

  async function newPage(size = FIRST_SIZE): Promise<Target> {
    const url = `about:blank#${++lastPage}`;
    const { promise, resolve } = Promise.withResolvers<Target>();
    awaited.set(url, { size, take: resolve });
    const isOpened = own
      ? opener.promise.then(({ session }) =>
          runScript(session, `void open("${url}", "_blank", "popup,noopener")`),
        )
      : // Of the tabs in one window only one would draw.
        control.send("Target.createTarget", { url, newWindow: true, ...WINDOW });
    await isOpened.catch((error) => {
      // Otherwise this one would be given the next page that somebody asks for.
      awaited.delete(url);
      throw error;
    });
    return promise;
  }

  /** Whether the browser is ending. It closes all pages first, and the host's own page among them. */
  async function isEnding(): Promise<boolean> {
    try {
      await control.send("Target.getTargetInfo", { targetId: (await ownPage).id });
      return false;
    } catch {
      return true;
    }
  }

  function tellCopied(content: { text: string; png: string } | null): void {
    for (const holder of holders.values()) holder.copied(content);
  }

  /** Only a browser that is asked to end writes out its newest cookies. */
  async function close(): Promise<void> {
    holders.clear();
    control.send("Browser.close").catch(() => {});
    const limit = setTimeout(() => child.kill("SIGKILL"), CLOSE_LIMIT_MS);
    await ended;
    clearTimeout(limit);
  }

  const limit = setTimeout(() => child.kill("SIGKILL"), START_LIMIT_MS);
  const pages = [{ type: "page" }];
  const permitted = Promise.all([
    // Granting one permission refuses all others. This one lets a page's own Copy button work when it is clicked.
    control.send("Browser.grantPermissions", { permissions: ["clipboardSanitizedWrite"] }),
    control.send("Browser.grantPermissions", {
      origin: CLIPBOARD_ORIGIN,
      permissions: ["clipboardSanitizedWrite", "clipboardReadWrite"],
    }),
  ]);
  // A failure is reported when a page is loaded.
  permitted.catch(() => {});
  const [{ userAgent }] = await Promise.all([
    control.send("Browser.getVersion"),
    own?.isThere.then((isThere) => isThere || Promise.reject(new Error("Its windows did not come."))),
    control.send("Browser.setDownloadBehavior", { behavior: "deny", eventsEnabled: true }),
    control.send("Target.setDiscoverTargets", { discover: true, filter: pages }),
    control.send("Target.setAutoAttach", {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
      filter: pages,
    }),
  ])
    .catch(async (error) => {
      await close();
      throw error;
    })
    .finally(() => clearTimeout(limit));

  // The window of this page also keeps the session going: with its last window, the browser drops the cookies
  // without a date.
  const ownPage = own ? opener.promise : newPage();
  // A computer that runs out of memory ends the processes of pages first. No page could be opened without this one.
  ownPage.then(
    ({ session }) =>
      session.on("Inspector.targetCrashed", () => void session.send("Page.reload").catch(() => {})),
    () => {},
  );
  // With a display the browser has the system's clipboard.
  const clipboard = ownPage.then(({ session }) =>
    own ? { write: async () => {} } : openInnerClipboard(session, tellCopied),
  );
  // A failure is reported when the user pastes.
  clipboard.catch(() => {});
  return {
    tools,
    density,
    userAgent: userAgent.replace("Headless", ""),
    permitted,
    newPage,
    hold: (target, holder) => void holders.set(target.id, holder),
    closePage,
    prepareToPaste: async (pasted) => (await clipboard).write(pasted),
    close,
    ended,
  };
}
