import type { Agents, TurnParticipant } from "../agents/index.ts";
import type { KeepAwake } from "../keep-awake/index.ts";
import type { Notifications } from "../notifications/index.ts";

interface Takers {
  agents: Agents;
  keepAwake: KeepAwake;
  notifications: Notifications;
}

/**
 * Everyone who takes part in a chat's turns. The order here is the order of their texts in front of a message, of
 * their rows at a turn's end, and of their work after it.
 */
export function turnParticipants({ agents, keepAwake, notifications }: Takers): TurnParticipant[] {
  const own = agents.participants;
  return [
    own.autoChoice,
    own.pickedChats,
    own.handover,
    own.chatNotes,
    own.streamedWords,
    own.liveJoin,
    own.approvalRows,
    own.helperRows,
    own.codexContext,
    own.nextLogin,
    own.naming,
    keepAwake.participant,
    notifications.participant,
  ];
}
