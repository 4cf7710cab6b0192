/** The logins of each agent. Reading them costs one process per login, so the menu never asks by itself. */
import type { LoginStatus } from "../../../../contract/records/agents.ts";
import { redraw } from "../redraw.ts";
import { state } from "../state.ts";
import { choiceFor } from "./model-choices.ts";

export async function refreshLogins(): Promise<void> {
  const answer = await window.zpAgent.authStatus().catch(() => undefined);
  if (!answer?.ok) return;
  state.loginsByCli = new Map(answer.agents.map(({ id, profiles }) => [id, profiles]));
  redraw.composer();
}

export function loginsFor(choiceId: string): LoginStatus[] {
  const cli = choiceFor(choiceId)?.cli;
  return (cli && state.loginsByCli.get(cli)) ?? [];
}

/** The login that a chat's turns run as. */
export function loginFor(
  chat: { accountId: string } | null | undefined,
  choiceId: string,
): LoginStatus | undefined {
  const logins = loginsFor(choiceId);
  return logins.find(({ id }) => id === chat?.accountId) ?? logins.find(({ active }) => active) ?? logins[0];
}
