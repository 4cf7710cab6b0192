import type { AgentTabOwner, NativePageState } from "../../../common/contract/records/preview.ts";
import type { AppWindow, Page } from "../../../platform/desktop.ts";
import type { WebView } from "../../../platform/web-view.ts";

/** A page of another site: that of a web or PDF tab, or of a sign-in window that such a tab has opened. */
export interface Tab {
  readonly id: string;
  readonly kind: "browser" | "pdf";
  readonly view: WebView;
  /** The cookie store is fixed when the page is made. */
  readonly partition: string;
  /** The folder of the chat beside which the tab was opened. Empty for a tab in no project. */
  folder: string;
  /** The address that it was last told to load. */
  target: string;
  /** Why the last load failed; empty when it did not. */
  error: string;
  /** Null while it is in the panel. */
  window: TabWindow | null;
  /** The tab whose sign-in window this is. */
  readonly opener: Tab | null;
  /**
   * Of a sign-in window, the address of the page that has opened it. While the window is blank, that page
   * writes into it. Empty for a tab.
   */
  readonly writtenBy: string;
  /** Null for a tab of the user's own. */
  agent: AgentHold | null;
}

/** An agent's hold on a tab. */
export interface AgentHold {
  owner: AgentTabOwner;
  readonly driver: AgentDriver;
  readonly place: string;
  usedAt: number;
  /** The dashboard that has the tab in its column. */
  dashboard: Page | null;
}

/** What an agent's tool learns of the user's doings in its tab. */
export interface AgentDriver {
  /** The user has clicked or typed in the page. */
  touched(): void;
  /** A button of the strip. False when there is nothing to take over or to hand back. */
  control(action: "take-over" | "hand-back"): boolean;
}

export interface TabWindow {
  readonly window: AppWindow;
  readonly page: Page;
}

export function navigationState({ id, view, target, error, writtenBy }: Tab): NativePageState {
  const state = view.state();
  const isBlank = !state.url || state.url === "about:blank";
  return { id, ...state, url: (isBlank && writtenBy) || state.url || target, ...(error && { error }) };
}
