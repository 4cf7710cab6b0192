import { renderQueue } from "../conversation/queue-rows.ts";
import { welcomeWanted } from "../model/chats/welcome-state.ts";
import { paneSlots } from "../model/panes.ts";
import { forgetNewChatChoices } from "../model/settings/new-chat-defaults.ts";
import { state } from "../model/state.ts";
import { paintDictateButton } from "./composer-dictation.ts";
import { part } from "./composer-elements.ts";
import { renderApproval, renderMode } from "./mode-controls.ts";
import { renderModelChips } from "./models/model-chips.ts";
import { modelMenu } from "./models/model-menu.ts";
import { syncSendButton } from "./send-button.ts";

/** Draws the composer and the queue of the pane being drawn. */
export function renderComposer(): void {
  const isFocusedPane = (paneSlots.paneCtx ?? paneSlots.focusedPane) === paneSlots.focusedPane;
  // The welcome's starters put their words into the box, and the first message makes the chat.
  part("agentComposer").hidden = !state.activeChatId && !(isFocusedPane && welcomeWanted());
  renderModelChips();
  renderMode();
  renderApproval();
  paintDictateButton();
  syncSendButton();
  renderQueue();
  if (!isFocusedPane) return;

  if (state.activeChatId) forgetNewChatChoices();
  modelMenu.open?.refresh();
}
