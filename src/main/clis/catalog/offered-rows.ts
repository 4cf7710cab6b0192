/** What the picker shows of a CLI's list. */
import { agyFamilyOf, agyLevelsOf } from "./agy-slugs.ts";
import type { ModelRow } from "./built-in-models.ts";
import type { Offer } from "./offer-tables.ts";

/** The user's own model comes first. An offered model that the CLI doesn't list gives no row. */
export function offeredRows(rows: readonly ModelRow[], offer: Offer): ModelRow[] {
  const models = offeredInOrder(
    rows.map(({ model }) => model),
    offer,
  );
  const offered = models.flatMap((model) => rows.find((row) => row.model === model) ?? []);
  return [...new Set([...rows.filter(({ isOwn }) => isOwn), ...offered])];
}

/** One row stands for a whole family: which of its slugs runs is the effort control's choice. */
export function offeredAgy(rows: readonly ModelRow[], offer: Offer, live: boolean): ModelRow[] {
  const found = live ? rows.map(({ model }) => agyFamilyOf(model)) : [];
  return offeredInOrder(found, offer).flatMap((family) => {
    const members = agyMembers(family, rows, offer);
    const withSlug = (slug: string) => members.find(({ model }) => model === slug);
    const standing = withSlug(`${family}-medium`) ?? withSlug(family) ?? members[0];
    if (!standing) return [];
    return {
      model: standing.model,
      label: standing.label?.replace(/\((low|medium|high)\)\s*$/i, "").trim() || family,
      // The built-in rows hold only medium slugs, which would leave a single effort level.
      effortLevels: live ? agyLevelsOf(members.map(({ model }) => model)) : undefined,
    };
  });
}

/** A family's rows, less the blocked ones. */
export function agyMembers(family: string, rows: readonly ModelRow[], { blocked }: Offer): ModelRow[] {
  if (blocked.includes(family)) return [];
  return rows.filter(({ model }) => agyFamilyOf(model) === family && !blocked.includes(model));
}

/** What the offer doesn't name comes first, so a newly released model leads the list. */
function offeredInOrder(found: string[], { offered, auto, blocked }: Offer): string[] {
  const others = auto ? found.filter((id) => !offered.includes(id)) : [];
  return [...new Set([...others, ...offered])].filter((id) => !blocked.includes(id));
}
