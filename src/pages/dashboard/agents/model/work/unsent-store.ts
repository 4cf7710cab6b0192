/** The words that have left the box and are not in a chat yet, kept where a reload or a restart finds them. */
import { fieldsOf, listOf } from "../../../../../common/rules/loose-json.ts";
import { readStoredJson, writeStored, writeStoredJson } from "../../../../shared/page-store.ts";
import type { Unsent } from "./unsent.ts";

const UNSENT_KEY = "tamsel_agent_unsent_messages";

interface AllUnsent {
  queued: Unsent[];
  /** Given to the main process, which may have them. */
  handedOver: Unsent[];
}

export function storeUnsent(unsent: AllUnsent): void {
  const { appRun } = window.zpDash;
  if (unsent.queued.length || unsent.handedOver.length) writeStoredJson(UNSENT_KEY, { appRun, ...unsent });
  else writeStored(UNSENT_KEY, null);
}

export function readUnsent(): AllUnsent {
  const { appRun, queued, handedOver } = fieldsOf(readStoredJson(UNSENT_KEY));
  const isNewRun = appRun !== window.zpDash.appRun;
  const restore = (list: unknown): Unsent[] =>
    listOf(list)
      .filter(isUnsent)
      .map(({ chatId, message }) => ({
        chatId,
        message: {
          ...message,
          takingBack: false,
          asking: false,
          parked: isNewRun ? "held" : (message.parked ?? "left"),
        },
      }));
  return { queued: restore(queued), handedOver: restore(handedOver) };
}

function isUnsent(entry: unknown): entry is Unsent {
  const { chatId, message } = fieldsOf(entry);
  const { id, text, shown, body, attachments, pastes } = fieldsOf(message);
  const texts = [chatId, id, text, shown, body];
  return texts.every((value) => typeof value === "string") && [attachments, pastes].every(Array.isArray);
}
