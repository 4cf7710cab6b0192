/** What the user is told when a message was not sent, a turn failed, or messages are left waiting. */

import type { TurnOutcome } from "../../../../common/contract/records/chat.ts";
import { chatIsWatched } from "../model/chats/read-marks.ts";
import { flashNote } from "../model/notes.ts";
import { ownState } from "../model/own-state.ts";
import { focusedPane } from "../model/panes.ts";
import type { ViewPart } from "../model/view-part.ts";

/** The chats whose last turn's failure was told. There is one toast, and the failure matters more than the queue. */
const told = ownState(() => ({ failures: new Set<string>() }));

/** The room that a toast of two lines takes over the message box. */
const NOTE_ROOM = 72;

const KEPT_IN = { queue: "Your message is back in the queue.", box: "Your message is still in the box." };

export const sendNotices: ViewPart = {
  hears: {
    "send-refused": ({ error, keptIn }) =>
      flashNote(`${error || "Not sent."} ${KEPT_IN[keptIn]}`, "error", heightOfQueue()),
    "send-ended": ({ chatId, outcome, hasRow }) => tellFailure(chatId, outcome, hasRow),
    "queue-held": ({ chatId, waiting }) => tellWaiting(chatId, waiting),
  },
};

/** A chat that is being watched shows its failure as a row, unless the turn never got as far as saving one. */
function tellFailure(chatId: string, outcome: TurnOutcome, hasRow: boolean): void {
  const { ok, stopped, error } = outcome;
  told.failures.delete(chatId);
  if (outcome.waitingForUser && !chatIsWatched(chatId))
    flashNote("Waiting for your answer. Job status is saved.");
  if (ok || stopped || !error || (hasRow && chatIsWatched(chatId))) return;
  told.failures.add(chatId);
  flashNote(error, "error");
}

function tellWaiting(chatId: string, count: number): void {
  if (!count || told.failures.has(chatId)) return;
  const waiting = count === 1 ? "1 message is" : `${count} messages are`;
  flashNote(
    `${waiting} still waiting in the chat. Press Send now on one to send it.`,
    undefined,
    heightOfQueue(),
  );
}

/** How far a note has to rise so as not to lie on the waiting messages, whose buttons it speaks of. */
function heightOfQueue(): number {
  const pane = focusedPane();
  const chat = pane.part("agentChatScroll");
  const queue = chat.querySelector(".agent-during-work:not([hidden])")?.getBoundingClientRect();
  const foot = pane.part("agentComposer").getBoundingClientRect().top;
  if (!queue || foot - queue.bottom > NOTE_ROOM) return 0;
  return Math.min(Math.max(foot - queue.top, 0), chat.clientHeight - NOTE_ROOM);
}
