/** Nothing is written into a helper directly. Its main agent is asked, in a turn of its own, to pass the note on. */

import { cliOf } from "../../../common/rules/clis/agent-clis.ts";
import { helperSupport } from "../../../common/rules/helpers/helper-support.ts";
import type { Chats } from "../../chats/index.ts";
import type { Turns } from "../../turns/index.ts";
import type { ChatHelpers } from "../chat-helpers.ts";
import type { ClaimedNote, MailboxStore, Outcome } from "./mailbox-store.ts";
import type { RelayReceipts } from "./relay-receipts.ts";
import { relayText } from "./relay-text.ts";

interface DeliveryParts {
  chats: Chats;
  turns: Turns;
  store: MailboxStore;
  receipts: RelayReceipts;
  helpersOf(chatId: string): ChatHelpers | undefined;
}

export function createDelivery({ chats, turns, store, receipts, helpersOf }: DeliveryParts) {
  /** Undefined when the note can go now. */
  function obstacleTo(note: ClaimedNote): Outcome | undefined {
    const fail = (error: string): Outcome => ({ status: "failed", error });
    const { repoPath, chatId, cli } = note;
    const chat = chats.readChat({ repoPath, chatId });
    if (!chat) return fail("The parent chat no longer exists.");
    const session = note.parentSession || chats.firstSession(chat);
    const isKnown = session === chats.firstSession(chat) || session === chat.sessionId;
    if (!isKnown || note.accountId !== (chat.accountId ?? ""))
      return fail("The parent conversation or login changed. This message was not sent.");
    const { relays, reason } = helperSupport(cli);
    if (!relays) return fail(reason);
    if (turns.isAnswering(chatId))
      return { status: "waiting", error: "Waiting for the main agent to finish its turn." };
    if (cliOf(chat.coderChoiceId) !== cli)
      return fail("The parent chat changed agent. Switch it back before retrying.");
    if (turns.nextSession(repoPath, chat) !== session)
      return fail("The parent chat has other permissions now. Switch it back before retrying.");
    return undefined;
  }

  return async function deliver(note: ClaimedNote): Promise<Outcome> {
    const obstacle = obstacleTo(note);
    if (obstacle) return obstacle;
    const { id, repoPath, chatId, taskId, name, text } = note;
    const isRunning = helpersOf(chatId)?.isRunning(taskId) ?? false;
    receipts.expect(note);
    try {
      const outcome = await turns.send(
        {
          repoPath,
          chatId,
          origin: "agents",
          text: relayText(note, isRunning),
          display: `Message to ${name}: ${text}`,
        },
        "background_continuation",
      );
      const { status, receipt } = store.get(id) ?? {};
      if (status === "delivered") return { status, receipt };
      if (outcome.refused) {
        const error = outcome.error || "The parent could not accept this message.";
        return { status: outcome.busy ? "waiting" : "retry", error };
      }
      return {
        status: "uncertain",
        error: "The main agent finished without a confirmed delivery. Check before resending.",
      };
    } finally {
      receipts.finish(id);
    }
  };
}
