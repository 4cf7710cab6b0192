/**
 * Which Claude models are offered: those of the list in use, and of those that Claude reports the user's own,
 * or all where the admin allows it.
 */
import { capitalised } from "../../../../common/rules/capitalised.ts";
import type { ModelRow } from "../built-in-models.ts";
import type { Offer } from "../offer-tables.ts";
import type { ClaudeCliModel } from "./claude-answers.ts";

export interface ClaudeSources {
  /** The admin's, or the built-in one. */
  listed: readonly ModelRow[];
  reported: readonly ClaudeCliModel[];
  offer: Offer;
  /** Whether the user's own Claude ran a model. */
  verdicts: ReadonlyMap<string, boolean>;
}

const LONG_LABEL = /\s*\(1M\)\s*$/i;

export function claudeRows(sources: ClaudeSources): ModelRow[] {
  const { listed, verdicts } = sources;
  const reported = discovered(sources);
  // Claude doesn't list the long forms, such as "claude-opus-5[1m]". One that was seen to run comes back
  // beside its plain model.
  const longForms = [...verdicts].flatMap(([model, ran]) => {
    if (!ran || model === withoutContext(model)) return [];
    const name = (listed.find((row) => row.model === model)?.label ?? nameFromId(model)).replace(
      LONG_LABEL,
      "",
    );
    const plain = reported.find(({ label }) => label === name);
    return plain ? { ...plain, model, label: `${name} (1M)` } : [];
  });
  const shown = listed.flatMap((row) => shownFor(row, sources) ?? []);
  return distinct([...reported, ...longForms, ...shown]).filter((row) => !isBlocked(row, sources));
}

/** The rows that a probe decides on, each with the plain model that may stand in for a long form. */
export function checkedRows(
  sources: ClaudeSources,
): { row: ModelRow; fallback?: ModelRow; isShown: boolean }[] {
  const reported = discovered(sources).map(({ model }) => model);
  const needsProbe = (row: ModelRow) =>
    row.checkFirst === true && !reported.includes(row.model) && !isBlocked(row, sources);
  return sources.listed.filter(needsProbe).map((row) => ({
    row,
    fallback: plainFallback(row, sources).find(needsProbe),
    isShown: shownFor(row, sources) !== undefined,
  }));
}

/** "claude-opus-4-8[1m]" reads "Opus 4.8". */
export function nameFromId(model: string): string {
  const [family = "", ...rest] = withoutContext(model)
    .replace(/^claude-/i, "")
    .split("-");
  const version = rest.filter((piece) => /^\d+$/.test(piece)).join(".");
  return `${capitalised(family)} ${version}`.trim() || model;
}

function discovered({ reported, offer }: ClaudeSources): ModelRow[] {
  return reported
    .filter(({ value, isCustom }) => value !== "default" && (offer.auto || isCustom))
    .map(({ value, displayName, effortLevels, fast }) => ({
      model: value,
      label: displayName,
      effortLevels: effortLevels.length > 0 ? [...effortLevels, "ultracode"] : [],
      fast,
    }));
}

function shownFor(row: ModelRow, sources: ClaudeSources): ModelRow | undefined {
  if (!row.checkFirst) return row;
  return [row, ...plainFallback(row, sources)].find(({ model }) => sources.verdicts.get(model));
}

/** The plain model that may stand in for a long form: one row, or none. */
function plainFallback(row: ModelRow, { listed }: ClaudeSources): ModelRow[] {
  const model = withoutContext(row.model);
  if (listed.some((other) => other.model === model)) return [];
  return [{ ...row, model, label: row.label?.replace(LONG_LABEL, "").trim() }];
}

function isBlocked({ model }: ModelRow, { offer }: ClaudeSources): boolean {
  return offer.blocked.some((blocked) => withoutContext(blocked) === withoutContext(model));
}

function withoutContext(model: string): string {
  return model.replace(/\[1m\]$/, "");
}

function distinct(rows: ModelRow[]): ModelRow[] {
  return rows.filter((row, at) => rows.findIndex(({ model }) => model === row.model) === at);
}
