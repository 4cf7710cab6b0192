/** What an agent may ask of its browser, and the words in which the answer repeats it. */
import { basename } from "node:path";
import { type Fields, isFields, listOf, recordsOf, textOf } from "../../common/rules/loose-json.ts";
import { ACTIONS, type Action, OBSERVATIONS, type Observation, ruleOf } from "./actions.ts";
import { quoted } from "./outline/clip.ts";

const MAX_STEPS = 30;

/** A step with a known action. Its other fields are whatever the agent has sent. */
export type Step = Fields & { readonly action: Action };

export interface BrowserRequest {
  steps: Step[];
  observe: Observation;
}

export const changesPage = ({ action }: Step) => ruleOf(action).changes;
/** Whether the step acts on the one element that its selector means. */
export const actsOnSelector = (step: Step) => ruleOf(step.action).selector === "acts" && hasSelector(step);
export const hasSelector = ({ selector }: Fields) => selector !== undefined && selector !== null;

/** The request in its checked form, or a text that tells what is wrong with it. */
export function readRequest(asked: Fields): BrowserRequest | string {
  const steps = listOf(asked.steps);
  if (steps.length > MAX_STEPS) return `at most ${MAX_STEPS} steps per call`;
  for (const [index, step] of steps.entries()) {
    const problem = problemOf(step);
    if (problem) return `step ${index + 1}${problem}`;
  }
  const observe = (asked.observe ?? "outline") as Observation;
  if (!OBSERVATIONS.includes(observe)) return `observe must be one of ${OBSERVATIONS.join(", ")}`;
  return { steps: recordsOf(steps) as Step[], observe };
}

function problemOf(step: unknown): string {
  if (!isFields(step) || !ACTIONS.includes(step.action as Action))
    return ` has no known action; use one of ${ACTIONS.join(", ")}`;
  if (!hasSelector(step)) return "";
  const { selector, ref, action } = step;
  if (typeof selector !== "string" || !selector.trim())
    return ": selector must be a CSS selector, like button[type=submit]";
  if (ref) return ": give a ref or a selector, not both";
  return ruleOf(action as Action).selector ? "" : `: ${action} does not take a selector`;
}

/** The element that a step's selector and name mean, in words. */
export function targetWords({ selector, name }: Fields): string {
  return quoted(textOf(selector)) + (textOf(name) && ` named ${quoted(textOf(name))}`);
}

export function describeStep(step: Step): string {
  const { action, ref, url, key, text, value, direction } = step;
  const target = hasSelector(step) && action !== "wait" ? targetWords(step) : "";
  return [
    action,
    textOf(ref) || target,
    textOf(url),
    textOf(key),
    action !== "wait" && action !== "find" && textOf(text) && quoted(textOf(text)),
    textOf(value) && quoted(textOf(value)),
    textOf(direction),
    ownWords(step),
  ]
    .filter(Boolean)
    .join(" ");
}

function ownWords(step: Step): string {
  const { action, text, ms, gone, paths, reset, width, height, mobile } = step;
  switch (action) {
    case "wait": {
      const what = hasSelector(step) ? targetWords(step) : textOf(text) && quoted(textOf(text));
      if (!what) return `${textOf(ms) || 0} ms`;
      return gone ? `until ${what} is gone` : `for ${what}`;
    }
    case "find":
      return quoted(textOf(text));
    case "upload":
      return listOf(paths)
        .map((path) => basename(textOf(path)))
        .join(", ");
    case "viewport":
      return reset ? "reset" : `${textOf(width)}x${textOf(height)}${mobile ? " mobile" : ""}`;
    default:
      return "";
  }
}
