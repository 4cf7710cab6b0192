/** Starts the browser that draws the app's windows and speaks with it over two private pipes. */
import { type ChildProcess, spawn } from "node:child_process";
import { existsSync, mkdirSync, readdirSync, readlinkSync, symlinkSync } from "node:fs";
import { rm } from "node:fs/promises";
import type { Socket } from "node:net";
import { dirname, join } from "node:path";
import type { Readable, Writable } from "node:stream";
import { setImmediate, setTimeout } from "node:timers/promises";
import type { Look } from "../desktop.ts";
import { localeVariables } from "./browser-locale.ts";
import { prepareProfile, provideGtkTheme, removeForeignLock } from "./browser-profile.ts";
import { connectDevTools, type DevTools } from "./devtools.ts";
import type { BrowserSeat } from "./find-browser.ts";

export interface BrowserOptions extends BrowserSeat {
  /** False draws into memory, for computers without a display and for tests. */
  display: boolean;
  /** The X server that shows the windows, where there is one. */
  xDisplay?: string | undefined;
  /** The port of 127.0.0.1 on which the browser serves DevTools clients. */
  devToolsPort?: number | undefined;
  /** Chromium refuses to start as root unless its sandbox is off. */
  isRoot: boolean;
  /** Command-line switches that are added, and that hold where they differ from the usual ones. */
  switches?: readonly string[];
}

export interface Browser {
  readonly tools: DevTools;
  readonly process: ChildProcess;
  /** Opens one more window of the running browser. With a display only: without one they are made over the pipe. */
  openAppWindow(url: string): void;
  readonly ended: Promise<{ exitCode: number; signal: NodeJS.Signals | null }>;
  /** The end of what it has printed. To be asked once it has ended. */
  lastWords(): Promise<string>;
}

const KEPT_WORDS = 4096;
const LAST_WORDS_MS = 500;

/** Folders in which the browser leaves 4 MB at most starts: measurements for a report that is never sent. */
const MEASUREMENTS = ["BrowserMetrics", "DeferredBrowserMetrics"];

/** The class of every window, by which a Linux desktop knows the app. */
export const WINDOW_CLASS = "Tamsel";

export interface FirstWindow {
  url: string;
}

/**
 * `firstWindow` saves a quarter of a second against opening the window once the browser runs. That browser ends with its
 * last window. One without a first window lives on, whatever opens and closes. (The browser's own switch for both puts an
 * icon into the tray, whose menu ends it.)
 */
export function startBrowser(options: BrowserOptions, look: Look, firstWindow?: FirstWindow): Browser {
  const { profile, display, xDisplay } = options;
  mkdirSync(profile, { recursive: true, mode: 0o700 });
  removeForeignLock(profile);
  prepareProfile(profile);
  removeMeasurements(profile);
  const env = {
    ...environmentOf(options),
    ...(display && process.platform === "linux" && provideGtkTheme(profile, look)),
  };
  const switches = [
    ...APP_SWITCHES,
    ...(options.devToolsPort ? [`--remote-debugging-port=${options.devToolsPort}`] : []),
    ...(display ? [] : ["--headless=new", "--hide-scrollbars=false", "--window-size=1040,720"]),
    // In a Wayland session, the window that carries the panels could not be hidden and would take the keyboard.
    ...(display && xDisplay ? ["--ozone-platform=x11"] : []),
    ...(look.tone === "dark" ? ["--force-dark-mode"] : []),
    firstWindow ? `--app=${firstWindow.url}` : "--no-startup-window",
  ];
  const browser = spawnBrowser(options, { switches, unwanted: UNWANTED_IN_APP, env });
  return {
    ...browser,
    openAppWindow(url) {
      restoreCookie(profile);
      // The second start finds the first by its profile, hands over the address and ends. If the first has just ended it
      // would become a browser that nobody steers, and keep the profile. With pipes that are shut it ends then too.
      const second = spawn(
        options.program,
        [...profileSwitches(options), "--remote-debugging-pipe", `--app=${url}`],
        { env, stdio: ["ignore", "ignore", "ignore", "pipe", "pipe"] },
      );
      second.on("error", () => {}).on("exit", () => removeMeasurements(profile));
      for (const pipe of second.stdio) pipe?.on("error", () => {}).destroy();
      // If the second start is slow, it must not hand its address to the next browser, where the window opens
      // anyway.
      void browser.ended.then(() => second.kill("SIGKILL"));
    },
  };
}

interface Launch {
  switches: string[];
  /** Features to turn off, beside those that no browser of the app has. */
  unwanted?: string[];
  env?: NodeJS.ProcessEnv;
}

/** The browser ends by itself when its pipes close, so none outlives the app. */
export function spawnBrowser(
  options: BrowserOptions,
  { switches, unwanted = [], env = environmentOf(options) }: Launch,
): Omit<Browser, "openAppWindow"> {
  const features = `--disable-features=${[...UNWANTED_FEATURES, ...unwanted].join(",")}`;
  const child = spawn(
    options.program,
    [...profileSwitches(options), ...SWITCHES, features, ...switches, ...(options.switches ?? [])],
    {
      env: { ...env, BREAKPAD_DUMP_LOCATION: crashDumpsOf(options.profile) },
      stdio: ["ignore", "ignore", "pipe", "pipe", "pipe"],
    },
  );
  let words = "";
  const errors = child.stderr as Socket;
  errors.setEncoding("utf8").on("data", (text: string) => {
    words = (words + text).slice(-KEPT_WORDS);
  });
  // A helper process of the browser may hold this pipe open for longer than the browser lives.
  errors.on("error", () => {}).unref();
  const silent = new Promise((resolve) => void child.once("close", resolve).once("error", resolve));
  const ended = new Promise<{ exitCode: number; signal: NodeJS.Signals | null }>((resolve) => {
    child.once("exit", (exitCode, signal) => resolve({ exitCode: exitCode ?? -1, signal }));
    child.once("error", ({ message }) => {
      words ||= message;
      resolve({ exitCode: -1, signal: null });
    });
  });
  return {
    tools: connectDevTools(child.stdio[3] as Writable, child.stdio[4] as Readable),
    process: child,
    ended,
    async lastWords() {
      await Promise.race([silent, setTimeout(LAST_WORDS_MS)]);
      // On a busy computer the time can be over before anything has been read.
      await setImmediate();
      return words.trim();
    },
  };
}

/** Left to itself, Chromium puts the dumps of every profile into the folder of the user's own browser. */
export function crashDumpsOf(profile: string): string {
  return join(profile, "Crash Reports");
}

export function environmentOf({ profile, xDisplay }: BrowserOptions): NodeJS.ProcessEnv {
  return { ...process.env, ...(xDisplay && { DISPLAY: xDisplay }), ...localeVariables(profile) };
}

function profileSwitches({ profile, isRoot }: BrowserOptions): string[] {
  return [`--user-data-dir=${profile}`, ...(isRoot ? ["--no-sandbox", "--test-type"] : [])];
}

/**
 * The second start trusts the first only if a link beside its socket, in the system's temporary folder, is still there.
 * Many systems remove what nobody has used there for ten days.
 */
function restoreCookie(profile: string): void {
  try {
    const folder = dirname(readlinkSync(join(profile, "SingletonSocket")));
    symlinkSync(readlinkSync(join(profile, "SingletonCookie")), join(folder, "SingletonCookie"));
  } catch {
    // It is there. On Windows there is none.
  }
}

/**
 * Removes the measurements that are there now. A running browser may lose the file that it writes to, since
 * nobody reads it. Nothing waits for this.
 */
function removeMeasurements(profile: string): void {
  for (const folder of MEASUREMENTS.map((name) => join(profile, name)))
    for (const name of existsSync(folder) ? readdirSync(folder) : [])
      void rm(join(folder, name), { force: true }).catch(() => {});
}

const UNWANTED_FEATURES = [
  "AutofillServerCommunication",
  "MediaRouter",
  "NetworkTimeServiceQuerying",
  "OptimizationHints",
  // On a Mac, a browser without a window would end and start again for an update. The app would take that for the
  // user's Quit.
  "SmartRestart",
  "Translate",
  // The pages of an address bar that nobody sees: over a second of computing for each window without a display.
  "WebUIOmniboxAimPopup",
  "WebUIOmniboxPopup",
];

/**
 * This feature keeps pages of other sites apart, and no window of the app shows any. It would start one more
 * renderer while the first window waits for its own, and keep another in reserve.
 */
const UNWANTED_IN_APP = ["SitePerProcess"];

const SWITCHES = [
  "--remote-debugging-pipe=cbor",
  "--no-first-run",
  "--no-default-browser-check",
  "--no-service-autorun",
  // No traffic of the browser's own.
  "--disable-background-networking",
  "--disable-component-update",
  "--disable-default-apps",
  "--disable-domain-reliability",
  "--disable-quic",
  "--disable-sync",
  // The browser asks for accounts and updates all the same, so it is given an address that no browser will call. Of the
  // switches that name it, `--gaia-url` would put a warning over every window.
  `--gaia-config-contents=${JSON.stringify({ urls: { gaia_url: { url: "http://127.0.0.1:9/" } } })}`,
  "--component-updater=url-source=http://127.0.0.1:9/",
  "--metrics-recording-only",
  "--password-store=basic",
  "--use-mock-keychain",
];

/** For the browser that draws the app's own pages. */
const APP_SWITCHES = [
  `--class=${WINDOW_CLASS}`,
  "--disable-pinch",
  // All pages are the app's own and share a process. Else the first one waits for the start of a second, since the window
  // opens on a page of another address, and each small window takes tens of megabytes more.
  "--renderer-process-limit=1",
  `--enable-features=${[
    // Else date and time fields are American wherever the browser's own menus are.
    "LangAttributeAwareFormControlUI",
    // The app answers its pages itself, but the browser asks for their cookies first: the process for that comes up last.
    "NetworkServiceInProcess2",
  ]}`,
  // Without this the browser says over a full-screen window how to leave it.
  "--force-app-mode",
  // Agents go on while nobody looks, and so do their pages.
  "--disable-background-timer-throttling",
  "--disable-backgrounding-occluded-windows",
  "--disable-renderer-backgrounding",
  "--disable-hang-monitor",
  // Without this a crash takes up to a minute of what the pages store.
  "--enable-aggressive-domstorage-flushing",
  "--autoplay-policy=no-user-gesture-required",
];
