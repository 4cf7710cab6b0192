/** The Agents view, put together: built once, bound once, and then filled from the page's store and the disk. */
import type { DashboardView } from "../../../common/contract/records/app.ts";
import { afterStart } from "../../shared/after-start.ts";
import { followPresses } from "../../shared/presses.ts";
import { onSwitchChange } from "../../shared/switches.ts";
import { takeEarlyWords } from "./early-words.ts";
import { listUnlistedRows } from "./model/actions/project-rows.ts";
import { loadProjects, settleWorkspace } from "./model/actions/projects-start.ts";
import { loadChats, readFailedListsAgain, retryChats } from "./model/chats/chat-list-loading.ts";
import { loadChat } from "./model/chats/chat-loading.ts";
import { editDraft } from "./model/chats/draft-edits.ts";
import { loaded } from "./model/chats/loaded-chats.ts";
import { focusComposer, keyboardIsElsewhere } from "./model/chats/message-box.ts";
import { buildPanesWith, restorePanes } from "./model/chats/split.ts";
import { reportVisibleChats } from "./model/chats/visible-chats.ts";
import { viewIsShown } from "./model/frame.ts";
import { focusedPane, visibleChatIds } from "./model/panes.ts";
import { redraw } from "./model/redraw.ts";
import { takeUpQueues } from "./model/sending/stop-answering.ts";
import { state } from "./model/state.ts";
import { passEventsTo } from "./model/view-events.ts";
import { anyAnswering } from "./model/work/send-state.ts";
import { callParts, drawParts, openPane, tellParts } from "./shell/assembly.ts";
import { bindCopying } from "./shell/copying.ts";
import { notifyHome } from "./shell/home-hook.ts";
import { bindKeys } from "./shell/keys.ts";
import { keepModelCurrent, loadModels, loadUnsent } from "./shell/model-start.ts";
import { bindPushes } from "./shell/push-subscriptions.ts";

/**
 * How long the user must have been away for the chats to be read again. In less they can't have written at
 * another computer, and reading the lists takes a while when there are many chats.
 */
const ELSEWHERE_MS = 30_000;

/** What the view asks of the page around it. */
export interface ViewHost {
  /** Shows the view, or another screen. */
  show(screen?: DashboardView): void;
  /** Whether any chat is answering. */
  setBusy(busy: boolean): void;
}

/** Binds a view that is in the page. Returns the function that fills it, which never fails. */
export function bindAgentsView(host: ViewHost): () => Promise<void> {
  redraw.answerWith((asked) => {
    drawParts(asked);
    host.setBusy(anyAnswering());
    notifyHome(asked);
  });
  passEventsTo(tellParts);
  buildPanesWith(openPane);
  openPane(null);
  callParts("start");
  followPresses(redraw.hold, redraw.letGo);
  keepModelCurrent();
  bindKeys();
  bindCopying();
  bindPushes(host.show);
  onSwitchChange(() => redraw.all());
  followVisibility();
  return () => fill().catch(showFailure);
}

async function fill(): Promise<void> {
  callParts("load");
  loadProjects();
  loadUnsent();
  // Listing the models may take seconds, and nothing below waits for it. A view that is shown sooner lists them then.
  const models = viewIsShown() ? loadModels() : afterStart().then(loadModels);
  await settleWorkspace();
  void listUnlistedRows();
  // Brings what every chat is doing, as events. Asked before the lists, so their rows show it from the start.
  window.zpAgent.chatCatchUp().catch(() => {});
  // This also opens the chat in which the user was last.
  await loadChats();
  takeUpQueues();
  await restorePanes();
  redraw.all();
  redraw.now();
  const insert = takeEarlyWords();
  // Somebody may have gone on to the rail by keyboard meanwhile.
  if (!keyboardIsElsewhere()) focusComposer();
  if (insert) editDraft(focusedPane(), { insert });
  // This goes through the jobs of every chat ever made, so the lists and the last chat come first.
  const repoPaths = state.spaces.map((space) => space.path);
  window.zpAgent.jobWatchScan({ repoPaths }).catch(() => {});
  await models;
}

function showFailure(error: unknown): void {
  state.startFailure = `The agents view could not start.\n${error instanceof Error ? error.message : error}`;
  redraw.all();
  reportError(error);
}

function followVisibility(): void {
  let wasShown = viewIsShown();
  new MutationObserver(() => {
    if (viewIsShown() === wasShown) return;
    wasShown = !wasShown;
    if (wasShown) callParts("shown");
    redraw.all();
    redraw.now();
    focusComposer();
  }).observe(document.body, { attributeFilter: ["class"] });
  let seenAt = Date.now();
  const noteUser = () => {
    const awayMs = Date.now() - seenAt;
    seenAt = Date.now();
    if (awayMs > ELSEWHERE_MS) void readAgain();
  };
  // The focus alone doesn't tell that the user is back: the window may have kept it while they were away.
  for (const type of ["pointermove", "pointerdown", "keydown", "wheel"])
    window.addEventListener(type, noteUser, { capture: true, passive: true });
  window.addEventListener("focus", () => {
    noteUser();
    reportVisibleChats();
    // The user may come from a terminal, with another branch checked out.
    redraw.lists();
    void readFailedListsAgain();
  });
  window.addEventListener("blur", () => window.zpAgent.setVisibleChat(""));
}

/** The user may have gone on with these chats at another computer. */
async function readAgain(): Promise<void> {
  loaded.oldIds = new Set(loaded.chatById.keys());
  await Promise.all(visibleChatIds().map((chatId) => loadChat(chatId, { live: true })));
  await retryChats();
}
