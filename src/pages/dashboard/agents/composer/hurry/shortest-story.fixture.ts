/** Leaves acts out of a story that fails, as long as the rest still fails. */
import { type Outcome, play } from "./play.fixture.ts";
import type { Step } from "./story.fixture.ts";

/** The page draws in its own time, so a story may fail in one try and not in the next. */
const TRIES = 3;

export async function shortestStory(story: readonly Step[], outcome: Outcome): Promise<Outcome> {
  let [steps, found] = [[...story], outcome];
  for (let size = Math.ceil(steps.length / 2); size > 0; size = size > 1 ? Math.ceil(size / 2) : 0)
    for (let at = 0; at < steps.length; ) {
      const fewer = steps.toSpliced(at, size);
      const failure = await failureOf(fewer);
      if (failure) [steps, found] = [fewer, failure];
      else at += size;
    }
  return found;
}

async function failureOf(story: readonly Step[]): Promise<Outcome | undefined> {
  for (let tries = 0; tries < TRIES; tries++) {
    const outcome = await play(story);
    if (outcome.faults.length > 0) return outcome;
  }
  return undefined;
}
