/** The logins of each agent. Reading them costs one process per login, so the menu never asks by itself. */
import type { LoginStatus } from "../../../../contract/records/agents.ts";
import type { AgentCli } from "../../../../rules/agents/agent-clis.ts";
import { ownState } from "../own-state.ts";
import { redraw } from "../redraw.ts";
import { choiceFor } from "./model-choices.ts";

const knownLogins = ownState(() => ({ byCli: new Map<AgentCli, LoginStatus[]>() }));

export async function refreshLogins(): Promise<void> {
  const answer = await window.zpAgent.authStatus().catch(() => undefined);
  if (!answer?.ok) return;
  knownLogins.byCli = new Map(answer.agents.map(({ id, profiles }) => [id, profiles]));
  redraw.composer();
}

export function loginsFor(choiceId: string): LoginStatus[] {
  const cli = choiceFor(choiceId)?.cli;
  return (cli && knownLogins.byCli.get(cli)) ?? [];
}

/** The login that a chat's turns run as. */
export function loginFor(
  chat: { accountId: string } | null | undefined,
  choiceId: string,
): LoginStatus | undefined {
  const logins = loginsFor(choiceId);
  return logins.find(({ id }) => id === chat?.accountId) ?? logins.find(({ active }) => active) ?? logins[0];
}
