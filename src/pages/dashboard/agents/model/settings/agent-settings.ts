/** The ways from a chat to Settings, where logins are added and signed in, and models are chosen. */

import type { AgentCli } from "../../../../../common/rules/clis/agent-clis.ts";
import { showScreen } from "../other-screens.ts";

declare global {
  interface Window {
    /** Opens the sign-in of this login, or of the active one. It is there once Settings has been shown. */
    tamselAgentSignIn?(login: { cli: AgentCli; accountId: string }): Promise<void>;
  }
}

export function openAgentSettings(): Promise<void> {
  return showScreen("settings", "agents");
}

export function openModelSettings(): Promise<void> {
  return showScreen("settings", "models");
}

/** Opens Settings and the sign-in of the chat's own login, so that the user doesn't add a second one. */
export async function signInAgain(cli: AgentCli | "", accountId: string): Promise<void> {
  await openAgentSettings();
  if (cli) await window.tamselAgentSignIn?.({ cli, accountId });
}
