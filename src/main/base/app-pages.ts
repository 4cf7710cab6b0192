import type { Push } from "../../common/contract/operations.ts";
import type { DesktopApp, Listen, Page } from "../../platform/desktop.ts";
import { Signal } from "../../platform/signal.ts";
import type { PageRegistry } from "./page-registry.ts";

/** The app's own open pages, in whichever window. Pages of other sites are not among them. */
export interface AppPages {
  all(): Page[];
  /** Reaches every page that the contract lets hear it. A page that is loading hears it once it has loaded. */
  push<Payload>(operation: Push<Payload, unknown[], boolean>, payload: Payload): void;
  /** Reaches one page. */
  readonly pushTo: PageRegistry["push"];
  /** Fires also after a reload. A page that has just loaded has to be told the current state. */
  readonly onLoaded: Listen<[page: Page]>;
}

export function trackAppPages(
  app: Pick<DesktopApp, "onPageCreated">,
  registry: Pick<PageRegistry, "push">,
): AppPages {
  const pages = new Set<Page>();
  const loaded = new Signal<[Page]>();
  app.onPageCreated((page) => {
    if (!page.isAppPage) return;
    pages.add(page);
    page.onLoaded(() => loaded.emit(page));
    page.onDestroyed(() => pages.delete(page));
  });

  return {
    all: () => [...pages],
    pushTo: registry.push,
    onLoaded: loaded.listen,
    push(operation, payload) {
      const hearers: readonly string[] = operation.pages;
      for (const page of pages) {
        // Pushes to a crashed page would queue up without end, and all arrive when it is reloaded.
        if (hearers.includes(page.kind) && !page.isCrashed()) registry.push(page, operation, payload);
      }
    },
  };
}
