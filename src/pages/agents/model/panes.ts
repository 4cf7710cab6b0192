/** The places in which a chat is shown, each with a conversation and a composer of its own. */
import type { PaneView } from "../conversation/pane-view.ts";

export interface Pane {
  root: HTMLElement;
  /** Its chat while another pane has the focus or is being drawn. Else that is `state.activeChatId`. */
  chatId: string | null;
  /** The chat last drawn in it. */
  shownChatId: string | null;
  view: PaneView;
}

export const paneSlots = {
  panes: [] as Pane[],
  /** The pane being worked in. Only its parts carry their ids. */
  focusedPane: null as Pane | null,
  /** The pane being drawn right now, when that is not the focused one. */
  paneCtx: null as Pane | null,
};

/** The pane being drawn. The start-up makes the first one before anything draws. */
export function pane(): Pane {
  return (paneSlots.paneCtx ?? paneSlots.focusedPane)!;
}
