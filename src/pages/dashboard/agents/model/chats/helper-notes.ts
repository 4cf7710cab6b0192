/** What the main agents of the chats on screen have told their helpers by themselves, and the helper on view. */
import type { RelayLine } from "../../../../../common/contract/records/chat-work.ts";
import type { Turn } from "../../../../../common/rules/chats/turns.ts";
import { ownState } from "../own-state.ts";
import { addressOf } from "./listed-chats.ts";

export const helperNotes = ownState(() => ({
  relayed: new Map<string, RelayLine[]>(),
  /** The message of the helper whose view is on screen. */
  watchedId: "",
}));

const reads = ownState(() => ({ newest: new Map<string, object>() }));

/** Returns whether the lines have changed. If reads overlap, only the one that began last counts. */
export async function readRelayLines(chatId: string): Promise<boolean> {
  const address = addressOf(chatId);
  if (!address) return false;
  const reading = {};
  reads.newest.set(chatId, reading);
  const answer = await window.zpAgent.helperRelayLines(address).catch(() => null);
  if (!answer?.ok || reads.newest.get(chatId) !== reading) return false;
  const before = JSON.stringify(helperNotes.relayed.get(chatId) ?? []);
  helperNotes.relayed.set(chatId, answer.lines);
  return JSON.stringify(answer.lines) !== before;
}

/** The lines that belong under a turn, the oldest first. */
export function relayedIn(turn: Turn, chatId: string): RelayLine[] {
  const lines = helperNotes.relayed.get(chatId);
  if (!lines?.length) return [];
  const ids = new Set(messageIdsOf(turn));
  return lines.filter(({ messageId }) => ids.has(messageId));
}

function messageIdsOf({ user, items, meta, segments }: Turn): string[] {
  const own = [user, ...items, meta].flatMap((message) => message?.id ?? []);
  return [...own, ...(segments ?? []).flatMap(messageIdsOf)];
}
