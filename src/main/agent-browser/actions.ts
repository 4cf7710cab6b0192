/** What an agent can do in its tab, by the names that it uses. */
import { type Fields, fieldsOf, listOf } from "../../common/rules/loose-json.ts";

/**
 * For each action, whether it changes the page, whether it takes a selector (to act on, or to wait for), and whether it
 * only looks. Such an action does nothing on a site in the user's name. A reload does: it sends a form a second time.
 */
const RULES = {
  goto: { changes: true, looks: true },
  click: { changes: true, selector: "acts" },
  fill: { changes: true, selector: "acts" },
  type: { changes: true, selector: "acts" },
  press: { changes: true, selector: "acts" },
  select: { changes: true, selector: "acts" },
  hover: { changes: true, selector: "acts", looks: true },
  scroll: { changes: true, selector: "acts", looks: true },
  wait: { changes: false, selector: "waits", looks: true },
  back: { changes: true, looks: true },
  forward: { changes: true, looks: true },
  reload: { changes: true },
  eval: { changes: true },
  console: { changes: false, looks: true },
  find: { changes: false, looks: true },
  viewport: { changes: true, looks: true },
  upload: { changes: true, selector: "acts" },
} as const satisfies Record<string, Rule>;

interface Rule {
  changes: boolean;
  selector?: "acts" | "waits";
  looks?: true;
}

export type Action = keyof typeof RULES;
export const ACTIONS = Object.keys(RULES) as Action[];

export const OBSERVATIONS = ["outline", "full", "screenshot", "both", "none"] as const;
export type Observation = (typeof OBSERVATIONS)[number];

export const ruleOf = (action: Action): Rule => RULES[action];

const LOOKING: readonly unknown[] = ACTIONS.filter((action) => ruleOf(action).looks);

/** For an agent that only reads. Whatever can't be understood does more. */
export function onlyLooks({ steps }: Fields): true | string {
  const isLook = (step: unknown) => LOOKING.includes(fieldsOf(step).action);
  return listOf(steps).every(isLook) || `${LOOKING.join(", ")}, and reading the page`;
}
