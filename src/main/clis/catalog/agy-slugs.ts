/** Agy carries the effort inside the model's slug: `gemini-3.8-flash-high` is of the family `gemini-3.8-flash`. */
import { type EffortLevel, isEffortLevel, nearestEffort } from "../../../common/rules/clis/effort-levels.ts";
import { FULL_LADDERS } from "./effort-ladders.ts";

export function agyFamilyOf(slug: string): string {
  return slug.replace(/-(low|medium|high)$/, "");
}

/** The effort levels that these slugs can run. */
export function agyLevelsOf(slugs: readonly string[]): EffortLevel[] {
  return FULL_LADDERS.agy.filter((level) => slugs.some((slug) => slug.endsWith(endingFor(level))));
}

/** `liveSlugs` are those of the model's family that agy itself has listed; none before it was asked. */
export function agySlugAmong(liveSlugs: readonly string[], model: string, effort: string): string {
  const family = agyFamilyOf(model);
  if (!family) return "";
  const word = effort.toLowerCase();
  const wanted = isEffortLevel(word) ? word : "medium";
  const [first] = liveSlugs;
  if (!first) return family + endingFor(wanted);
  if (!effort && liveSlugs.includes(model)) return model;

  const level = nearestEffort(wanted, agyLevelsOf(liveSlugs));
  return liveSlugs.find((slug) => level && slug.endsWith(endingFor(level))) ?? first;
}

function endingFor(level: EffortLevel): string {
  if (level === "none" || level === "minimal") return "-medium";
  return level === "low" || level === "medium" ? `-${level}` : "-high";
}
