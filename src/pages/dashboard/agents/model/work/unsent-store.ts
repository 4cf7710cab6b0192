/** The words that have left the box and are not in a chat yet, kept where a reload or a restart finds them. */
import { fieldsOf, listOf } from "../../../../../common/rules/loose-json.ts";
import { readStoredJson, writeStored, writeStoredJson } from "../../../../shared/page-store.ts";
import type { Unsent } from "./unsent.ts";

const UNSENT_KEY = "tamsel_agent_unsent_messages";
/** This key is in the store that outlives a reload of the page, but not the app. */
const SAME_RUN_KEY = "tamsel-composer-run";

interface AllUnsent {
  queued: Unsent[];
  /** Given to the main process, which may have them. */
  handedOver: Unsent[];
}

export function storeUnsent(unsent: AllUnsent): void {
  if (unsent.queued.length || unsent.handedOver.length) writeStoredJson(UNSENT_KEY, unsent);
  else writeStored(UNSENT_KEY, null);
}

export function readUnsent(): AllUnsent {
  const { queued, handedOver } = fieldsOf(readStoredJson(UNSENT_KEY));
  const restarted = firstLoadOfRun();
  const restore = (list: unknown): Unsent[] =>
    listOf(list)
      .filter(isUnsent)
      .map(({ chatId, message }) => ({
        chatId,
        message: {
          ...message,
          takingBack: false,
          asking: false,
          parked: restarted || message.parked,
          waited: !message.parked,
        },
      }));
  return { queued: restore(queued), handedOver: restore(handedOver) };
}

function firstLoadOfRun(): boolean {
  try {
    const first = sessionStorage.getItem(SAME_RUN_KEY) === null;
    sessionStorage.setItem(SAME_RUN_KEY, "1");
    return first;
  } catch {
    return true;
  }
}

function isUnsent(entry: unknown): entry is Unsent {
  const { chatId, message } = fieldsOf(entry);
  const { id, text, shown, body, attachments, pastes } = fieldsOf(message);
  const texts = [chatId, id, text, shown, body];
  return texts.every((value) => typeof value === "string") && [attachments, pastes].every(Array.isArray);
}
