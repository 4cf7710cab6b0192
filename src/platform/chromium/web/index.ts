/** Web views: pages of a second browser, one for each store, that runs while the store is in use. */
import { existsSync } from "node:fs";
import { rm } from "node:fs/promises";
import { join } from "node:path";
import type { KeyPattern } from "../../keys.ts";
import type { WebProxy, WebViews } from "../../web-view.ts";
import type { PageWindows } from "../../x11/page-windows.ts";
import type { BrowserOptions } from "../browser-process.ts";
import { densityOf } from "../displays.ts";
import { type StoreBrowser, startStoreBrowser } from "./store-browser.ts";
import { ChromiumWebView, type ViewHost } from "./view.ts";
import type { PageHost } from "./web-page.ts";

export interface WebViewParts extends PageHost {
  browser: BrowserOptions;
  /** Null where pages are shown as pictures. */
  windows: PageWindows | null;
  setKeysOfApp(keys: readonly KeyPattern[]): void;
  openForeignLink(url: string): void;
  log(line: string): void;
}

/** How long a store's browser runs on. A user who closes a project's last tab often opens another at once. */
const LINGER_MS = 30_000;

export function createWebViews(parts: WebViewParts): WebViews & { close(): Promise<void> } {
  const stores = new Map<string, Store>();
  let isClosed = false;

  function storeNamed(name: string): Store {
    if (isClosed) throw new Error("The app is closing.");
    if (!/^[\w-]+$/.test(name)) throw new RangeError(`"${name}" is no name for a store.`);
    const store = stores.get(name) ?? createStore(join(parts.browser.profile, "Web Stores", name), parts);
    stores.set(name, store);
    return store;
  }

  return {
    setKeysOfApp: parts.setKeysOfApp,
    // A failure is reported when a page is opened.
    prepare: (name) =>
      void storeNamed(name)
        .browser()
        .catch(() => {}),
    open: (name, owner) => new ChromiumWebView(storeNamed(name), owner),

    async copyCookies(from, to) {
      const [source, target] = [storeNamed(from), storeNamed(to)];
      if (!existsSync(source.profile)) return;
      const { cookies } = await (await source.browser()).tools.browser.send("Storage.getCookies");
      for (const { session, expires, ...cookie } of cookies) {
        const { tools } = await target.browser();
        // One cookie that the browser refuses must not cost the others.
        await tools.browser
          .send("Storage.setCookies", { cookies: [session ? cookie : { ...cookie, expires }] })
          .catch(() => {});
      }
    },

    async clear(name) {
      const store = storeNamed(name);
      await store.close(() => rm(store.profile, { recursive: true, force: true, maxRetries: 5 }));
    },

    async close() {
      isClosed = true;
      await Promise.all([...stores.values()].map((store) => store.close()));
      parts.windows?.close();
    },
  };
}

/** The browser would find the variables by itself, but only those that the app was started with. */
function proxySwitches(proxy: WebProxy | undefined): string[] {
  if (!proxy) return [];
  return [`--proxy-server=${proxy.server}`, `--proxy-bypass-list=${proxy.exceptions.join(";")}`];
}

interface Store extends ViewHost {
  readonly profile: string;
  /** Closes its views and its browser. No other browser starts on the profile before `then` is done. */
  close(then?: () => Promise<void>): Promise<void>;
}

function createStore(profile: string, parts: WebViewParts): Store {
  const views = new Set<ChromiumWebView>();
  let running: Promise<StoreBrowser> | null = null;
  let stopped: Promise<unknown> = Promise.resolve();
  let linger: NodeJS.Timeout | undefined;

  function start(): Promise<StoreBrowser> {
    const density = densityOf(parts.displays());
    const switches = [...(parts.browser.switches ?? []), ...proxySwitches(parts.proxy?.())];
    const options = { ...parts.browser, profile, switches };
    const foreignLink = parts.os === "darwin" ? parts.openForeignLink : undefined;
    const starting = stopped
      .then(() => startStoreBrowser(options, density, parts.windows, foreignLink))
      .catch((error: Error) => {
        if (!parts.windows) throw error;
        parts.log(`Pages of other sites are shown as pictures. ${error.message}`);
        return startStoreBrowser(options, density, null);
      });
    const forget = () => {
      if (running === starting) running = null;
    };
    starting.then(({ ended }) => ended.then(forget), forget);
    return starting;
  }

  async function close(then?: () => Promise<void>): Promise<void> {
    for (const view of [...views]) view.end();
    clearTimeout(linger);
    const browser = running?.catch(() => null);
    running = null;
    const stopping = stopped.then(async () => (await browser)?.close()).then(then);
    stopped = stopping.catch(() => {});
    await stopping;
  }

  function closeWhenUnused(): void {
    clearTimeout(linger);
    if (views.size === 0) linger = setTimeout(close, LINGER_MS).unref();
  }

  return {
    ...parts,
    profile,
    close,
    browser() {
      closeWhenUnused();
      running ??= start();
      return running;
    },
    join(view) {
      views.add(view);
      closeWhenUnused();
    },
    leave(view) {
      views.delete(view);
      closeWhenUnused();
    },
  };
}
