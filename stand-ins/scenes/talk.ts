import type { PlayedTurn } from "../openai/played-talk.ts";

/**
 * What is said in every talk of the demo. The new chat comes last: its news would be taken for the next turn.
 */
export const TALK: readonly PlayedTurn[] = [
  {
    user: "Remind me in one minute to look at the tests.",
    tool: { name: "reminders", args: { action: "add", text: "Look at the tests", in_minutes: 1 } },
    wren: "I will remind you.",
  },
  {
    user: "Start a new chat and have it add a test for an empty basket.",
    tool: { name: "new_chat", args: { message: "Add a test for an empty basket." } },
    wren: "It is on it.",
  },
];
