/** What the host and its script in a page of another site say to each other. */
import type { Point } from "../../../common/contract/records/geometry.ts";
import type {
  UnusedKey,
  ViewKey,
  ViewMenu,
  ViewMouse,
  ViewPicker,
  ZoomStep,
} from "../../../common/contract/records/web-view.ts";

/** The script's world, which the page's own scripts can't reach, and its way to the host there. */
export const WORLD = "tamsel web view";
export const WEB_BINDING = "tamselWebView";

/** Any other address would start a program on this computer. */
export const PAGE_SCHEMES = ["http:", "https:", "file:", "about:", "blob:", "data:", "chrome-extension:"];

/** Places are in the pixels of the frame that speaks. */
export type FrameNews =
  | { kind: "pointer"; cursor: string; tooltip: string }
  | ({ kind: "caret" } & Point)
  | { kind: "picker"; picker: ViewPicker }
  | { kind: "menu"; menu: ViewMenu }
  | { kind: "full-screen"; on: boolean }
  /** The user wants this link in a new tab. */
  | { kind: "link"; url: string }
  /** The page has tried to go to an address that is no page's. */
  | { kind: "program"; url: string }
  | { kind: "selected" }
  | { kind: "zoom"; step: ZoomStep }
  /** The user has filled something in, for the first time in this document. */
  | { kind: "edited" }
  | { kind: "title" }
  /** Control or Command was pressed with this letter, and the page had no use for it. */
  | { kind: "unused-key"; key: UnusedKey }
  /** The user has used the page. Only sent where the browser itself shows the page in a window. */
  | { kind: "used"; input: ViewMouse | ViewKey };

/** `pointer` is where an inner frame last saw the pointer, from which the host tells where that frame lies. */
export type FromFrame = FrameNews & { pointer: Point | null };

/** The host calls these on the world's global `frame`. */
export interface FrameScript {
  pick(value: string): void;
  showCaret(on: boolean): void;
  takeSelection(): string;
  leaveFullScreen(): void;
  /**
   * Whether something that the user has filled in would be lost with the page. `sentAt` is when the page last
   * sent something.
   */
  hasEdits(sentAt: number): boolean;
}
