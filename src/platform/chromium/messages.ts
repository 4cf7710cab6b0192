/** What the host and its scripts in the pages say to each other. Each side's handler covers every kind. */
import type { Cover } from "../../common/contract/records/web-view.ts";
import type { KeyPattern, KeyPress, Look } from "../desktop.ts";
import type { DrawnDialog, FromDialog, ToDialog } from "./dialogs/messages.ts";

/** The one origin of all pages of the app. No server stands behind it: the host answers its requests itself. */
export const ORIGIN = "https://app.tamsel.invalid";

/** The name under which the browser hands a page's script its way to the host, until that script takes it. */
export const BINDING = "tamselHost";

/** What a page's script says first, together with the function that receives the host's messages. */
export const HANDSHAKE = "tamsel: page ready";

/** One of these stands before each piece of a page's message. Most messages are one piece. */
export const [MORE_FOLLOWS, LAST_PIECE] = ["+", "."];

/** What the menu of a text field asks the browser to do. A page's own script may not paste. */
export type EditCommand = "undo" | "redo" | "cut" | "copy" | "paste" | "selectAll";

export type FromPage =
  | { kind: "edit"; command: EditCommand }
  | { kind: "request"; call: number; name: string; values: unknown[] }
  | { kind: "notice"; name: string; values: unknown[] }
  | { kind: "loaded" }
  | { kind: "focus"; on: boolean }
  | { kind: "key"; press: KeyPress }
  | { kind: "files"; batch: number; count: number }
  | { kind: "bridge-error"; message: string; stack: string };

export type ToPage =
  | { kind: "answer"; call: number; value: unknown }
  | { kind: "failure"; call: number; message: string }
  | { kind: "push"; channel: string; payload: unknown }
  | { kind: "keys"; takes: readonly KeyPattern[]; reportAll: boolean }
  | { kind: "paths"; batch: number; paths: string[] };

/** A page as its window draws it. */
export interface DrawnView {
  id: number;
  url: string;
  /** Grows with every reload. A view whose page died shows nothing until it grows. */
  load: number;
  visible: boolean;
  background: string;
  zoom: number;
}

export interface DrawnWindow {
  title: string;
  background: string;
  look: Look;
  /** From the bottom up. */
  views: DrawnView[];
}

export const frameName = (pageId: number) => `tamsel-page-${pageId}`;

/** What lies over a web page, and whether that can't be used meanwhile. */
export interface Covering {
  covers: Cover[];
  isBehind: boolean;
}

/** What the script that draws a window says to the host, and hears from it. */
export type FromWindow =
  | { kind: "edit"; command: EditCommand }
  | { kind: "key"; press: KeyPress }
  | { kind: "focus"; on: boolean }
  | { kind: "resize" }
  /** What the host itself draws over the window's pages. */
  | ({ kind: "covering" } & Covering)
  /** The window is about to close. */
  | { kind: "closing" }
  | { kind: "dialog"; box: number; message: FromDialog };

export type ToWindow =
  | { kind: "draw"; picture: DrawnWindow }
  | { kind: "focus"; view: number }
  | { kind: "keys"; takes: readonly KeyPattern[] }
  /** The boxes to be seen, from the bottom up. */
  | { kind: "dialogs"; boxes: DrawnDialog[] }
  | { kind: "dialog"; box: number; message: ToDialog };
