/** The one menu and the one dialog that a page may have open. Tooltips, menus and dialogs all ask here. */
export interface Layer {
  element: HTMLElement;
  /** The control it belongs to. */
  anchor?: HTMLElement | undefined;
  close(instant?: boolean): void;
}

export const openLayers: Record<"menu" | "dialog", Layer | null> = { menu: null, dialog: null };
