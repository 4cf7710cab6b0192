/** The one window of another app that agents and Wren can read and use. */
export interface PlayedWindow {
  app: string;
  title: string;
  /** In the order of the screen. A field takes what is typed after a press on it. */
  items: PlayedItem[];
  /** The text that is selected in it. */
  selected?: string;
  /** Tamsel is not yet allowed to use other apps. */
  needsAccess?: boolean;
}

export interface PlayedItem {
  kind: "button" | "field" | "text";
  name: string;
  value?: string;
}
