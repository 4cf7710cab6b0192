/** The logins of each agent. Reading them costs one process per login, so the menu never asks by itself. */
import type { AgentStatus, LoginStatus } from "../../../../../common/contract/records/clis.ts";
import type { AgentCli } from "../../../../../common/rules/clis/agent-clis.ts";
import { fillLateLogins } from "../../../../shared/clis/late-logins.ts";
import { chatBodyOf } from "../chats/selection.ts";
import { ownState } from "../own-state.ts";
import { visibleChatIds } from "../panes.ts";
import { redraw } from "../redraw.ts";
import { choiceFor } from "./model-choices.ts";

const knownLogins = ownState(() => ({ byCli: new Map<AgentCli, LoginStatus[]>() }));

export async function refreshLogins(): Promise<void> {
  const answer = await window.zpAgent.authStatus().catch(() => undefined);
  if (!answer?.ok) return;
  const { agents } = answer;
  takeLogins(agents);
  fillLateLogins(agents, undefined, window.zpAgent.loginStatus, redrawLogins);
}

export function takeLogins(agents: AgentStatus[]): void {
  knownLogins.byCli = new Map(agents.map(({ id, profiles }) => [id, profiles]));
  redrawLogins();
}

function redrawLogins(): void {
  redraw.composer();
  redrawLimitOffers();
}

/**
 * Redraws the chats that end in a usage limit. Which other agents they offer depends on logins and models.
 */
export function redrawLimitOffers(): void {
  for (const chatId of visibleChatIds()) {
    const last = chatBodyOf(chatId)?.messages.at(-1);
    if (last?.kind === "error" && last.limit) redraw.chat(chatId);
  }
}

export function loginsOf(cli: AgentCli): LoginStatus[] {
  return knownLogins.byCli.get(cli) ?? [];
}

/** Whether the agent's active login is signed out. True for every agent until the logins are known. */
export function mayNeedSignIn(cli: AgentCli): boolean {
  const logins = loginsOf(cli);
  const login = logins.find(({ active }) => active) ?? logins[0];
  return knownLogins.byCli.size === 0 || login?.loggedIn === false;
}

export function loginsFor(choiceId: string): LoginStatus[] {
  const cli = choiceFor(choiceId)?.cli;
  return cli ? loginsOf(cli) : [];
}

/** The login that a chat's turns run as. */
export function loginFor(
  chat: { accountId: string } | null | undefined,
  choiceId: string,
): LoginStatus | undefined {
  const logins = loginsFor(choiceId);
  const pinned = chat?.accountId;
  // A chat whose own login was removed runs on the default one, also while new chats use another.
  const own = pinned && (logins.find(({ id }) => id === pinned) ?? logins.find(({ id }) => id === "default"));
  return own || (logins.find(({ active }) => active) ?? logins[0]);
}
