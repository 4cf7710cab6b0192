import type { Fields } from "../../../common/rules/loose-json.ts";
import { stepsOnlyLook } from "../../../common/rules/rights/looking-steps.ts";
import type { StandingRule } from "./allowed-for-chat.ts";

const LOOKING = "looking at web pages";
const ACTING = "clicking and typing on any web page";

/** Of a call of the app's own browser, where the user may be signed in. */
export function browserRule(call: Fields): StandingRule {
  return stepsOnlyLook(call)
    ? { covers: [LOOKING], words: LOOKING }
    : { covers: [LOOKING, ACTING], words: ACTING };
}
