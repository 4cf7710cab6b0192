/** The main process's end of the thread that dresses the browser's new windows. */
import type { Look } from "../desktop.ts";
import type { IconShape } from "../draw-icon.ts";
import { startThread } from "./thread.ts";

export interface Dress {
  kind: "dress";
  id: number;
  /** Its class holds this. */
  name: string;
  tone: Look["tone"];
  /** It shows only this colour at first. */
  cover?: string | undefined;
}

export type ToNewWindows =
  | Dress
  | { kind: "look-out" | "withdraw" | "show" | "uncover" | "release"; id: number }
  /** The browser has ended. */
  | { kind: "ended"; id: number };

export interface DressedWindow {
  readonly window: number;
  /** Nobody sees it before. */
  show(): void;
  uncover(): void;
  release(): void;
}

export interface NewWindows {
  /** Gives the window its class, title, tone and icon. Null where that can't be done. */
  dress(wanted: Omit<Dress, "kind" | "id">): Promise<DressedWindow | null>;
  /**
   * Keeps the next window with tabs off the screen. It may open once this has answered; what comes back then tells
   * whether one came.
   */
  withdrawNext(): Promise<() => Promise<boolean>>;
  /** Its windows don't come any more. The next browser's have the same names, and are for those who ask from now on. */
  browserEnded(): void;
  close(): void;
}

/** What the app's windows have in common. */
export interface WindowMarks {
  windowClass: string;
  icon: IconShape;
}

export function watchNewWindows(display: string, marks: WindowMarks): NewWindows {
  const { newId, post, ask, close } = startThread<ToNewWindows, number | null>("new-windows-worker", {
    display,
    marks,
  });
  return {
    async dress(wanted) {
      const id = newId();
      const window = await ask({ kind: "dress", id, ...wanted });
      if (window === null) return null;
      return {
        window,
        show: () => post({ kind: "show", id }),
        uncover: () => post({ kind: "uncover", id }),
        release: () => post({ kind: "release", id }),
      };
    },
    async withdrawNext() {
      await ask({ kind: "look-out", id: newId() });
      return async () => (await ask({ kind: "withdraw", id: newId() })) !== null;
    },
    browserEnded: () => post({ kind: "ended", id: newId() }),
    close,
  };
}
