/** What the strip above a page that an agent opened says. */

export interface AgentOwner {
  name: string;
  chatTitle: string;
  busy: boolean;
  takenOver: boolean;
}

export interface AgentStripWords {
  text: string;
  /** The label of the strip's one button, and what it asks for. */
  action: "Take over" | "Hand back";
  command: "take-over" | "hand-back";
  live: boolean;
  taken: boolean;
}

export function agentOwnerLine({ name, chatTitle }: AgentOwner): string {
  return `${name || "An agent"} opened this tab${chatTitle ? ` from ${chatTitle}` : ""}`;
}

export function agentStripText(owner: AgentOwner | null | undefined): AgentStripWords | null {
  if (!owner) return null;
  const { name, chatTitle, busy, takenOver } = owner;
  if (takenOver) {
    const message = chatTitle ? `Your next message to ${chatTitle}` : "Your next message";
    const text = `You have this tab. ${message} hands it back to ${name || "the agent"}.`;
    return { text, action: "Hand back", command: "hand-back", live: false, taken: true };
  }
  const text = busy ? `${name || "The agent"} is using this tab` : agentOwnerLine(owner);
  return { text, action: "Take over", command: "take-over", live: busy, taken: false };
}
