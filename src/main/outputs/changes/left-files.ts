/**
 * How the files were when an errand's work was left to itself in the background. What is written from then on belongs to
 * the turn that tells of it, however many other turns come between.
 */
import type { Errand, Turn, Turns } from "../../turns/index.ts";
import type { TurnSnapshot } from "./collect.ts";
import type { WorktreeSnapshot } from "./snapshot.ts";

export function createLeftFiles({ work }: Pick<Turns, "work">) {
  const left = new WeakMap<Errand, Promise<TurnSnapshot | null>>();

  function workOf(chatId: string) {
    return work.of(chatId).filter(({ kind }) => kind !== "review");
  }

  /**
   * What a turn tells of by its end: what it reports on, and what has ended while it ran, since a CLI gives its agent such
   * news at once.
   */
  function toldBy({ address: { chatId }, tellsOf }: Turn): Errand[] {
    const works = workOf(chatId);
    const hasEnded = (errand: Errand) => {
      const own = works.filter((one) => one.errands.includes(errand));
      return (
        own.some(({ ending }) => ending) && own.every(({ ending, kind }) => ending || kind === "command")
      );
    };
    const others = new Set(works.flatMap((one) => one.errands));
    return [...tellsOf, ...[...others].filter((errand) => !tellsOf.includes(errand) && hasEnded(errand))];
  }

  return {
    toldBy,

    /** The oldest state in which one of the errands was left. Null when none was. */
    async of(errands: readonly Errand[]): Promise<TurnSnapshot | null> {
      const found = await Promise.all(errands.map((errand) => left.get(errand)));
      const states = found.filter((state) => state !== undefined && state !== null);
      return states.sort((one, other) => one.at - other.at)[0] ?? null;
    },

    /**
     * Called at a turn's end, when its background work is left to itself. `before` is how the turn found the
     * files. It is null when nobody records the turn's own changes, which then count as the background
     * work's. Resolves when all files were read.
     */
    async leave(
      turn: Turn,
      before: Promise<TurnSnapshot | null>,
      readNow: () => Promise<TurnSnapshot | null>,
    ): Promise<void> {
      const out = new Set(workOf(turn.address.chatId).flatMap(({ errands }) => errands));
      const told = toldBy(turn);
      for (const errand of told) left.delete(errand);
      if (out.size === 0) return;
      const now = readNow().catch(() => null);
      for (const errand of out) {
        const kept = left.get(errand);
        left.set(errand, kept ? withoutTurn(kept, before, now) : now);
      }
      await now;
    },
  };
}

/** The state that was kept, but with the files that only the turn has changed as the turn left them. */
async function withoutTurn(...states: Promise<TurnSnapshot | null>[]): Promise<TurnSnapshot | null> {
  const [kept, before, after] = await Promise.all(states);
  if (!kept || !before || !after) return kept ?? after ?? null;
  const repos = new Map(kept.repos);
  for (const [path, state] of kept.repos) {
    const [found, leaves] = [before.repos.get(path), after.repos.get(path)];
    if (state && found && leaves) repos.set(path, withOwnFiles(state, found, leaves));
  }
  return { ...kept, repos };
}

function withOwnFiles(
  kept: WorktreeSnapshot,
  before: WorktreeSnapshot,
  after: WorktreeSnapshot,
): WorktreeSnapshot {
  // After a commit, a file without an entry may have changed.
  if (kept.head !== before.head || kept.head !== after.head) return kept;
  const files = new Map(kept.files);
  for (const path of new Set([...before.files.keys(), ...after.files.keys()])) {
    const [was, is] = [before.files.get(path), after.files.get(path)];
    if (was?.hash === is?.hash || was?.hash !== kept.files.get(path)?.hash) continue;
    if (is) files.set(path, is);
    else files.delete(path);
  }
  return { head: kept.head, files };
}
