/** What the host and the script in a window say to each other about boxes that ask the user. */
import type { MessageOptions, OpenOptions } from "../../desktop.ts";

/** How a name says what kind of file it is. The end of "Notes 3.5" is only a number. */
export const NAME_ENDING = /\.\w*[a-z]\w*$/i;

export type DrawnDialog = DrawnMessage | DrawnChooser;

interface DrawnBox {
  id: number;
  /** The box fills a window of its own. */
  alone: boolean;
}

export interface DrawnMessage extends DrawnBox {
  kind: "message";
  type: MessageOptions["type"];
  message: string;
  detail: string;
  /** As they stand on the screen, from left to right. */
  buttons: { id: number; label: string; key?: string; menu?: string }[];
  defaultId: number;
}

export interface DrawnChooser extends DrawnBox {
  kind: "open" | "save";
  title: string;
  buttonLabel: string;
  chooses: OpenOptions["kind"];
  multiple: boolean;
  filters: { name: string; extensions: string[] }[];
  showHidden: boolean;
  canCreateFolder: boolean;
}

export interface FolderEntry {
  name: string;
  isFolder: boolean;
  size: number;
  /** When it last changed, in milliseconds; 0 when unknown. */
  changed: number;
}

export interface Place {
  icon: "home" | "desktop" | "documents" | "downloads" | "recent" | "disk";
  name: string;
  path: string;
}

export interface ShownFolder {
  path: string;
  /** The folders on the way here. */
  steps: { name: string; path: string }[];
  places: Place[];
  entries: FolderEntry[];
  /** The entry where the keyboard begins; "" for none. */
  selected: string;
  /** For the field of a new file's name; "" empties it. */
  suggestedName?: string;
}

export type ToDialog =
  | { kind: "folder"; folder: ShownFolder }
  | { kind: "problem"; text: string }
  /** `from` is the text that was to be completed. */
  | { kind: "completed"; from: string; text: string }
  /** A button's label or paths, to be given as the user would. */
  | { kind: "answer"; answer: string | string[] };

export type FromDialog =
  /** The box is on top and has the keyboard. */
  | { kind: "drawn" }
  /** The box's own window is too low for the text by `missing`, or too high. */
  | { kind: "fit"; missing: number }
  | { kind: "press"; button: number }
  | { kind: "cancel" }
  /** Asks for the folder to start with. */
  | { kind: "begin" }
  /** A path as the computer knows it, from the folder on view. */
  | { kind: "go"; to: string }
  /** A path as a user writes it. */
  | { kind: "type"; text: string }
  /** The beginning of such a path. */
  | { kind: "complete"; text: string }
  | { kind: "create"; name: string }
  /** Entries of the folder on view; none means the folder itself. */
  | { kind: "choose"; names: string[] }
  | { kind: "save"; name: string; extensions: string[] };
