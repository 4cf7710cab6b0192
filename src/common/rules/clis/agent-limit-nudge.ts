/** What a chat says and offers when its agent is out of usage and no other login is left. */

import type { LimitFacts } from "../../contract/records/chat-message.ts";
import type { ListedModel, LoginStatus } from "../../contract/records/clis.ts";
import { AGENT_CLIS, type AgentCli, CLI_FACTS, makerIn } from "./agent-clis.ts";

/** An agent that can carry on, as the model that it would run. */
export type Alternative = Pick<ListedModel, "id" | "cli" | "label">;

interface Offered {
  /** Whether this CLI can keep to what the user has allowed in the chat. */
  canServe(cli: AgentCli): boolean;
  choices: readonly Alternative[];
  loginsOf(cli: AgentCli): readonly Pick<LoginStatus, "active" | "loggedIn">[];
  /** Choice ids. Of each agent's models, the first that stands here is offered. */
  preferred: readonly string[];
}

/**
 * The agents that can go on with the chat, at most one for each CLI. One whose login could not be read is
 * offered too: its turn will say if it is signed out.
 */
export function pickAlternatives(
  { cli: from, spent }: LimitFacts,
  { canServe, choices, loginsOf, preferred }: Offered,
): Alternative[] {
  return AGENT_CLIS.flatMap((cli) => {
    const logins = loginsOf(cli);
    const login = logins.find(({ active }) => active) ?? logins[0];
    if (cli === from || spent?.includes(cli) || !canServe(cli)) return [];
    // OpenCode needs no login for the models that the user has set up, as on their own computer, nor for the free ones of
    // its own service. These aren't offered, since the user has no account with whoever would get the conversation.
    const isSetUp = (id: string) => (makerIn(id) ?? "opencode") !== "opencode";
    const isSignedIn = login?.loggedIn !== false;
    const own = choices.filter((choice) => choice.cli === cli && (isSignedIn || isSetUp(choice.id)));
    const wanted = preferred.find((id) => own.some((choice) => choice.id === id));
    return own.find(({ id }) => id === wanted) ?? own[0] ?? [];
  });
}

export function cardText(
  limit: LimitFacts,
  alternatives: readonly Alternative[],
  /** Whether the chat could go on with that agent after a sign-in. */
  isWorthSigningIn: (cli: AgentCli) => boolean = () => true,
): { title: string; body: string } {
  const from = nameOf(limit);
  const who = alternatives.length > 1 ? "The one you pick" : "It";
  const names = anyOf(alternatives.map(({ cli }) => cli));
  const carry = names && `${names} can pick up this chat. ${who} gets the whole conversation.`;
  if (limit.transient) {
    const body = carry ? `Try again in a moment, or keep going. ${carry}` : "Try again in a moment.";
    return { title: `${from} is busy right now`, body };
  }
  if (carry) return { title: "Keep going with another agent", body: `${untilWhen(limit)} ${carry}` };
  const others = (["codex", "agy", "claude"] as const)
    .filter((cli) => cli !== limit.cli && !limit.spent?.includes(cli) && isWorthSigningIn(cli))
    .slice(0, 2);
  const way = others.length > 0 ? `sign in to ${anyOf(others)}, or add another login,` : "add another login";
  return {
    title: `${from} is out of usage`,
    body: `${untilWhen(limit)} To keep going now, ${way} in Settings, Agents.`,
  };
}

/** What the card says once the limit is lifted, as on the next morning. */
export function liftedText(limit: LimitFacts): { title: string; body: string } {
  return { title: `${nameOf(limit)} can go on`, body: "Its usage limit has reset." };
}

/** What is saved, for everything that reads a chat without drawing it. */
export function limitPlainText(limit: LimitFacts): string {
  return limit.transient
    ? `${nameOf(limit)} is busy right now. Try again in a moment, or switch this chat to another agent.`
    : `${untilWhen(limit)} Switch this chat to another agent to keep going, or add another login in Settings, Agents.`;
}

function untilWhen(limit: LimitFacts): string {
  return `${nameOf(limit)} ${limit.resetText ? `resets ${limit.resetText}` : "is out of usage for now"}.`;
}

function nameOf({ cli, maker }: LimitFacts): string {
  return maker ?? CLI_FACTS[cli].label;
}

function anyOf(clis: readonly AgentCli[]): string {
  const names = clis.map((cli) => CLI_FACTS[cli].label);
  const last = names.pop() ?? "";
  return names.length > 0 ? `${names.join(", ")} or ${last}` : last;
}
