/** Over a chat whose messages repeat: each with its time and state, and the way to change it. */
import "./repeat-bar.css";
import type { ChatAddress } from "../../../../common/contract/records/chat.ts";
import { h } from "../../../design/elements.ts";
import { iconElement } from "../../../design/icons.ts";
import { afterStart } from "../../../shared/after-start.ts";
import { REPEATS, readRepeats, repeatStatus, repeatsOf } from "../../schedules/repeats.ts";
import { addressOf } from "../model/chats/listed-chats.ts";
import { fillOnce } from "../model/controls.ts";
import { ownState } from "../model/own-state.ts";
import { type Pane, paneForChat } from "../model/panes.ts";
import { redraw } from "../model/redraw.ts";
import type { PanePart } from "../model/view-part.ts";
import { labelRepeatButtons, openRepeat } from "../turns/rows/repeat-button.ts";

const start = ownState(() => ({ isOver: false }));

export const repeatBar: PanePart = {
  slot: "head",
  start: () =>
    void afterStart().then(() => {
      start.isOver = true;
      redraw.topic(REPEATS);
    }),
  build: () => [
    h("div", {
      id: "agentRepeats",
      class: "agent-repeats",
      hidden: true,
      role: "group",
      "aria-label": "Repeats in this chat",
    }),
  ],
  hears: {
    "repeat-changed"({ chatId }) {
      const address = paneForChat(chatId) && addressOf(chatId);
      if (address) readRepeats(address, { fresh: true }).catch(() => {});
    },
  },
  follows: ["lists", "whole", REPEATS],
  draw: drawRepeats,
};

function drawRepeats(pane: Pane): void {
  const bar = pane.part("agentRepeats");
  const address = pane.chatId ? addressOf(pane.chatId) : null;
  // A chat that comes on screen is asked about once. After that its events tell.
  if (address && start.isOver && bar.dataset.chat !== address.chatId) {
    bar.dataset.chat = address.chatId;
    readRepeats(address).catch(() => {});
  }
  const repeats = repeatsOf(address?.chatId);
  bar.hidden = repeats.length === 0;
  const words = repeats.map((repeat) => `Repeat at ${repeat.time} - ${repeatStatus(repeat)}`);
  // Lists are drawn often, and a button that is replaced loses the keyboard.
  fillOnce(bar, JSON.stringify([address, repeats.map(({ messageId }) => messageId), words]), () =>
    address ? repeats.map(({ messageId }, at) => repeatRow(address, messageId, words[at]!)) : [],
  );
  labelRepeatButtons(pane.root, repeats);
}

function repeatRow(address: ChatAddress, messageId: string, words: string): HTMLElement {
  return h(
    "div",
    {},
    iconElement("calendar", 14),
    h("span", {}, words),
    h(
      "button",
      {
        type: "button",
        class: "t-btn t-btn--plain t-btn--sm",
        "data-analytics-id": "schedule_repeat_manage",
        click: () => openRepeat(address, messageId),
      },
      "Manage",
    ),
  );
}
