/** What a screen and the dashboard around it know of each other. */
import type { AppFeatures, DashboardView, DictationTab } from "../../common/contract/records/app.ts";
import { h } from "../design/elements.ts";

export type ScreenName = Exclude<DashboardView, DictationTab>;

export interface Dashboard {
  /** Null until the main process has named them. */
  readonly appFeatures: AppFeatures | null;
  /** The place under the rail's screens, where the account button stands. */
  readonly railFoot: HTMLElement;
  /** Switches at once. The promise never fails. It resolves when the screen's own code has run too. */
  showView(name: DashboardView, tab?: string): Promise<void>;
  /** Puts a dot on a screen's rail button, and says why. An empty text takes it away. */
  setBadge(screen: ScreenName, why: string): void;
}

/** Fills `place`, which is in the page. It runs once, and the screen then lives as long as the page. */
export type CreateScreen = (place: HTMLElement, dashboard: Dashboard) => Screen;

export interface Screen {
  /** Runs at every switch to the screen. `entered` is false when it was the shown one already. */
  show?(request: { tab: string | undefined; entered: boolean }): void;
  /** Runs when the screen is left: the time to stop polls and sounds. */
  hide?(): void;
  /** `dashboard.appFeatures` has changed. A hidden screen hears of it too. */
  featuresChanged?(): void;
}

/** A few words in the middle of a screen that has nothing else to show. */
export function screenNote(text: string, button?: { label: string; click(): void }): HTMLElement {
  return h(
    "div",
    { class: "screen-note" },
    h("p", {}, text),
    button &&
      h("button", { type: "button", class: "t-btn t-btn--primary", click: button.click }, button.label),
  );
}
