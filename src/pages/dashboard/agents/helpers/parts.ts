/** One helper in the preview column, and the lines under the replies. The view's code is read when it is first asked for. */
import { readRelayLines } from "../model/chats/helper-notes.ts";
import { ownState } from "../model/own-state.ts";
import { visibleChatIds } from "../model/panes.ts";
import { redraw } from "../model/redraw.ts";
import type { ViewPart } from "../model/view-part.ts";
import { isAnswering } from "../model/work/send-state.ts";

const parts = ownState(() => ({
  view: undefined as ReturnType<typeof import("./helper-view.ts").createHelperView> | undefined,
}));

export const helperView: ViewPart = {
  hears: {
    async "helper-asked"({ chatId, messageId }) {
      const { createHelperView } = await import("./helper-view.ts");
      parts.view ??= createHelperView();
      await parts.view.open(chatId, messageId);
    },
    "agent-delta": (event) => parts.view?.onStep(event),
    "message-update": ({ message }) => message.kind === "agent" && parts.view?.onRow(message),
    "chat-opened": ({ chatId }) => refreshRelayLines(chatId),
    "helper-mailbox"({ chatId, messageId }) {
      parts.view?.onMailbox(messageId);
      void refreshRelayLines(chatId);
    },
    "chats-deleted": ({ chatIds }) => parts.view?.forget(chatIds),
  },
};

/** During a turn nothing is drawn, since the end of the turn does that. */
async function refreshRelayLines(chatId: string): Promise<void> {
  const changed = visibleChatIds().includes(chatId) && (await readRelayLines(chatId));
  if (changed && !isAnswering(chatId)) redraw.chat(chatId);
}
