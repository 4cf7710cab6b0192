/** What a chat says when its agent is out of usage and no other login is left. */
import type { LimitFacts } from "../../contract/records/chat-message.ts";
import { CLI_FACTS } from "./agent-clis.ts";

/** What is saved, for everything that reads a chat without drawing it. */
export function limitPlainText({ cli, resetText, transient }: LimitFacts): string {
  const label = CLI_FACTS[cli].label;
  if (transient)
    return `${label} is busy right now. Try again in a moment, or switch this chat to another agent.`;
  const state = resetText ? `resets ${resetText}` : "is out of usage for now";
  return `${label} ${state}. Switch this chat to another agent to keep going, or add another login in Settings, Agents.`;
}
