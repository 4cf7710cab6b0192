/** Wires one pane's composer. A pane has the focus before a press reaches it, so the handlers act on the chat on screen. */

import { letKeyShowFirst } from "../conversation/streaming/live-streaming.ts";
import { inPane } from "../model/chat-panes.ts";
import { saveDraft } from "../model/chats/message-box.ts";
import { type Pane, pane } from "../model/panes.ts";
import { stopAnswering } from "../model/sending/stop-answering.ts";
import { state } from "../model/state.ts";
import { bindComposerDictation } from "./composer-dictation.ts";
import { part } from "./composer-elements.ts";
import { bindComposerFocusReport } from "./composer-focus.ts";
import { onComposerKey } from "./composer-keys.ts";
import { copyOnSelectInBox, copyOnSelectInList } from "./copy-on-select.ts";
import { openApprovalMenu, openModeMenu } from "./mode-controls.ts";
import { openModelMenu } from "./models/model-menu.ts";
import { syncSendButton } from "./send-button.ts";
import { bindStartAhead } from "./start-ahead.ts";
import { submitComposer } from "./submit-composer.ts";
import { composerBox } from "./take-composer.ts";

/**
 * The elements are looked up while inPane has this pane set, and the listeners then hold on to
 * them. Call it once per pane, since a second call would add the inline listeners again.
 */
export function bindComposer(owner: Pane): void {
  inPane(owner, () => {
    bindBox(composerBox());
    bindButtons();
    copyOnSelectInList(part("agentChatMessages"));
  });
}

function bindBox(box: HTMLTextAreaElement): void {
  box.addEventListener("input", () => {
    saveDraft();
    syncSendButton();
    // pane() is asked at each input and not at binding, so it gives the pane in use at that
    // moment.
    letKeyShowFirst(pane().view);
  });
  box.addEventListener("keydown", onComposerKey);
  bindStartAhead(box);
  bindComposerFocusReport(box);
  copyOnSelectInBox(box);

  const form = part<HTMLFormElement>("agentComposer");
  form.addEventListener("submit", (event) => {
    // Without this the browser would send the form and load a page. Enter in the box gets to
    // submitComposer through onComposerKey instead.
    event.preventDefault();
    submitComposer();
  });
  // The whole frame looks like the field, so a press anywhere on it puts the caret there.
  form.addEventListener("mousedown", (event) => {
    // closest() also catches a press on an icon inside a button, so buttons and the text field
    // keep their own behaviour.
    if ((event.target as Element).closest("button, textarea")) return;
    // The default action of a mousedown runs after this handler and would take the focus from the
    // box again.
    event.preventDefault();
    box.focus();
  });
}

function bindButtons(): void {
  const agentChip = part("agentModelBtn");
  const reviewerChip = part("agentReviewerBtn");
  agentChip.addEventListener("click", () => openModelMenu(agentChip, "agent"));
  reviewerChip.addEventListener("click", () => openModelMenu(reviewerChip, "reviewer"));
  part("agentModeBtn").addEventListener("click", openModeMenu);
  part("agentApprovalBtn").addEventListener("click", openApprovalMenu);
  // The chat is read at the click, so the button follows a change of chat; with none active the id
  // is empty.
  part("agentStopBtn").addEventListener("click", () => stopAnswering(state.activeChatId ?? ""));
  bindComposerDictation(part("agentDictateBtn"));
}
