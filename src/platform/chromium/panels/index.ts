/**
 * Panels over other apps. A browser's window takes the keyboard as it opens and is never transparent, so a panel's page
 * is a tab of a window that nobody sees, the carrier, and its frames are painted into an X window of our own.
 */
import type { XConnection } from "../../x11/connection.ts";
import { hasWindowManager } from "../../x11/window-hints.ts";
import type { BrowserHost } from "../browser-host.ts";
import type { Session } from "../devtools.ts";
import type { HostWindow, Placement } from "../windows.ts";
import type { PanelPlacement } from "./placement.ts";

export interface Panels {
  canShow(): Promise<boolean>;
  /** Null where panels can't be shown. */
  open(): Promise<Panel | null>;
}

export interface Panel {
  /** The browser's page that draws it. */
  readonly page: string;
  /** Wait for it before the page goes anywhere. */
  place(session: Session, window: HostWindow): Promise<Placement>;
  close(): void;
}

export function createPanels(
  host: BrowserHost,
  hasScreenReader: () => Promise<boolean>,
  isWayland: boolean,
  log: (line: string) => void,
): Panels {
  /** The carrier's first tab, which stays empty and keeps the window open. */
  let carrier: Promise<string | null> | null = null;
  const placed = new Map<string, PanelPlacement>();

  function close(page: string): void {
    placed.get(page)?.destroy();
    placed.delete(page);
  }

  host.onPageClosed.listen(async (page) => {
    close(page);
    if (page === (await carrier)) carrier = null;
  });
  host.onRestarted.listen(() => {
    carrier = null;
    for (const page of [...placed.keys()]) close(page);
  });

  async function connect(): Promise<XConnection | null> {
    const x = await host.xDisplay.connect();
    // A screen reader can't read a panel, which is a picture to it. But it reads out the address of each tab
    // in the carrier.
    if (!x || (await hasScreenReader())) return null;
    const { canMakePanels } = await import("../../x11/panel-window.ts");
    // Only through a window manager can the carrier be found and put away.
    return (await canMakePanels(x)) && (await hasWindowManager(x)) ? x : null;
  }

  return {
    canShow: async () => (await connect()) !== null && (!carrier || (await carrier) !== null),

    async open() {
      const x = await connect();
      if (!x) return null;
      carrier ??= host.openCarrier().catch((error) => {
        log(`Panels can't be shown: ${error.message}`);
        return null;
      });
      const [{ placePanel }, isCarried] = await Promise.all([import("./placement.ts"), carrier]);
      if (!isCarried) return null;
      const page = await host.newPage("tab");
      return {
        page,
        async place(session, window) {
          const placement = await placePanel({
            x,
            session,
            window,
            isWayland,
            scale: () => host.displays()[0]!.scaleFactor,
          });
          placed.set(page, placement);
          return placement;
        },
        close: () => close(page),
      };
    },
  };
}
