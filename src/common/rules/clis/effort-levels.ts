/**
 * How much a model reasons: the levels, their order and their words. The effort control and the run both resolve a
 * requested level here, so the control never shows a level that the run doesn't use.
 */

import type { EffortLevel } from "../../contract/records/clis.ts";
import { capitalised } from "../capitalised.ts";

export type { EffortLevel };

const LEVELS: Record<EffortLevel, Level> = {
  none: { rank: -2, label: "None" },
  minimal: { rank: -1, label: "Minimal" },
  low: { rank: 0, label: "Low", name: "Low" },
  medium: { rank: 1, label: "Medium", name: "Medium", short: "Med" },
  high: { rank: 2, label: "High", name: "High" },
  xhigh: { rank: 3, label: "Extra high", name: "X-High" },
  max: { rank: 4, label: "Max", name: "Max" },
  ultra: { rank: 5, label: "Ultra", name: "Ultra" },
  ultracode: { rank: 5, label: "Ultracode", name: "Ultra" },
};

interface Level {
  rank: number;
  label: string;
  name?: string;
  short?: string;
}

export function isEffortLevel(word: unknown): word is EffortLevel {
  return typeof word === "string" && Object.hasOwn(LEVELS, word);
}

/** A word that is no level ranks as "high". */
export function effortRank(word: string): number {
  return (levelOf(word) ?? LEVELS.high).rank;
}

/** The requested level when the model has it, else the nearest level below it, else the lowest. */
export function nearestEffort(wanted: string, ladder: readonly EffortLevel[]): EffortLevel | "" {
  return (
    ladder.find((rung) => rung === wanted) ??
    ladder.findLast((rung) => effortRank(rung) <= effortRank(wanted)) ??
    ladder[0] ??
    ""
  );
}

/** The long word, for menus, tooltips and spoken labels: "Extra high". */
export function effortLabel(word: string): string {
  return levelOf(word)?.label ?? capitalised(word);
}

/** The word in Settings: "X-High". Empty for a level that can't be a default there. */
export function effortName(word: string): string {
  return levelOf(word)?.name ?? "";
}

/** The word on a chip: "Med". */
export function shortEffort(word: string): string {
  return levelOf(word)?.short ?? (effortName(word) || effortLabel(word));
}

function levelOf(word: string): Level | undefined {
  return isEffortLevel(word) ? LEVELS[word] : undefined;
}
