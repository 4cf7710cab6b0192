/** What an agent can do in its tab, by the names that it uses. */

/**
 * For each action, whether it changes the page, whether it takes a selector (to act on, or to wait for), and whether it
 * can do something on the site in the user's name.
 */
const RULES = {
  goto: { changes: true },
  click: { changes: true, selector: "acts", does: true },
  fill: { changes: true, selector: "acts", does: true },
  type: { changes: true, selector: "acts", does: true },
  press: { changes: true, selector: "acts", does: true },
  select: { changes: true, selector: "acts", does: true },
  hover: { changes: true, selector: "acts" },
  scroll: { changes: true, selector: "acts" },
  wait: { changes: false, selector: "waits" },
  back: { changes: true },
  forward: { changes: true },
  reload: { changes: true },
  eval: { changes: true, does: true },
  console: { changes: false },
  find: { changes: false },
  viewport: { changes: true },
  upload: { changes: true, selector: "acts", does: true },
} as const satisfies Record<string, Rule>;

interface Rule {
  changes: boolean;
  selector?: "acts" | "waits";
  does?: boolean;
}

export type Action = keyof typeof RULES;
export const ACTIONS = Object.keys(RULES) as Action[];

export const OBSERVATIONS = ["outline", "full", "screenshot", "both", "none"] as const;
export type Observation = (typeof OBSERVATIONS)[number];

export const ruleOf = (action: Action): Rule => RULES[action];
