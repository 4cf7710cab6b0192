/** Runs one phase of the start or the quit through all domains. `base/domain.ts` says what each phase is for. */
import { within } from "../../base/clock.ts";
import {
  type Domains,
  QUIT_PHASES,
  type QuitPhase,
  START_PHASES,
  type StartPhase,
  type Steps,
} from "../../base/domain.ts";
import type { Services } from "../../base/host.ts";
import type { PageRegistry } from "../../base/page-registry.ts";

/** A step that holds up its phase for this long is named in the log. */
const SLOW_STEP_MS = 50;

export type PhaseServices = Pick<Services, "clock" | "errors" | "log">;

export interface PhaseOutcome {
  /** False when the phase's time was up before its steps were over. */
  isInTime: boolean;
  /** What the steps have thrown by the phase's end. Each has been reported. */
  failures: unknown[];
}

interface NamedStep {
  name: string;
  run(): unknown;
}

export function runStartPhase(services: PhaseServices, domains: Domains, phase: StartPhase) {
  const steps = Object.entries(domains).flatMap(([name, domain]) =>
    named(`start ${phase}: ${name}`, domain.startSteps?.[phase]),
  );
  return runPhase(services, steps, START_PHASES[phase].waitMs);
}

/** The order of the list matters here too: an observer of the registry sees only what is registered after it. */
export function registerPageOperations(services: PhaseServices, domains: Domains, registry: PageRegistry) {
  const steps = Object.entries(domains).map(([name, domain]) => ({
    name: `start operations: ${name}`,
    run: () => domain.operations?.(registry),
  }));
  return runPhase(services, steps, 0);
}

export function runQuitPhase(services: PhaseServices, domains: Domains, phase: QuitPhase) {
  const steps = Object.entries(domains)
    .reverse()
    .flatMap(([name, domain]) => named(`quit ${phase}: ${name}`, domain.quitSteps?.[phase]));
  return runPhase(services, steps, QUIT_PHASES[phase].waitMs);
}

function named(owner: string, steps: Steps = {}): NamedStep[] {
  return Object.entries(steps).map(([name, run]) => ({ name: `${owner}, ${name}`, run }));
}

async function runPhase(
  { clock, errors, log }: PhaseServices,
  steps: NamedStep[],
  waitMs: number,
): Promise<PhaseOutcome> {
  const failures: unknown[] = [];
  const unfinished = new Set(steps);

  async function runStep(step: NamedStep): Promise<void> {
    const startedAt = clock.now();
    const result = (async () => step.run())();
    const blockedMs = clock.now() - startedAt;
    if (blockedMs >= SLOW_STEP_MS) log(`[slow] ${step.name} blocked for ${blockedMs} ms`);
    try {
      await result;
    } catch (error) {
      failures.push(error);
      errors.reportError(step.name, error);
    }
    unfinished.delete(step);
  }

  const running = steps.map((step) => ({ step, done: runStep(step) }));
  if (waitMs === 0) return { isInTime: true, failures };

  // The wait is timed from here, so that no step is blamed for the time that a later one blocked.
  const waitingSince = clock.now();
  const allDone = Promise.all(
    running.map(async ({ step, done }) => {
      await done;
      const waitedMs = clock.now() - waitingSince;
      if (waitedMs >= SLOW_STEP_MS) log(`[slow] ${step.name} took ${waitedMs} ms`);
    }),
  );
  await (Number.isFinite(waitMs) ? within(clock, waitMs, allDone, null) : allDone);
  for (const { name } of unfinished) log(`[slow] ${name} is not waited for after ${waitMs} ms`);
  return { isInTime: unfinished.size === 0, failures };
}
