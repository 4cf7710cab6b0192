/** What travels between a page of another site and the element that shows it. Places are in that page's pixels. */
import type { Point, Rect } from "./geometry.ts";

/** These fields, and those below, have the names of the DOM's events, so that a rule can be given either. */
export interface Modifiers {
  altKey: boolean;
  ctrlKey: boolean;
  metaKey: boolean;
  shiftKey: boolean;
}

export interface ViewKey extends Modifiers {
  type: "keydown" | "keyup";
  key: string;
  code: string;
  keyCode: number;
  location: number;
  repeat: boolean;
}

export interface ViewMouse extends Modifiers, Point {
  type: "mousedown" | "mouseup" | "mousemove";
  button: number;
  buttons: number;
  /** How many clicks in a row. */
  detail: number;
}

export interface ViewWheel extends Modifiers, Point {
  type: "wheel";
  deltaX: number;
  deltaY: number;
}

export interface Pasted {
  text: string;
  html: string;
  /** In base 64; empty without a picture. */
  png: string;
}

export type ZoomStep = "in" | "out" | "reset";

export type ViewCommand = "cut" | "copy" | "selectAll";

export type ViewInput =
  | ViewKey
  | ViewMouse
  | ViewWheel
  /** What an input method has written so far. The empty text withdraws it. */
  | { type: "compose"; text: string }
  | { type: "insert"; text: string }
  | ({ type: "paste" } & Pasted)
  | { type: "command"; command: ViewCommand }
  /** By their paths. */
  | ({ type: "drop-files"; files: string[] } & Modifiers & Point)
  /** The answer to a picker: an option's index, or a field's value. */
  | { type: "pick"; value: string }
  | { type: "answer"; accept: boolean; text: string }
  | { type: "focus"; on: boolean }
  /** The last picture is on the screen. */
  | { type: "drawn" };

export interface ViewOption {
  index: number;
  label: string;
  /** The label of its group, or empty. */
  group: string;
  selected: boolean;
  disabled: boolean;
}

export type ViewPicker = { rect: Rect } & (
  | { kind: "select"; options: ViewOption[] }
  /** Suggestions for a text field. An empty list closes the menu. */
  | { kind: "suggestions"; suggestions: { value: string; label: string }[] }
  /** A date, a time or a colour. */
  | { kind: "field"; type: string; value: string; min: string; max: string; step: string }
);

/** Something of the app's that lies over a page. */
export interface Cover extends Rect {
  /** The radius of its corners. */
  radius: number;
}

/** Where a page is shown, in the pixels of the page that shows it. */
export interface ViewPlace extends Rect {
  covers: Cover[];
  /** A dialog that must be answered first lies over all. The page is seen behind it, and can't be used. */
  isBehind: boolean;
}

export interface ViewDialog {
  type: "alert" | "confirm" | "prompt" | "beforeunload";
  message: string;
  defaultText: string;
  /** The address of the frame that asks. */
  url: string;
}

export interface ViewMenu extends Point {
  editable: boolean;
  hasSelection: boolean;
  /** The address of the link under the pointer, or empty. */
  link: string;
}

export type ViewOutput =
  | { kind: "pointer"; cursor: string; tooltip: string }
  /** Where an input method shows its choices. */
  | ({ kind: "caret" } & Point)
  | { kind: "picker"; picker: ViewPicker }
  | { kind: "menu"; menu: ViewMenu }
  | { kind: "dialog"; dialog: ViewDialog | null }
  /** The site that fills the window, or null for none. */
  | { kind: "full-screen"; site: string | null }
  /** The user has clicked in the page, which then has the keyboard. */
  | { kind: "pressed" }
  | { kind: "unused-key"; key: UnusedKey };

/**
 * A letter that was pressed with Control or Command, and that the page made no use of. Only then does the app
 * act on it, as a browser would.
 */
export type UnusedKey = "l" | "t";
