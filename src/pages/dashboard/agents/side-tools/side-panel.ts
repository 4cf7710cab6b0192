/** The panel that a side tool opens. There is one at a time, and it closes when another chat comes on screen. */
import { menu } from "../../../design/menu.ts";
import { GAP, placeInWindow, sizeOf } from "../../../design/placement.ts";
import { ownState } from "../model/own-state.ts";
import { state } from "../model/state.ts";

export interface SidePanel {
  anchor: HTMLElement;
  /** Whether the panel opens above its button, and not to its left. */
  above?: boolean;
  label: string;
  className: string;
  content: HTMLElement;
  /** Runs when the figures of the panel's chat have changed. */
  refresh?(): unknown;
}

const shown = ownState(() => ({ panel: null as SidePanel | null, about: "" }));

/** The signal aborts when the panel closes. An answer that comes after that is to be dropped. */
export function openSidePanel(panel: SidePanel): AbortSignal {
  const { anchor, label, className, content } = panel;
  const lifetime = new AbortController();
  const element = menu.open({
    anchor,
    content,
    placement: panel.above ? "top-end" : "bottom-end",
    className: `t-menu--panel agent-side-panel ${className}`,
    onClose() {
      shown.panel = null;
      sizes.disconnect();
      lifetime.abort();
    },
  });
  const sizes = new ResizeObserver(place);

  function place(): void {
    const { left, right, top } = anchor.getBoundingClientRect();
    const { width, height } = sizeOf(element);
    placeInWindow(
      element,
      panel.above ? { left: right - width, top: top - height - GAP } : { left: left - width - GAP, top },
    );
  }

  element.ariaLabel = label;
  Object.assign(shown, { panel, about: onScreen() });
  sizes.observe(element);
  window.addEventListener("resize", place, { signal: lifetime.signal });
  place();
  return lifetime.signal;
}

/** A button's click. `prepare` may take a while, and what it returns opens the panel unless the user has moved on. */
export function toggleSidePanel(anchor: HTMLElement, prepare: () => Promise<() => unknown>): void {
  void menu.toggle(anchor, async () => {
    const about = onScreen();
    const open = await prepare();
    if (about === onScreen() && anchor.checkVisibility()) open();
  });
}

export function closeStalePanel(): void {
  if (shown.panel && (shown.about !== onScreen() || !shown.panel.anchor.checkVisibility())) menu.close();
}

export function refreshSidePanel({ chatId }: { chatId: string | null }): void {
  if (chatId === state.activeChatId) void shown.panel?.refresh?.();
}

function onScreen(): string {
  return JSON.stringify([state.activeChatId, state.activeSpaceId, state.activeWorktreeId]);
}
