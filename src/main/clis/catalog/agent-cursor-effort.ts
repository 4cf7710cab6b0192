/** Cursor lists one model for each effort: `gpt-5.6-sol-medium-fast` is the medium one of `gpt-5.6-sol-fast`. */

import type { ModelChoice } from "../../../common/contract/records/clis.ts";
import { type EffortLevel, effortRank, isEffortLevel } from "../../../common/rules/clis/effort-levels.ts";
import { oneLine } from "../../../common/rules/one-line.ts";
import type { ModelRow } from "./built-in-models.ts";
import { bareChoice } from "./choice-builders.ts";

const VARIANT = /^(.+?)-(extra-high|xhigh|none|minimal|low|medium|high|max|ultra)((?:-fast|-thinking)*)$/;
const EFFORT_WORDS = /\b(Extra High|Xhigh|None|Minimal|Low|Medium|High|Max|Ultra)\b/gi;

/** Every row stays a choice of its own. Those of one family share a ladder and differ in where it starts. */
export function cursorChoices(rows: readonly ModelRow[]): ModelChoice[] {
  const variants = rows.flatMap(({ model }) => variantOf(model) ?? []);
  return rows.map((row) => {
    const bare = bareChoice("cursor", row);
    const own = variantOf(row.model);
    const family = variants.filter((variant) => variant.family === own?.family);
    return {
      ...row,
      ...bare,
      selectedLabel: own ? oneLine(bare.label.replaceAll(EFFORT_WORDS, "")) : bare.label,
      effortLevels: [...new Set(family.map(({ effort }) => effort))].sort(
        (a, b) => effortRank(a) - effortRank(b),
      ),
      defaultEffort: own?.effort ?? "",
      effortModels: Object.fromEntries(family.map(({ effort, model }) => [effort, model])),
    };
  });
}

/** The model id that runs a choice at an effort. Throws, with words for the user, when the family has lost it. */
export function modelFor(choice: ModelChoice, effort = ""): string {
  if (!effort) return choice.model;
  const listed = isEffortLevel(effort) && choice.effortModels?.[effort];
  if (listed) return listed;
  if (effort === variantOf(choice.model)?.effort) return choice.model;
  throw new Error(
    "Cursor no longer offers that effort for this model. Refresh the model list and choose an available level.",
  );
}

function variantOf(model: string): { model: string; family: string; effort: EffortLevel } | null {
  const [, prefix, word, suffixes] = VARIANT.exec(model) ?? [];
  const effort = word === "extra-high" ? "xhigh" : word;
  return isEffortLevel(effort) ? { model, family: `${prefix}${suffixes}`, effort } : null;
}
