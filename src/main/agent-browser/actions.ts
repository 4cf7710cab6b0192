/** What an agent can do in its tab, by the names that it uses. */
import type { Fields } from "../../common/rules/loose-json.ts";
import { LOOKING_STEPS, stepsOnlyLook } from "../../common/rules/rights/looking-steps.ts";

/** For each action, whether it changes the page, and whether it takes a selector (to act on, or to wait for). */
const RULES = {
  goto: { changes: true },
  click: { changes: true, selector: "acts" },
  fill: { changes: true, selector: "acts" },
  type: { changes: true, selector: "acts" },
  press: { changes: true, selector: "acts" },
  select: { changes: true, selector: "acts" },
  hover: { changes: true, selector: "acts" },
  scroll: { changes: true, selector: "acts" },
  wait: { changes: false, selector: "waits" },
  back: { changes: true },
  forward: { changes: true },
  reload: { changes: true },
  eval: { changes: true },
  console: { changes: false },
  find: { changes: false },
  viewport: { changes: true },
  upload: { changes: true, selector: "acts" },
} as const satisfies Record<string, Rule>;

interface Rule {
  changes: boolean;
  selector?: "acts" | "waits";
}

export type Action = keyof typeof RULES;
export const ACTIONS = Object.keys(RULES) as Action[];

export const OBSERVATIONS = ["outline", "full", "screenshot", "both", "none"] as const;
export type Observation = (typeof OBSERVATIONS)[number];

export const ruleOf = (action: Action): Rule => RULES[action];

/**
 * True when the request only reads the page, else what an agent in Planner may do instead. A request that
 * can't be understood doesn't count as reading.
 */
export function onlyLooks(request: Fields): true | string {
  return stepsOnlyLook(request) || `${LOOKING_STEPS.join(", ")}, and reading the page`;
}
