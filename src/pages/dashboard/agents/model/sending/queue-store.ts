/** The words that have left the box and are not in a chat yet, kept where a reload or a restart finds them. */
import { fieldsOf, listOf } from "../../../../../common/rules/loose-json.ts";
import { readStoredJson, writeStored, writeStoredJson } from "../../../../shared/page-store.ts";
import { outbox } from "./outbox.ts";
import type { Unsent } from "./unsent.ts";

const UNSENT_KEY = "tamsel_agent_unsent_messages";
/** This key is in the store that outlives a reload of the page, but not the app. */
const SAME_RUN_KEY = "tamsel-composer-run";

export function saveQueues(): void {
  const waiting = [...outbox.queued].flatMap(([chatId, list]) =>
    list.map((message) => ({ chatId, message })),
  );
  const queued = [...outbox.replacing.values(), ...waiting];
  const handedOver = [...outbox.handedOver.values()];
  if (queued.length || handedOver.length) writeStoredJson(UNSENT_KEY, { queued, handedOver });
  else writeStored(UNSENT_KEY, null);
}

export function loadQueues(): void {
  const { queued, handedOver } = fieldsOf(readStoredJson(UNSENT_KEY));
  const restarted = firstLoadOfRun();
  const restore = (list: unknown): Unsent[] =>
    listOf(list)
      .filter(isUnsent)
      .map(({ chatId, message }) => ({
        chatId,
        message: { ...message, takingBack: false, asking: false, parked: restarted || message.parked },
      }));

  outbox.queued = new Map();
  for (const { chatId, message } of restore(queued))
    outbox.queued.set(chatId, [...(outbox.queued.get(chatId) ?? []), message]);
  outbox.handedOver = new Map(restore(handedOver).map((entry) => [entry.message.id, entry]));
  // Stored now, or a reload right after the restart would forget that they are parked.
  saveQueues();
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
