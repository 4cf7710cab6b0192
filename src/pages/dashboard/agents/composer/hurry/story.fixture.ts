/** What happens in one play: a list of acts. Each has a seed of its own, so it stays the same when others are left out. */
import { seededRandom } from "../../../../../../test/random.ts";

export type Chance = ReturnType<typeof seededRandom>;

export interface Step {
  act: string;
  /** Decides what the act leaves open, and how late the main process answers until the next one. */
  seed: number;
  /** The time until the next act. */
  pauseMs: number;
}

/** Nobody does one thing after another in less time. */
export const QUICKEST_HAND_MS = 50;

/** Half of the acts are `usual` ones. */
export function storyOf(seed: number, acts: readonly string[], usual: readonly string[]): Step[] {
  const { below, pick } = seededRandom(seed);
  return Array.from({ length: 8 + below(10) }, () => ({
    act: pick(below(2) === 0 ? usual : acts),
    seed: below(2 ** 31),
    // A busy page deals with several keys in one go. The mouse takes its time in any case.
    pauseMs: below(3) === 0 ? 0 : QUICKEST_HAND_MS + below(200),
  }));
}
