/** The dashboard opens the neighbouring chats itself. This brings it the keys that would never reach it. */

import { zpDash } from "../../../../common/contract/app.ts";
import type { Page } from "../../../../platform/desktop.ts";
import type { Clock } from "../../../base/clock.ts";
import type { PageRegistry } from "../../../base/page-registry.ts";
import { type ArrowKeyParts, createArrowKeys } from "./arrow-keys.ts";

/** How long Settings may record a key. Meanwhile the menu gets none, and the page may stop responding. */
const CAPTURE_LIMIT_MS = 20_000;

export function registerChatNavigation(
  registry: PageRegistry,
  { clock, ...parts }: Omit<ArrowKeyParts, "push"> & { clock: Clock },
): void {
  const { members } = zpDash;
  const arrows = createArrowKeys({ ...parts, push: registry.push });
  const undo: (() => void)[] = [];

  registry.handle(
    members.setChatNavigationCapture,
    async ({ page }, enabled) => {
      endCapture();
      if (enabled !== true) return { unavailable: [] };
      beginCapture(page);
      return arrows.follow(page, { isRecording: true });
    },
    { refused: new Error("Only Settings can record a chat shortcut.") },
  );
  registry.handle(members.syncChatNavigation, ({ page }, wanted) => arrows.follow(page, wanted), {
    refused: new Error("Only the dashboard can set chat shortcuts."),
  });

  /** Even a key that the menu would take must reach the page. */
  function beginCapture(page: Page): void {
    page.setIgnoreMenuShortcuts(true);
    undo.push(
      () => page.setIgnoreMenuShortcuts(false),
      () => void arrows.follow(page, { isRecording: false }),
      clock.after(CAPTURE_LIMIT_MS, endCapture),
      parts.windows.onBlur(endCapture),
    );
  }

  function endCapture(): void {
    for (const step of undo.splice(0)) step();
  }
}
