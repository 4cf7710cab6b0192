import { type Fields, fieldsOf, listOf } from "../loose-json.ts";

/**
 * The steps in the browser that do nothing on a site in the user's name. A reload isn't one of them, since it
 * may send a form a second time.
 */
export const LOOKING_STEPS: readonly unknown[] = [
  ...["goto", "hover", "scroll", "wait", "back", "forward", "console", "find", "viewport"],
];

/** Whether a call of the app's browser tool only looks. */
export function stepsOnlyLook({ steps }: Fields): boolean {
  return listOf(steps).every((step) => LOOKING_STEPS.includes(fieldsOf(step).action));
}
