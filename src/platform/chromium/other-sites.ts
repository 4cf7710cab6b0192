/** The pages of other sites. Their code is read on first use, and where there is an X server they lie in the app's windows. */
import type { Clipboard, KeyPattern, Look, Os } from "../desktop.ts";
import { Signal } from "../signal.ts";
import type { WebProxy } from "../web-view.ts";
import { createPageWindows, type PageWindows } from "../x11/page-windows.ts";
import type { BrowserHost } from "./browser-host.ts";
import type { Covering } from "./messages.ts";
import type { NativeWindow } from "./native-window.ts";
import type { HostWindow } from "./windows.ts";

export interface OtherSitesParts {
  os: Os;
  host: BrowserHost;
  /** The X server that shows the app's windows, where there is one. */
  xDisplay: string | undefined;
  clipboard: Clipboard;
  look(): Look;
  /** The host's script for their frames, as text. */
  frameScript(): string;
  /** The app's window that shows one of its pages. */
  windowOf(page: number): HostWindow | undefined;
  nativeWindowOf(window: HostWindow): Promise<NativeWindow | null>;
  takenKeys(): readonly KeyPattern[];
  /** A link from another app, which a Mac has handed to a browser of the app. */
  openForeignLink(url: string): void;
  log(line: string): void;
}

const NOTHING: Covering = { covers: [], isBehind: false };

export function createOtherSites(parts: OtherSitesParts) {
  const { os, host, xDisplay, clipboard, look, log } = parts;
  let views: ReturnType<typeof load> | undefined;
  let proxy: WebProxy | undefined;
  /** What the host draws over the pages of each window. */
  const coverings = new WeakMap<HostWindow, Covering>();
  const covered = new Signal();
  /** Null where web pages are shown as pictures. */
  let pageWindows: PageWindows | null = null;
  let keysOfApp: readonly KeyPattern[] = [];

  const sendKeys = () => pageWindows?.setKeys([...keysOfApp, ...parts.takenKeys()]);

  async function load() {
    const { createWebViews } = await import("./web/index.ts");
    const frameScript = parts.frameScript();
    if (xDisplay) pageWindows = createPageWindows(xDisplay);
    host.onDisplays.listen(() => covered.emit());
    return createWebViews({
      os,
      browser: host.running(),
      frameScript,
      clipboard,
      displays: host.displays,
      look,
      proxy: () => proxy,
      windows: pageWindows,
      setKeysOfApp(keys) {
        keysOfApp = keys;
        sendKeys();
      },
      onCovered: covered.listen,
      openForeignLink: parts.openForeignLink,
      async windowAround(page) {
        const window = parts.windowOf(page);
        const native = window && (await parts.nativeWindowOf(window));
        return native ? { id: native.id, ...(coverings.get(window) ?? NOTHING) } : null;
      },
      log,
    });
  }

  return {
    views: () => (views ??= load()),
    setProxy(next: WebProxy): void {
      proxy = next;
    },
    cover(window: HostWindow, covering: Covering): void {
      coverings.set(window, covering);
      covered.emit();
    },
    sendKeys,
    /** Takes the windows of web pages out of a window that is about to close. They would end with it. */
    async takeOut(browserPage: string | undefined): Promise<void> {
      const native = pageWindows && browserPage && (await host.nativeWindow(browserPage));
      if (native) await pageWindows?.leave(native.id);
    },
    close: () => views?.then((loaded) => loaded.close()),
  };
}
