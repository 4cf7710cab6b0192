/**
 * Keeps pages that come from this computer up to date. A page is looked at when a file was written from which
 * it may be made. If its server was down, it is loaded when the server is up.
 */
import { connect } from "node:net";
import { dirname } from "node:path";
import { fileURLToPath } from "node:url";
import { isLocalServer } from "../../../common/rules/preview/address.ts";
import { isOwnServer } from "../../../platform/own-port.ts";
import { type CancelTimer, isRecent } from "../../base/clock.ts";
import type { Host } from "../../base/host.ts";
import { attempt } from "../../base/thrown.ts";
import { createSourceFolders } from "./source-folders.ts";
import type { Tab } from "./tab.ts";

/** When a page is looked at after a write. Some servers are slow to notice it, or start again with each. */
const LOOKS_MS = [0, 1200, 4000, 12_000];
/** What is written so soon after a look may be the server's own doing, such as a list of its visitors. */
const ECHO_MS = 200;
/** The longer a server has been down, the rarer it is asked. */
const PAUSE = { shortest: 1000, longest: 10_000, share: 0.1 };
const CONNECT_LIMIT_MS = 5000;
/** A container's port takes connections before its server does, and drops them at once. */
const HOLD_MS = 300;
const REFUSED = "ERR_CONNECTION_REFUSED";
const SERVER_IS_DOWN = /^ERR_(?:CONNECTION_(?:REFUSED|RESET|CLOSED)|EMPTY_RESPONSE)/;
/**
 * A page may have ended its server if that ends so soon after the app has loaded the page by itself. Usually
 * the answer breaks off. If the server ends at once, the browser often asks again and is refused.
 */
const OWN_LOAD_MS = { brokenOff: 60_000, refused: 2000 };

export interface LocalPagesParts {
  isSeen(tab: Tab): boolean;
  /** Whether an agent works in the tab. It loads the page again when it needs to. */
  isInUse(tab: Tab): boolean;
  /** Called when a page's files have changed, and the page stays because somebody has filled something in. */
  isOld(tab: Tab): void;
}

export function createLocalPages({ os, clock }: Pick<Host, "os" | "clock">, parts: LocalPagesParts) {
  const folders = createSourceFolders(os);
  const pages = new Map<Tab, LocalPage>();

  class LocalPage {
    readonly folder: string;
    readonly #tab: Tab;
    readonly #unfollow: () => void;
    /** Something was written that the page may not show yet. */
    #isDue = false;
    #isLooking = false;
    #lookedAt = Number.NEGATIVE_INFINITY;
    /** Whether the last write came with a look at the page. */
    #wasEcho = false;
    #looks: CancelTimer[] = [];
    #question: CancelTimer | undefined;
    #loadedAt = Number.NEGATIVE_INFINITY;

    constructor(tab: Tab, folder: string, depth?: number) {
      this.#tab = tab;
      this.folder = folder;
      this.#unfollow = folder ? folders.follow(folder, () => this.#written(), depth) : () => {};
    }

    /**
     * Loads the page again if its files have changed. While nobody sees it, or an agent works in it, that has
     * to wait.
     */
    look(): void {
      const tab = this.#tab;
      if (!this.#isDue || this.#isLooking || !parts.isSeen(tab) || parts.isInUse(tab)) return;
      this.#isDue = false;
      this.#isLooking = true;
      void tab.view
        .followFiles()
        .then((isOld) => isOld && parts.isOld(tab))
        .finally(() => {
          this.#isLooking = false;
          this.#lookedAt = clock.now();
        });
    }

    /** Loads the page as soon as its server is up. It stops asking when anybody else has loaded the page. */
    awaitServer(url: string, since = clock.now()): void {
      const tab = this.#tab;
      const down = clock.now() - since;
      this.#question?.();
      const own = clock.after(
        Math.min(PAUSE.longest, Math.max(PAUSE.shortest, down * PAUSE.share)),
        async () => {
          const isUp = tab.error && (await takesConnections(url));
          if (!tab.error || this.#question !== own) return;
          if (isUp && !parts.isInUse(tab)) {
            this.#loadedAt = clock.now();
            tab.view.reload();
          } else this.awaitServer(url, since);
        },
      );
      this.#question = own;
    }

    /**
     * Whether the page may be what has ended its server. Then it must not be loaded again at each start of
     * the server.
     */
    mayHaveEndedServer(code: string): boolean {
      const { brokenOff, refused } = OWN_LOAD_MS;
      return isRecent(clock, this.#loadedAt, code === REFUSED ? refused : brokenOff);
    }

    leaveServer(): void {
      this.#question?.();
      this.#question = undefined;
    }

    forget(): void {
      this.#unfollow();
      this.leaveServer();
      for (const cancel of this.#looks) cancel();
    }

    #written(): void {
      const isEcho = this.#isLooking || isRecent(clock, this.#lookedAt, ECHO_MS);
      // Somebody else may have written just then. But a server that writes at each visit must not be asked for ever.
      if (isEcho && this.#wasEcho) return;
      this.#wasEcho = isEcho;
      for (const cancel of this.#looks) cancel();
      this.#looks = LOOKS_MS.map((ms) =>
        clock.after(ms, () => {
          this.#isDue = true;
          this.look();
        }),
      );
    }
  }

  function forget(tab: Tab): void {
    pages.get(tab)?.forget();
    pages.delete(tab);
  }

  return {
    forget,
    /** Called when the tab has come in sight, or its agent rests. */
    free: (tab: Tab) => pages.get(tab)?.look(),

    /** Called when the tab may show another page. */
    changed(tab: Tab): void {
      const { url } = tab.view.state();
      const file = fileOf(url);
      const folder = file ? dirname(file) : isLocalServer(url) ? tab.folder : "";
      if ((pages.get(tab)?.folder ?? "") === folder) return;
      forget(tab);
      // A page without a server has its style and its pictures close by. Its folder isn't followed any
      // deeper, since it may be the whole home folder.
      if (folder) pages.set(tab, new LocalPage(tab, folder, file ? 1 : undefined));
    },

    /** `code` is the browser's word for why a page could not be loaded. */
    failed(tab: Tab, code: string): void {
      const { url, isFormsAnswer } = tab.view.state();
      pages.get(tab)?.leaveServer();
      // The answer to a form isn't loaded again. The form may have done its work already, and may have ended
      // the server.
      if (isFormsAnswer || !SERVER_IS_DOWN.test(code) || !isLocalServer(url)) return;
      if (!pages.has(tab)) pages.set(tab, new LocalPage(tab, ""));
      const page = pages.get(tab)!;
      if (!page.mayHaveEndedServer(code)) page.awaitServer(url);
    },

    close(): void {
      for (const tab of [...pages.keys()]) forget(tab);
    },
  };
}

function fileOf(url: string): string {
  return (url.startsWith("file:") && attempt(() => fileURLToPath(url))) || "";
}

/**
 * Whether the page's server is up. The page itself isn't asked for: that may take long, or end the server. A
 * server of another user at that port doesn't count, since it would get the cookies that were meant for this
 * user's.
 */
async function takesConnections(url: string): Promise<boolean> {
  if (!(await isOwnServer(url))) return false;
  const { protocol, hostname, port } = new URL(url);
  // A browser knows every name under "localhost". The system often knows only "localhost" itself.
  const host = hostname.replace(/^.+\.(?=localhost$)/, "").replace(/^\[|\]$/g, "");
  const socket = connect({ host, port: Number(port) || (protocol === "https:" ? 443 : 80) });
  return new Promise<boolean>((resolve) => {
    const limit = setTimeout(resolve, CONNECT_LIMIT_MS, false);
    socket.on("connect", () => setTimeout(resolve, HOLD_MS, true));
    socket.on("error", () => resolve(false));
    socket.on("close", () => {
      clearTimeout(limit);
      resolve(false);
    });
    // The end of the connection is noticed only if the socket is read.
    socket.resume();
  }).finally(() => socket.destroy());
}
