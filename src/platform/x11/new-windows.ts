/** The main process's end of the thread that dresses the browser's new windows. */
import type { Look } from "../desktop.ts";
import type { IconShape } from "../draw-icon.ts";
import { startThread } from "./thread.ts";

export interface Dress {
  kind: "dress";
  id: number;
  /** A part of the window's class, by which it is found. */
  name: string;
  tone: Look["tone"];
  /** The only colour that the window shows until `uncover`. */
  cover?: string | undefined;
}

export type ToNewWindows =
  | Dress
  | { kind: "look-out" | "withdraw" | "show" | "uncover" | "release"; id: number }
  /** The browser has ended. */
  | { kind: "ended"; id: number };

export interface DressedWindow {
  readonly window: number;
  /** Puts the window on the screen. Until then nobody sees it. */
  show(): void;
  uncover(): void;
  release(): void;
}

export interface NewWindows {
  /** Gives the window its class, title, tone and icon. Null where that can't be done. */
  dress(wanted: Omit<Dress, "kind" | "id">): Promise<DressedWindow | null>;
  /**
   * Keeps the next window with tabs off the screen. The browser may open it once this has answered. The
   * function in the answer tells whether one came.
   */
  withdrawNext(): Promise<() => Promise<boolean>>;
  /**
   * The windows that are still awaited won't come any more. Those of the next browser have the same names,
   * and go to whoever asks from now on.
   */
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
