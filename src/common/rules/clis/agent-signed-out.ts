/**
 * An agent CLI whose login has gone says so in its own words, and tells the user to run something in a terminal that
 * a chat doesn't have. These rules recognise the words and give the one sentence the app says instead.
 */
import { AGENT_CLIS, type AgentCli, CLI_FACTS, makerIn } from "./agent-clis.ts";

/** A CLI reports a sign-out in one short line. A longer text is an answer about such a problem. */
const SHORT_LINE = 200;

/**
 * Words for a missing login, each with the CLI that alone uses them, if one does. A bare 401 is none: a chat
 * may be about somebody's own 401.
 */
const PHRASES: readonly [owner: AgentCli | "", phrase: RegExp][] = [
  ["cursor", /run ['`]?(?:cursor-)?agent login/i],
  ["", /not logged in\b/i],
  ["claude", /please run \/login/i],
  ["claude", /^\s*failed to authenticate\b/i],
  ["claude", /oauth session expired/i],
  ["claude", /oauth token revoked/i],
  ["claude", /sign in again with your claude\.ai account/i],
  ["codex", /missing bearer or basic authentication/i],
  ["codex", /your access token could not be refreshed/i],
  ["codex", /no codex credentials were found/i],
  ["codex", /please re-run `?codex login/i],
  ["", /authentication required\b/i],
  ["", /authentication failed or timed out/i],
  ["agy", /run 'agy' to log in/i],
  ["", /not signed in\. to authenticate/i],
  ["muse", /missing meta credentials/i],
  ["kimi", /no model configured\. run `kimi`/i],
  ["opencode", /no credentials|not authenticated|run `opencode auth login`/i],
];

/** Only in an error do these speak of the agent's own login. An answer may quote them from the user's program. */
const REFUSED_KEY: typeof PHRASES = [
  ["codex", /unexpected status 401 unauthorized/i],
  ["", /(?:incorrect|invalid) (?:x-)?api[- ]key/i],
];

/** The login is fine and the plan is not, so signing in could not help. */
const PLAN_NOT_LOGIN = /subscription does not have access|upgrade your plan/i;
const NOTICE = /^(.+) is (?:signed out|not signed in)\. Sign in under Settings, Agents\.$/;
const NAMELESS = "This agent";

/** For an error. A text is asked about with `isSignOutLine`. */
export function looksSignedOut(error: string): boolean {
  return says([...PHRASES, ...REFUSED_KEY], error);
}

export function isSignOutLine(text: string): boolean {
  return text.trim().length <= SHORT_LINE && says(PHRASES, text);
}

function says(phrases: typeof PHRASES, text: string): boolean {
  return !PLAN_NOT_LOGIN.test(text) && phrases.some(([, phrase]) => phrase.test(text));
}

export function refusingMaker(error: string, choiceId: string): string | undefined {
  return says(REFUSED_KEY, error) ? makerIn(choiceId) : undefined;
}

/** What is saved, for everything that reads a chat without drawing it. */
export function signedOutNotice(cli: AgentCli | "", maker?: string): string {
  return `${signedOutShortText(cli, maker)} Sign in under Settings, Agents.`;
}

/** What is drawn beside the Sign in button. */
export function signedOutShortText(cli: AgentCli | "", maker = ""): string {
  return `${cli ? CLI_FACTS[cli].label : NAMELESS} is signed out${maker && ` of ${maker}`}.`;
}

/**
 * The CLI that a saved message says is signed out: empty when it names none, null when the message says something
 * else. Older chats hold only the words.
 */
export function signedOutCli(
  message: { kind: string; text: string; signedOut?: AgentCli },
  fallback: AgentCli | "" = "",
): AgentCli | "" | null {
  if (message.kind !== "error") return null;
  if (message.signedOut) return message.signedOut;

  const named = NOTICE.exec(message.text.trim())?.[1];
  if (named === NAMELESS) return fallback;
  const cli = AGENT_CLIS.find((id) => CLI_FACTS[id].label === named);
  if (cli) return cli;

  if (message.text.trim().length > SHORT_LINE || !looksSignedOut(message.text)) return null;
  return (
    [...PHRASES, ...REFUSED_KEY].find(([owner, phrase]) => owner && phrase.test(message.text))?.[0] ??
    fallback
  );
}
