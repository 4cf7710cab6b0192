/** While Settings records a shortcut, even a key that the menu would take must reach the page. */
import type { Clock } from "../../../base/clock.ts";
import type { PageRegistry } from "../../../base/page-registry.ts";
import type { ChatNavigationKey } from "../../../contract/records/app.ts";
import { zpDash } from "../../../contract/zp-dash.ts";
import type { Os, Page, Windows } from "../../../platform/desktop.ts";

/** With the loss of focus, this gives the menu its keys back when the page has stopped responding. */
const CAPTURE_LIMIT_MS = 20_000;

/** With Control, macOS keeps these for its own desktops, and no page hears them. */
const KEPT_BY_MACOS: ChatNavigationKey[] = ["ArrowLeft", "ArrowRight"];

export function registerChatNavigationCapture(
  registry: PageRegistry,
  { os, clock, windows }: { os: Os; clock: Clock; windows: Pick<Windows, "onBlur"> },
): void {
  const undo: (() => void)[] = [];

  registry.handle(zpDash.members.setChatNavigationCapture, ({ page }, enabled) => {
    endCapture();
    if (enabled === true) beginCapture(page);
    return { unavailable: os === "darwin" ? KEPT_BY_MACOS : [] };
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
