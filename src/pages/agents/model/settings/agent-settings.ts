/** The ways from a chat to Settings, where logins are added and signed in, and models are chosen. */
import type { AgentCli } from "../../../../rules/agents/agent-clis.ts";

declare global {
  interface Window {
    /** Opens the sign-in of this login, or of the active one. It is there once Settings has been shown. */
    tamselAgentSignIn?(login: { cli: AgentCli; accountId: string }): Promise<void>;
  }
}

let showSection = async (_section: "agents" | "models") => {};

/** The start-up names who shows it. */
export function showAgentSettingsWith(show: typeof showSection): void {
  showSection = show;
}

export function openAgentSettings(): Promise<void> {
  return showSection("agents");
}

export function openModelSettings(): Promise<void> {
  return showSection("models");
}

/** The chat's own login is signed in again, so that the user doesn't make a second one. */
export async function signInAgain(cli: AgentCli | "", accountId: string): Promise<void> {
  await openAgentSettings();
  if (cli) await window.tamselAgentSignIn?.({ cli, accountId });
}
