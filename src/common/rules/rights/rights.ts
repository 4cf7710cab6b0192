/**
 * What an agent below full access may do: the one table for whatever asks the app before it acts. Codex doesn't, and is
 * held by its sandbox (`engine/codex/codex-access.ts`).
 *
 * What looks is declared by name, in `looking-tools.ts`, `looking-commands.ts` and beside each command of the app's own.
 * Whatever nobody has declared changes something, also a tool that a CLI gets next month.
 */

/** `browses` reads from the internet. `starts-others` writes a start-up file: see `start-up-files.ts`. */
export type Effect = "looks" | "browses" | "changes" | "starts-others";

/** "Approve for me" is the CLI's own check, and full access has none. */
export type Limit = "planner" | "ask";

/** `ask` runs without a card once the user has allowed such a call for the chat. `ask-each` never does. */
export type Verdict = "run" | "ask" | "ask-each" | "refuse";

const RIGHTS: Readonly<Record<Limit, Readonly<Record<Effect, Verdict>>>> = {
  planner: { looks: "run", browses: "run", changes: "refuse", "starts-others": "refuse" },
  ask: { looks: "run", browses: "ask", changes: "ask", "starts-others": "ask-each" },
};

export function verdictOn(limit: Limit, effect: Effect): Verdict {
  return RIGHTS[limit][effect];
}
