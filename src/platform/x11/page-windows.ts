/**
 * The main process's end of the thread that puts the windows of one browser into those of another, as their children. A
 * page of another site is then drawn, scrolled and typed into by the browser itself.
 */
import type { Point, Rect, Size } from "../../common/contract/records/geometry.ts";
import type { Cover } from "../../common/contract/records/web-view.ts";
import type { KeyPattern } from "../keys.ts";
import { Signal } from "../signal.ts";
import { startThread } from "./thread.ts";

/** In pixels, from the upper left corner of the window. */
export interface WindowPlace extends Rect {
  window: number;
  covers: Cover[];
  /** A press of the mouse there is meant for the window under it. */
  isBehind: boolean;
}

export type ToPageWindows =
  /** A browser starts. The class of its first window contains this name. */
  | { kind: "browser"; id: number; name: string }
  /**
   * Asks for the browser's window with this title, or without a title for the one that a page opens next. The
   * page has this size until it is shown.
   */
  | { kind: "page"; id: number; browser: number; size: Size; title: string }
  | { kind: "show"; id: number; place: WindowPlace }
  | { kind: "hide" | "release"; id: number }
  | { kind: "keyboard"; id: number; on: boolean }
  | { kind: "rest"; id: number; on: boolean }
  | { kind: "full-screen"; id: number; on: boolean }
  | { kind: "keys"; keys: readonly KeyPattern[] }
  /** This window is about to close, and would take along what lies in it. */
  | { kind: "leave"; id: number; window: number };

export type NewsOfPageWindows =
  /** The user has pressed a button of the mouse in the page, so many pixels from its corner. */
  | { kind: "pressed"; id: number; at: Point }
  /** Escape was pressed in the page, which leaves full screen. */
  | { kind: "escaped"; id: number }
  /** The page's window has ended along with the one that it lay in. */
  | { kind: "lost"; id: number }
  /** Something from a page of this browser is on the clipboard. */
  | { kind: "copied"; id: number }
  /** This browser has no windows any more. */
  | { kind: "ended"; id: number };

/** The window of a page. What is asked of it before it is there is done once it is. */
export interface PageWindow {
  readonly isThere: Promise<boolean>;
  /** Shows the page there, or moves it. Nothing of the window under it is drawn again. */
  show(place: WindowPlace): void;
  /** The page goes on unseen, at its last size. */
  hide(): void;
  /** Gives the page the keyboard, but for the app's keys, or gives it back to the window around the page. */
  setKeyboard(on: boolean): void;
  /** A page that rests draws nothing. */
  setResting(on: boolean): void;
  /** A page that fills the window gets neither Escape nor the mouse at the upper edge, so it can't hide the way out. */
  setFullScreen(on: boolean): void;
  release(): void;
  /** In pixels, from the corner of the page. */
  readonly onPressed: Signal<[at: Point]>;
  readonly onEscaped: Signal;
  readonly onLost: Signal;
}

export interface PageWindows {
  /**
   * To be called before the browser starts. `isThere` is false when its windows can't be had. `copied` is called when
   * something from one of its pages has come onto the clipboard.
   */
  awaitBrowser(name: string, copied: () => void): { id: number; isThere: Promise<boolean> };
  /**
   * Takes the window with this title, or without a title the one that a page opens next. A page that has its size, in
   * pixels, before it is shown need not be laid out anew then.
   */
  take(browser: number, size: Size, title?: string): PageWindow;
  /** The keys that belong to the app although a page has the keyboard. */
  setKeys(keys: readonly KeyPattern[]): void;
  /** Takes the pages out of a window that is about to close. */
  leave(window: number): Promise<unknown>;
  close(): void;
  /** Resolves if the thread has died. Nothing then keeps the browsers' windows off the desktop. */
  readonly ended: Promise<void>;
}

export function createPageWindows(display: string): PageWindows {
  const pages = new Map<number, PageWindow>();
  const copies = new Map<number, () => void>();
  const thread = startThread<ToPageWindows, boolean, NewsOfPageWindows>(
    "page-windows-worker",
    { display },
    (news) => {
      const { kind, id } = news;
      if (kind === "copied") copies.get(id)?.();
      else if (kind === "ended") copies.delete(id);
      else if (kind === "pressed") pages.get(id)?.onPressed.emit(news.at);
      else if (kind === "escaped") pages.get(id)?.onEscaped.emit();
      else pages.get(id)?.onLost.emit();
    },
  );
  const { newId, post } = thread;
  const ask = async (message: ToPageWindows & { id: number }) => (await thread.ask(message)) === true;

  return {
    awaitBrowser(name, copied) {
      const id = newId();
      const isThere = ask({ kind: "browser", id, name });
      copies.set(id, copied);
      void isThere.then((found) => found || copies.delete(id));
      return { id, isThere };
    },
    take(browser, size, title = "") {
      const id = newId();
      const page: PageWindow = {
        isThere: ask({ kind: "page", id, browser, size, title }),
        show: (place) => post({ kind: "show", id, place }),
        hide: () => post({ kind: "hide", id }),
        setKeyboard: (on) => post({ kind: "keyboard", id, on }),
        setResting: (on) => post({ kind: "rest", id, on }),
        setFullScreen: (on) => post({ kind: "full-screen", id, on }),
        release() {
          pages.delete(id);
          post({ kind: "release", id });
        },
        onPressed: new Signal(),
        onEscaped: new Signal(),
        onLost: new Signal(),
      };
      pages.set(id, page);
      return page;
    },
    setKeys: (keys) => post({ kind: "keys", keys }),
    leave: (window) => ask({ kind: "leave", id: newId(), window }),
    close: thread.close,
    ended: thread.ended,
  };
}
