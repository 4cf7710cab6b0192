import { type Fields, fieldsOf, listOf } from "../loose-json.ts";

/**
 * What an agent may do in its browser tab that does nothing on a site in the user's name. A reload isn't among it: that
 * sends a form a second time.
 */
export const LOOKING_STEPS: readonly unknown[] = [
  ...["goto", "hover", "scroll", "wait", "back", "forward", "console", "find", "viewport"],
];

/** Of a call of the app's browser tool. */
export function stepsOnlyLook({ steps }: Fields): boolean {
  return listOf(steps).every((step) => LOOKING_STEPS.includes(fieldsOf(step).action));
}
