/** The lines under the message box that say what still matters of the chat's last turns. */
import "./notices.css";
import { isOwnWords } from "../../../../common/rules/chats/turns.ts";
import { cliOf } from "../../../../common/rules/clis/agent-clis.ts";
import { h } from "../../../design/elements.ts";
import { iconButton } from "../../../design/icon-button.ts";
import { findChat } from "../model/chats/listed-chats.ts";
import { keepNotices, NOTICES, type Notice, noticesOf, showNotice } from "../model/notices.ts";
import type { Pane } from "../model/panes.ts";
import { loginFor } from "../model/settings/logins.ts";
import type { PanePart } from "../model/view-part.ts";

const drawn = new WeakMap<Pane, Notice[]>();

export const chatNotices: PanePart = {
  slot: "foot",
  build: () => [h("div", { id: "agentNotices", class: "agent-notices", role: "status" })],
  hears: {
    note: ({ chatId, text, until }) =>
      showNotice(chatId, { text, ...(until && { holds: whileLoginStays(chatId, until) }) }),
    "message-added"({ chatId, message }) {
      if (isOwnWords(message)) keepNotices(chatId, ({ holds }) => holds !== undefined);
    },
    "chats-deleted"({ chatIds }) {
      for (const chatId of chatIds) keepNotices(chatId, () => false);
    },
  },
  follows: ["composer", "whole", NOTICES],
  draw(pane) {
    const notices = noticesOf(pane.chatId);
    const before = drawn.get(pane) ?? [];
    // Drawn anew, a line would be read out again, and lose the focus.
    if (notices.length === before.length && notices.every((notice, at) => notice === before[at])) return;
    drawn.set(pane, notices);
    pane.part("agentNotices").replaceChildren(...notices.map((notice) => noticeLine(pane, notice)));
  },
};

/** A notice about a login holds until that time, unless the chat goes on with another login before. */
function whileLoginStays(chatId: string, until: number): () => boolean {
  const login = () => {
    const chat = findChat(chatId);
    return `${cliOf(chat?.coderChoiceId ?? "")}|${loginFor(chat, chat?.coderChoiceId ?? "")?.id}`;
  };
  const about = login();
  return () => Date.now() < until && login() === about;
}

function noticeLine({ chatId }: Pane, notice: Notice): HTMLElement {
  const { text, button } = notice;
  const close = () => keepNotices(chatId!, (other) => other !== notice);
  const dismiss = iconButton("x", "Dismiss");
  dismiss.addEventListener("click", close);
  return h(
    "div",
    {},
    h("span", {}, text),
    button &&
      h(
        "button",
        {
          type: "button",
          class: "t-btn t-btn--plain t-btn--sm",
          click() {
            close();
            void button.act();
          },
        },
        button.label,
      ),
    dismiss,
  );
}
