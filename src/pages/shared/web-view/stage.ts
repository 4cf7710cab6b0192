import type { ViewInput } from "../../../common/contract/records/web-view.ts";

/** What the parts of the web view element share. */
export interface Stage {
  readonly element: HTMLElement;
  /** Holds the picture, and takes the pointer. */
  readonly surface: HTMLElement;
  /**
   * An invisible text field that has the focus for the page, because an input method only writes into a text
   * field.
   */
  readonly keys: HTMLTextAreaElement;
  /** How many of the shown page's pixels go to one of ours. */
  zoom: number;
  send(input: ViewInput): void;
}
