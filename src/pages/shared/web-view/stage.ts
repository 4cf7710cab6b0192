import type { ViewInput } from "../../../common/contract/records/web-view.ts";

/** What the parts of the web view element share. */
export interface Stage {
  readonly element: HTMLElement;
  /** Holds the picture, and takes the pointer. */
  readonly surface: HTMLElement;
  /** Unseen. It has the keyboard for the page, because only a text field can be written to with an input method. */
  readonly keys: HTMLTextAreaElement;
  /** How many of the shown page's pixels go to one of ours. */
  zoom: number;
  send(input: ViewInput): void;
}
