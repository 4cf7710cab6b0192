/**
 * The chat switcher stays open while its modifier is held. Letting go can land in any page that has the keyboard, so
 * all of them are watched, but only for that while.
 */

import { zpDash } from "../../../../common/contract/app.ts";
import type { AppWindow, KeyPress, Os, Page, Windows } from "../../../../platform/desktop.ts";
import type { PageRegistry } from "../../../base/page-registry.ts";
import type { MainWindow } from "../main-window.ts";

export interface ChatSwitchParts {
  os: Os;
  windows: Pick<Windows, "onBlur">;
  mainWindow: Pick<MainWindow, "dashboard" | "window">;
  registry: Pick<PageRegistry, "push">;
}

export interface ChatSwitchKeys {
  /** `held` is false when the menu item was chosen with the mouse: the dashboard then switches at once. */
  stepChatSwitch(dir: 1 | -1, focusedWindow: AppWindow | null, held: boolean): void;
  /** The dashboard has closed the switcher by itself. */
  chatSwitchDone(): void;
}

export function createChatSwitchKeys({ os, windows, mainWindow, registry }: ChatSwitchParts): ChatSwitchKeys {
  const stopWatching: (() => void)[] = [];

  windows.onBlur((window) => window === mainWindow.window() && endChatSwitch("cancel"));

  function watch(page: Page): () => void {
    // Escape only closes the switcher. In the page it would also stop a running turn.
    return page.watchKeys([{ type: "down", key: "Escape" }], (press) => {
      const meaning = heldKey(press, os);
      if (meaning) endChatSwitch(meaning);
    });
  }

  function endChatSwitch(kind: "release" | "cancel"): void {
    const dashboard = mainWindow.dashboard();
    if (dashboard && stopWatching.length > 0) registry.push(dashboard, zpDash.members.onChatSwitch, { kind });
    letGo();
  }

  function letGo(): void {
    for (const stop of stopWatching.splice(0)) stop();
  }

  return {
    stepChatSwitch(dir, focusedWindow, held) {
      const dashboard = mainWindow.dashboard();
      // Another window of the app in front keeps the key, and doesn't pull the main one up.
      if (!dashboard || !focusedWindow || focusedWindow !== mainWindow.window()) return;
      if (!held) letGo();
      else if (stopWatching.length === 0) stopWatching.push(...focusedWindow.views().map(watch));
      registry.push(dashboard, zpDash.members.onChatSwitch, { kind: "step", dir, held });
    },
    chatSwitchDone: letGo,
  };
}

/** Any key without the modifier counts as letting go: the modifier's own release can be lost when the focus moves. */
function heldKey(press: KeyPress, os: Os): "cancel" | "release" | null {
  if (press.type === "down" && press.key === "Escape") return "cancel";
  const [modifier, isHeld] = os === "darwin" ? ["Meta", press.meta] : ["Control", press.control];
  if (press.key === modifier) return press.type === "up" ? "release" : null;
  return isHeld ? null : "release";
}
