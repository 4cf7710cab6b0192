/** Scrolls to the turn that something came from, reading as much of the older history as that takes. */
import { reducedMotion } from "../../../design/motion.ts";
import { loadBackTo } from "../model/chats/chat-loading.ts";
import { flashNote } from "../model/notes.ts";
import { paneForChat } from "../model/panes.ts";
import { viewOf } from "./pane-view.ts";
import { setFollowing } from "./scrolling/scroll-position.ts";

const ROOM_ABOVE = 16;
const FLASH_MS = 1800;

export async function showTurn(chatId: string, userId: string): Promise<void> {
  const pane = paneForChat(chatId);
  if (!pane) return;
  const view = viewOf(pane);
  const failure = await loadBackTo(chatId, userId);
  if (failure) return flashNote(failure, "error");
  // What was read is drawn in the next frame, and has its height in the one after.
  for (let frames = 0; frames < 2; frames++) await new Promise(requestAnimationFrame);
  const host = view.turnDom.find(({ turn }) =>
    [turn.user, ...turn.items].some((row) => row?.id === userId),
  )?.host;
  if (!host) return flashNote("That part of the chat is no longer there.", "error");
  setFollowing(view, false);
  const top = host.getBoundingClientRect().top - view.scroller.getBoundingClientRect().top - ROOM_ABOVE;
  view.scroller.scrollBy({ top, behavior: reducedMotion() ? "instant" : "smooth" });
  host.animate({ backgroundColor: ["var(--accent-tint-soft)", "transparent"] }, FLASH_MS);
}
