/** At this share of the new outline's lines, the changes are no shorter to read than the outline. */
const MOST_CHANGED = 0.6;

/** The lines that went and came, in the page's order. Null when the whole outline is the better answer. */
export function outlineDiff(before: string[] | null, after: string[]): string[] | null {
  if (!before?.length) return null;
  const columns = after.length + 1;
  /** The length of the longest run of lines that both have in this order, from each pair of places on. */
  const common = new Uint16Array((before.length + 1) * columns);
  const at = (old: number, now: number) => common[old * columns + now]!;
  for (let old = before.length - 1; old >= 0; old--)
    for (let now = after.length - 1; now >= 0; now--)
      common[old * columns + now] =
        before[old] === after[now] ? at(old + 1, now + 1) + 1 : Math.max(at(old + 1, now), at(old, now + 1));

  const changes: string[] = [];
  for (let old = 0, now = 0; old < before.length || now < after.length; ) {
    if (old < before.length && before[old] === after[now]) {
      old++;
      now++;
    } else if (now < after.length && (old === before.length || at(old, now + 1) >= at(old + 1, now)))
      changes.push(`+ ${after[now++]!.trimStart()}`);
    else changes.push(`- ${before[old++]!.trimStart()}`);
  }
  return changes.length >= after.length * MOST_CHANGED ? null : changes;
}
