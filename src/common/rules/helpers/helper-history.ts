/** What a helper's view shows, oldest first: its task, its steps, the notes that reached it, and what it says now. */
import type { ChatMessage, HelperMessage, HelperStep } from "../../contract/records/chat-message.ts";
import type { HelperLog, MailboxMessage } from "../../contract/records/chat-work.ts";

export type HelperEntry =
  | { kind: "asked"; key: string; text: string }
  /** `hidden`: how many older steps are no longer kept. */
  | { kind: "steps"; key: string; steps: HelperStep[]; hidden: number }
  | { kind: "sent"; key: string; note: MailboxMessage }
  | { kind: "reply"; key: string };

interface Story {
  askedTo: string;
  log: HelperLog;
  sent: MailboxMessage[];
}

/** A note stands where it arrived, and one that has not arrived stands last. */
export function helperHistory({ askedTo, log, sent }: Story): HelperEntry[] {
  const timeOf = ({ createdAt }: MailboxMessage) => createdAt || Number.POSITIVE_INFINITY;
  const notes = sent.toSorted((one, other) => timeOf(one) - timeOf(other) || 0);
  const entryOf = (note: MailboxMessage): HelperEntry => ({ kind: "sent", key: `sent:${note.id}`, note });
  const entries: HelperEntry[] = askedTo ? [{ kind: "asked", key: "asked", text: askedTo }] : [];
  const rest = [...log.steps];
  let runs = 0;

  function addRun(steps: HelperStep[]): void {
    const hidden = runs === 0 ? Math.max(0, log.total - log.steps.length) : 0;
    entries.push({ kind: "steps", key: `steps:${runs++}`, steps, hidden });
  }

  if (rest.length === 0) addRun([]);
  for (const note of notes.filter(({ status }) => status === "delivered")) {
    const next = rest.findIndex(({ at }) => at >= timeOf(note));
    const before = rest.splice(0, next < 0 ? rest.length : next);
    if (before.length > 0) addRun(before);
    entries.push(entryOf(note));
  }
  if (rest.length > 0) addRun(rest);
  entries.push({ kind: "reply", key: "reply" });
  return [...entries, ...notes.filter(({ status }) => status !== "delivered").map(entryOf)];
}

/** The helpers of the same turn, and all that still work. */
export function helperPeers(messages: readonly ChatMessage[], id: string): HelperMessage[] {
  const at = messages.findIndex((message) => message.id === id);
  if (at < 0) return [];
  const from = messages.findLastIndex(({ role }, index) => role === "user" && index < at);
  const next = messages.findIndex(({ role }, index) => role === "user" && index > at);
  const to = next < 0 ? messages.length : next;
  return messages.filter(
    (message, index): message is HelperMessage =>
      message.kind === "agent" && ((index > from && index < to) || !message.done),
  );
}

export interface Delivery {
  label: string;
  tone: "plain" | "good" | "unsure" | "bad";
  why: string;
}

const DELIVERY: Record<MailboxMessage["status"], Delivery> = {
  waiting: { label: "Queued", tone: "plain", why: "Sends when the main agent is free." },
  sending: { label: "Sending", tone: "plain", why: "" },
  delivered: { label: "Delivered", tone: "good", why: "" },
  uncertain: {
    label: "Delivery unknown",
    tone: "unsure",
    why: "Tamsel could not confirm this arrived. Sending it again could repeat the work.",
  },
  failed: { label: "Could not deliver", tone: "bad", why: "" },
  dismissed: { label: "Dismissed", tone: "plain", why: "" },
};

export function helperDelivery({ status, error }: MailboxMessage): Delivery {
  const known = DELIVERY[status] ?? DELIVERY.waiting;
  const isOver = status === "delivered" || status === "dismissed";
  return { ...known, why: (!isOver && error) || known.why };
}
