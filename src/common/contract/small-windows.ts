/**
 * The small windows beside the main one. A row's name is its page's kind and its folder under
 * `pages/small-windows/`. The page has the bridge objects that name this kind among their pages.
 */

export interface SmallWindowRow {
  /**
   * All float above other apps, on every desktop. A "panel" takes clicks and never the keyboard, a "click-through"
   * takes neither, and a "popover" takes both.
   */
  kind: "panel" | "click-through" | "popover";
  /** The size that the window is made with. */
  width: number;
  height: number;
  movable?: boolean;
  /** What the bridge script does besides following the app theme: report errors, report clicks, follow the tone. */
  routines?: readonly BridgeRoutine[];
}

export type BridgeRoutine = "errors" | "clicks" | "tone";

const ROWS = {
  menubar: { kind: "popover", width: 320, height: 452, routines: ["errors", "clicks", "tone"] },
  overlay: { kind: "panel", width: 100, height: 60, routines: ["errors", "clicks", "tone"] },
  transcript: { kind: "click-through", width: 440, height: 162, routines: ["errors"] },
  card: { kind: "panel", width: 450, height: 220, movable: true, routines: ["errors", "clicks", "tone"] },
  "meeting-pill": { kind: "panel", width: 372, height: 98 },
  "critical-battery": { kind: "panel", width: 372, height: 98 },
  "agent-notice": { kind: "panel", width: 372, height: 98 },
} satisfies Record<string, SmallWindowRow>;

export type SmallWindowName = keyof typeof ROWS;

export const SMALL_WINDOWS: Readonly<Record<SmallWindowName, SmallWindowRow>> = ROWS;
export const SMALL_WINDOW_NAMES = Object.keys(ROWS) as SmallWindowName[];
