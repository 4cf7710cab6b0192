import type { ChatMessage } from "../../contract/records/chat-message.ts";
import { oneLine } from "../one-line.ts";

const GENERIC_EXIT = /^The agent exited with code \d+\.$/;

/**
 * A turn's messages in the order they happened. Notes are saved when the agent's call ends, after all of its tools, so
 * they are put back by the time they were written. Turns saved without such times keep their saved order.
 */
export function turnInOrder(items: readonly ChatMessage[]): readonly ChatMessage[] {
  if (!items.some(writtenAt) || !items.every(timeOf)) return items;
  // A note and the tool it announces can share a millisecond, and the note came first.
  const rank = (item: ChatMessage) => (item.kind === "text" ? 0 : 1);
  return items.toSorted((one, other) => timeOf(one) - timeOf(other) || rank(one) - rank(other));
}

/** A failing CLI says the same thing several times over: as an error, as its answer, as its exit code. Once is enough. */
export function visibleTurnItems(items: readonly ChatMessage[]): readonly ChatMessage[] {
  const errors = new Set(items.filter(({ kind }) => kind === "error").map(wording));
  errors.delete("");
  if (!errors.size) return items;

  const hasReason = [...errors].some((error) => !GENERIC_EXIT.test(error));
  const said = new Set<string>();
  return items.filter((item) => {
    if (item.role === "user") return true;
    if (item.kind === "text") return !errors.has(wording(item));
    if (item.kind !== "error") return true;
    const error = wording(item);
    if (said.has(error) || (hasReason && GENERIC_EXIT.test(error))) return false;
    if (error) said.add(error);
    return true;
  });
}

function writtenAt(item: ChatMessage): number | undefined {
  return item.role === "user" ? undefined : item.writtenAt;
}

function timeOf(item: ChatMessage): number {
  return writtenAt(item) || item.at || 0;
}

function wording({ text }: ChatMessage): string {
  return oneLine(text ?? "");
}
