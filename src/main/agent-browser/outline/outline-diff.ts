/** At this share of the new outline's lines, the changes are no shorter to read than the outline. */
const MOST_CHANGED = 0.6;
/** With more changes than this it counts as another page, however long both outlines are. */
const MOST_CHANGES = 360;

interface Change {
  text: string;
  isNew: boolean;
  /** How many old and new lines stand before it. */
  old: number;
  now: number;
}

/** The lines that went and came, in the page's order. Null when the whole outline is the better answer. */
export function outlineDiff(before: string[] | null, after: string[]): string[] | null {
  if (!before?.length) return null;
  const most = Math.min(MOST_CHANGES, Math.ceil(after.length * MOST_CHANGED) - 1);
  const changes = shortestWay(before, after, most);
  if (!changes) return null;

  // Where lines were replaced, the new ones come first.
  const lines: string[] = [];
  for (let start = 0, end = 0; start < changes.length; start = end) {
    while (end < changes.length && follows(changes[end], changes[end - 1], end === start)) end++;
    const group = changes.slice(start, end);
    for (const isNew of [true, false])
      for (const { text } of group.filter((change) => change.isNew === isNew))
        lines.push(`${isNew ? "+" : "-"} ${text.trimStart()}`);
  }
  return lines;
}

/** Whether no unchanged line lies between the two changes. */
function follows(change: Change | undefined, last: Change | undefined, isFirst: boolean): boolean {
  if (isFirst || !change || !last) return true;
  return change.old + change.now === last.old + last.now + 1;
}

/**
 * The fewest changes that turn one list into the other, or null for more than `most`. For each number of changes it
 * keeps how far one can get on each diagonal (old lines less new ones), so two long pages that differ little cost little.
 */
function shortestWay(before: string[], after: string[], most: number): Change[] | null {
  const reached: Int32Array[] = [];
  let ends: Int32Array = new Int32Array(2 * most + 3);
  const at = (diagonal: number) => diagonal + most + 1;
  const comesByNew = (diagonal: number, count: number) =>
    diagonal === -count || (diagonal !== count && ends[at(diagonal - 1)]! < ends[at(diagonal + 1)]!);

  for (let count = 0; count <= most; count++) {
    reached.push(ends.slice());
    for (let diagonal = -count; diagonal <= count; diagonal += 2) {
      let old = comesByNew(diagonal, count) ? ends[at(diagonal + 1)]! : ends[at(diagonal - 1)]! + 1;
      while (old < before.length && old - diagonal < after.length && before[old] === after[old - diagonal])
        old++;
      ends[at(diagonal)] = old;
      if (old >= before.length && old - diagonal >= after.length) return wayBack(count);
    }
  }
  return null;

  function wayBack(count: number): Change[] {
    const changes: Change[] = [];
    let diagonal = before.length - after.length;
    for (; count > 0; count--) {
      ends = reached[count]!;
      const isNew = comesByNew(diagonal, count);
      diagonal += isNew ? 1 : -1;
      const old = ends[at(diagonal)]!;
      const now = old - diagonal;
      changes.unshift({ text: isNew ? after[now]! : before[old]!, isNew, old, now });
    }
    return changes;
  }
}
