/** The steps that follow from one event, such as a sign-in, where some must wait for others. */
import type { ReportError } from "../../base/reporting.ts";

export interface Step {
  name: string;
  run(): unknown;
  /** The next step waits for this one's promise, which must have an end of its own. */
  holds?: true;
}

/** A step that fails, now or later, is reported, and the others run all the same. */
export async function runSteps(
  list: string,
  steps: readonly Step[],
  reportError: ReportError,
): Promise<void> {
  for (const step of steps) {
    const done = (async () => step.run())().catch((error) => reportError(`${list}: ${step.name}`, error));
    if (step.holds) await done;
  }
}
