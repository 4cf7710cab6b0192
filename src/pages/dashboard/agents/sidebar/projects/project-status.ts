/** A project has no dot of its own: its tile, and each row's icon, takes the most urgent state of its chats. */
import type { ChatDotState } from "../../../../../common/rules/chats/agent-chat-status.ts";
import { chatStatus } from "../../model/chats/chat-activity.ts";
import type { ChatRow } from "../../model/state.ts";

export interface PlaceStatus {
  status: ChatDotState;
  /** For a screen reader; empty when idle. */
  label: string;
}

/** The most urgent first. */
const PHRASES = [
  ["waiting", "waiting on you"],
  ["error", "ended in an error"],
  ["working", "working"],
  ["unread", "with an unread answer"],
] as const;

export function chatsStatus(chats: ChatRow[]): PlaceStatus {
  const byStatus = Map.groupBy(chats, chatStatus);
  const present = PHRASES.filter(([status]) => byStatus.has(status));
  const parts = present.map(([status, phrase]) => {
    const count = byStatus.get(status)!.length;
    return `${count} ${count === 1 ? "agent" : "agents"} ${phrase}`;
  });
  return { status: present[0]?.[0] ?? "idle", label: parts.join(", ") };
}
