/** Ways to a turn that may not be loaded yet: as much of the older history is read as that takes. */
import { loadBackTo, loadWhole } from "../model/chats/chat-loading.ts";
import { flashNote } from "../model/notes.ts";
import { type Pane, paneForChat } from "../model/panes.ts";
import { redraw } from "../model/redraw.ts";
import { viewOf } from "./pane-view.ts";
import { stopGlide } from "./scrolling/glide.ts";
import { jumpToQuestion, setFollowing } from "./scrolling/scroll-position.ts";

const FLASH_MS = 1800;

/** The chat's first message, however far up it is. */
export async function showBeginning(pane: Pane): Promise<void> {
  const { chatId } = pane;
  if (!chatId) return;
  const failure = await loadWhole(chatId);
  if (failure) flashNote(failure, "error");
  await drawnAndLaidOut();
  if (failure || pane.shownChatId !== chatId) return;
  const view = viewOf(pane);
  setFollowing(view, false);
  view.scroller.scrollTop = 0;
}

/** Scrolls to the turn that something came from. */
export async function showTurn(chatId: string, userId: string): Promise<void> {
  const pane = paneForChat(chatId);
  if (!pane) return;
  const view = viewOf(pane);
  const failure = await loadBackTo(chatId, userId);
  if (failure) return flashNote(failure, "error");
  // Drawn at once. If a new turn began before the view has moved, the older turns would be unloaded again.
  redraw.now();
  const host = view.turnDom.find(({ turn }) =>
    [turn.user, ...turn.items].some((row) => row?.id === userId),
  )?.host;
  if (!host) return flashNote("That part of the chat is no longer there.", "error");
  stopGlide(view);
  jumpToQuestion(view, host.firstElementChild!);
  host.animate({ backgroundColor: ["var(--accent-tint-soft)", "transparent"] }, FLASH_MS);
}

/** What was read is drawn in the next frame, and has its height in the one after. */
async function drawnAndLaidOut(): Promise<void> {
  for (let frames = 0; frames < 2; frames++) await new Promise(requestAnimationFrame);
}
