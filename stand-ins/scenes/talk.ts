import type { PlayedTurn } from "../openai/played-talk.ts";

/** What is said in every talk of the demo. */
export const TALK: readonly PlayedTurn[] = [
  {
    user: "Start a new chat and have it add a test for an empty basket.",
    tool: { name: "new_chat", args: { message: "Add a test for an empty basket." } },
    wren: "It is on it.",
  },
  {
    user: "Remind me in one minute to look at it.",
    tool: { name: "reminders", args: { action: "add", text: "Look at the new test", in_minutes: 1 } },
    wren: "I will remind you.",
  },
];
