import type { Agents, TurnParticipant } from "../agents/index.ts";

/**
 * Everyone who takes part in a chat's turns. The order here is the order of their texts in front of a message, of
 * their rows at a turn's end, and of their work after it.
 */
export function turnParticipants({ agents }: { agents: Agents }): TurnParticipant[] {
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
  ];
}
