/** Where a pane's view goes when the user scrolls, a message is sent, or a turn is cut short for one. */

import type { ChatMessage } from "../../../../../common/contract/records/chat-message.ts";
import { opensTurn } from "../../../../../common/rules/chats/turns.ts";
import { redraw } from "../../model/redraw.ts";
import type { PanePart } from "../../model/view-part.ts";
import { makesWay } from "../../model/work/send-state.ts";
import { unfolded } from "../../turns/render-turn.ts";
import { letGoOfEarlierTurns } from "../earlier-turns.ts";
import { nextDraw } from "./draw-scrolling.ts";
import { bindChatFollow } from "./scroll-follow.ts";
import { holdForJobSend, holdForSteer, releaseSteerHolds, steerLanded } from "./scroll-holds.ts";

export const chatScrolling: PanePart = {
  bind: bindChatFollow,
  hears: {
    "message-placed"({ chatId, asked }) {
      if (asked) letGoOfEarlierTurns(chatId);
      scrollToNewest(chatId);
      if (asked) steerLanded(chatId);
    },
    "message-added": ({ chatId, message, stoodAlready }) => stoodAlready || prepareScrollFor(chatId, message),
    "request-answered": ({ chatId }) => scrollToNewest(chatId),
    "job-send": ({ chatId }) => holdForJobSend(chatId),
    "steer-dropped": ({ chatId }) => releaseSteerHolds(chatId),
    "queue-held": ({ chatId }) => releaseSteerHolds(chatId),
    "sends-over": ({ chatId }) => releaseSteerHolds(chatId, { keepJobHandoff: true }),
  },
};

/** The next draw of the chat goes to its end, where the user's message now stands. */
function scrollToNewest(chatId: string): void {
  nextDraw.forceScroll = chatId;
  nextDraw.glideFor = chatId;
  redraw.chatLive(chatId);
}

function prepareScrollFor(chatId: string, message: ChatMessage): void {
  if (opensTurn(message)) letGoOfEarlierTurns(chatId);
  if (message.role === "user") {
    nextDraw.glideFor = chatId;
    if (!message.joined) steerLanded(chatId);
  } else if (message.kind === "meta" && makesWay(chatId)) {
    unfolded.closingIds.add(message.id);
    holdForSteer(chatId);
  }
}
