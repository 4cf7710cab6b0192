/** Sorts a graph's boxes into ranks, and finds each one's place across its rank. */

const LANE = 10;
const LANE_GAP = 14;
const SWEEPS = 8;

/** From one box to another, by their indexes. */
export interface Join {
  from: number;
  to: number;
}

/** A box, or the room that an arrow takes in a rank that it only passes. */
export interface Item {
  rank: number;
  size: number;
  start: number;
  isLane: boolean;
  order: number;
  up: Item[];
  down: Item[];
}

type Side = "up" | "down";

/** The joins that neither return to their own box nor close a loop, as found by a walk in the written order. */
export function forwardJoins<Kind extends Join>(count: number, joins: Kind[]): Kind[] {
  const backward = new Set<Kind>();
  const reached = new Set<number>();
  const path = new Set<number>();
  const walk = (box: number) => {
    if (reached.has(box)) return;
    reached.add(box);
    path.add(box);
    for (const join of joins.filter(({ from }) => from === box)) {
      if (path.has(join.to)) backward.add(join);
      else walk(join.to);
    }
    path.delete(box);
  };
  for (let box = 0; box < count; box++) walk(box);
  return joins.filter((join) => !backward.has(join));
}

/** `items` are the boxes' own. `chains` has, for each join, every item from its source to its target. */
export function arrange(sizes: number[], forward: Join[], crossGap: number) {
  const known: number[] = [];
  const rankOf = (box: number): number => {
    known[box] ??= Math.max(0, ...forward.filter(({ to }) => to === box).map(({ from }) => rankOf(from) + 1));
    return known[box];
  };
  const ranks: Item[][] = [];
  const add = (rank: number, size: number, isLane: boolean): Item => {
    ranks[rank] ??= [];
    const item = { rank, size, isLane, start: 0, order: ranks[rank].length, up: [], down: [] };
    ranks[rank].push(item);
    return item;
  };

  const items = sizes.map((size, box) => add(rankOf(box), size, false));
  const chains = forward.map(({ from, to }) => {
    const chain = [items[from]!];
    for (let rank = rankOf(from) + 1; rank <= rankOf(to); rank++) {
      const item = rank < rankOf(to) ? add(rank, LANE, true) : items[to]!;
      item.up.push(chain.at(-1)!);
      chain.at(-1)!.down.push(item);
      chain.push(item);
    }
    return chain;
  });
  untangle(ranks);
  return { items, chains, crossEnd: spread(ranks, crossGap) };
}

export function centreOf({ start, size }: Item): number {
  return start + size / 2;
}

/** The ranks that have neighbours on this side, the nearest to it first. */
function sweep(ranks: Item[][], side: Side): Item[][] {
  return (side === "up" ? ranks : ranks.toReversed()).slice(1);
}

function untangle(ranks: Item[][]): void {
  for (let round = 0; round < SWEEPS; round++) {
    const side = round % 2 ? "down" : "up";
    for (const rank of sweep(ranks, side)) {
      const weights = rank.map((item) => mean(item[side].map(({ order }) => order)) ?? item.order);
      rank.sort((one, other) => weights[one.order]! - weights[other.order]!);
      for (const [order, item] of rank.entries()) item.order = order;
    }
  }
}

/** Returns where the widest rank ends. */
function spread(ranks: Item[][], crossGap: number): number {
  for (const rank of ranks) {
    place(rank, [], crossGap);
    shift(rank, -endOf(rank.at(-1)!) / 2);
  }
  for (const side of ["up", "down", "up", "down", "up", "down", "up"] as const) {
    for (const rank of sweep(ranks, side)) {
      const wishes = rank.map((item) => mean(item[side].map(centreOf)));
      place(rank, wishes, crossGap);
    }
  }
  const all = ranks.flat();
  shift(all, -Math.min(...all.map(({ start }) => start)));
  return Math.max(...all.map(endOf));
}

/** Each item goes as near to its wished centre as the one before allows, and then all share what was missed. */
function place(rank: Item[], wishes: (number | undefined)[], crossGap: number): void {
  const misses: number[] = [];
  for (const [index, item] of rank.entries()) {
    const [wish, before] = [wishes[index], rank[index - 1]];
    if (wish !== undefined) item.start = wish - item.size / 2;
    if (before)
      item.start = Math.max(item.start, endOf(before) + (before.isLane || item.isLane ? LANE_GAP : crossGap));
    if (wish !== undefined) misses.push(wish - centreOf(item));
  }
  shift(rank, mean(misses) ?? 0);
}

function shift(items: Item[], by: number): void {
  for (const item of items) item.start += by;
}

function endOf({ start, size }: Item): number {
  return start + size;
}

function mean(values: number[]): number | undefined {
  return values.length ? values.reduce((sum, value) => sum + value) / values.length : undefined;
}
