/** While Settings records a shortcut, even a key that the menu would take must reach the page. */
import type { Clock } from "../../../base/clock.ts";
import type { PageRegistry } from "../../../base/page-registry.ts";
import { zpDash } from "../../../contract/zp-dash.ts";
import type { Page, Windows } from "../../../platform/desktop.ts";

/** With the loss of focus, this gives the menu its keys back when the page has stopped responding. */
const CAPTURE_LIMIT_MS = 20_000;

export function registerChatNavigationCapture(
  registry: PageRegistry,
  { clock, windows }: { clock: Clock; windows: Pick<Windows, "onBlur"> },
): void {
  const undo: (() => void)[] = [];

  registry.handle(zpDash.members.setChatNavigationCapture, ({ page }, enabled) => {
    endCapture();
    if (enabled === true) beginCapture(page);
    return { unavailable: [] };
  });

  function beginCapture(page: Page): void {
    page.setIgnoreMenuShortcuts(true);
    undo.push(
      () => page.setIgnoreMenuShortcuts(false),
      clock.after(CAPTURE_LIMIT_MS, endCapture),
      windows.onBlur(endCapture),
    );
  }

  function endCapture(): void {
    for (const step of undo.splice(0)) step();
  }
}
