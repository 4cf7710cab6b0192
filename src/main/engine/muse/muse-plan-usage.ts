/** How much of its plan each Muse login has used. Only a kept process tells it, and Muse saves none of it. */

import { fieldsOf, isFields, numberOf } from "../../../common/rules/loose-json.ts";
import type { Clock } from "../../base/clock.ts";
import { openStoreFile } from "../../base/files/store-file.ts";
import type { ReportError } from "../../base/reporting.ts";
import type { Environment } from "../../base/system.ts";

interface Allowance {
  usedPercent: number;
  resetsAtMs: number;
}

export interface MusePlanUsage {
  window: (Allowance & { windowDurationMins: number }) | null;
  weekly: Allowance | null;
  observedAtMs: number;
}

export type MusePlanUsages = ReturnType<typeof createMusePlanUsages>;

/** Without a file the figures live in memory only. Each `env` is a run's whole environment. */
export function createMusePlanUsages(file: string, clock: Clock, report: ReportError) {
  const store = openStoreFile({ file, field: "logins", report });
  let saved: Map<string, unknown> | undefined;
  const logins = () => (saved ??= new Map(Object.entries(store.read())));

  function lastUsage(env: Environment): MusePlanUsage | null {
    return normalizeUsage(logins().get(loginKeyFor(env)), clock.now());
  }

  /** Several processes may be on one login, and an older report must not replace a newer one. */
  function recordUsage(env: Environment, reported: unknown): void {
    const usage = normalizeUsage(reported, clock.now());
    if (!usage || usage.observedAtMs < (lastUsage(env)?.observedAtMs ?? 0)) return;
    store.write(Object.fromEntries(logins().set(loginKeyFor(env), usage)));
  }

  return { lastUsage, recordUsage };
}

function loginKeyFor(env: Environment): string {
  return env.XDG_CONFIG_HOME?.trim() ?? "";
}

function normalizeUsage(given: unknown, now: number): MusePlanUsage | null {
  const { window, weekly, observedAtMs } = fieldsOf(given);
  if (!isFields(window) && !isFields(weekly)) return null;
  return {
    window: isFields(window)
      ? { ...allowanceOf(window), windowDurationMins: numberOf(window.windowDurationMins) }
      : null,
    weekly: isFields(weekly) ? allowanceOf(weekly) : null,
    observedAtMs: numberOf(observedAtMs) > 0 ? numberOf(observedAtMs) : now,
  };
}

function allowanceOf(given: unknown): Allowance {
  const { usedPercent, resetsAtMs } = fieldsOf(given);
  return { usedPercent: numberOf(usedPercent), resetsAtMs: numberOf(resetsAtMs) };
}
