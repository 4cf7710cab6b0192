/** What the dashboard may do with the window it lies in: its buttons, its glass, and moving it by the tab strip. */

import { zpAgent } from "../../../common/contract/agents.ts";
import { zpDash } from "../../../common/contract/app.ts";
import type { AppWindow, Point } from "../../../platform/desktop.ts";
import type { PageRegistry } from "../../base/page-registry.ts";
import { type AgentWindowGlass, NO_GLASS } from "./looks/agent-window-glass.ts";

export interface WindowParts {
  mainWindow(): AppWindow | null;
  glass: Pick<AgentWindowGlass, "apply">;
  alignButtons(center: unknown): void;
}

export function registerWindowOperations(
  registry: PageRegistry,
  { mainWindow, glass, alignButtons }: WindowParts,
): void {
  const openWindow = () => {
    const window = mainWindow();
    return window && !window.isDestroyed() ? window : null;
  };

  registry.handle(zpDash.members.winClose, () => {
    openWindow()?.close();
    return true;
  });
  registry.handle(zpDash.members.winMinimize, () => {
    openWindow()?.minimize();
    return true;
  });
  registry.handle(zpDash.members.winZoom, () => {
    const window = openWindow();
    window?.setFullScreen(!window.isFullScreen());
    return window !== null;
  });

  registry.handle(zpAgent.members.setWindowVibrancy, (_sender, request) => glass.apply(request), {
    refused: NO_GLASS,
  });
  registry.onNotice(zpDash.members.alignWindowButtons, (_sender, center) => alignButtons(center));

  registerWindowDrag(registry, openWindow);
}

/**
 * The browser panel's tab strip moves the window from the page: a drag region of the system would swallow the double
 * click that expands the preview.
 */
function registerWindowDrag(registry: PageRegistry, openWindow: () => AppWindow | null): void {
  /** The window's place less the pointer's, which stays the same for the whole drag. */
  let grip: Point | null = null;

  registry.onNotice(zpDash.members.winDragStart, (_sender, point) => {
    grip = null;
    const window = openWindow();
    const pointer = screenPoint(point);
    if (!window || window.isFullScreen() || !pointer) return;
    const corner = window.getPosition();
    grip = { x: corner.x - pointer.x, y: corner.y - pointer.y };
  });

  registry.onNotice(zpDash.members.winDragMove, (_sender, point) => {
    const pointer = screenPoint(point);
    if (!grip || !pointer) return;
    openWindow()?.setPosition(Math.round(grip.x + pointer.x), Math.round(grip.y + pointer.y));
  });

  registry.onNotice(zpDash.members.winDragEnd, () => {
    grip = null;
  });
}

function screenPoint(point: Point | null | undefined): Point | null {
  const x = coordinate(point?.x);
  const y = coordinate(point?.y);
  return Number.isFinite(x) && Number.isFinite(y) ? { x, y } : null;
}

/** Numbers may come as text. Null and "" are no place on the screen, although they convert to 0. */
function coordinate(value: unknown): number {
  const given = typeof value === "number" || (typeof value === "string" && value.trim() !== "");
  return given ? Number(value) : Number.NaN;
}
