/**
 * A user in a hurry: does all that one can do with messages, in any order, while the main process is late with its
 * answers. Afterwards, each word and each file that the user hasn't taken out stands exactly once: in a message of the
 * chat that it was meant for, in that chat's queue, or in its box.
 *
 * `TAMSEL_SEED=1-10000 npm test -- in-a-hurry` plays that many other stories. One that fails is told in the fewest acts.
 */
import { seedsOr, test } from "../../../../../../test/pages/harness.ts";
import { ACTS, USUAL } from "./acts.fixture.ts";
import { play } from "./play.fixture.ts";
import { shortestStory } from "./shortest-story.fixture.ts";
import { storyOf } from "./story.fixture.ts";

/**
 * Some of these fail if a message doesn't wait for its picture or its log, if it goes without them once the user has
 * turned away, if words follow the user to another chat, if what was pasted for a new chat is lost, and if a refused
 * message is. A new act changes all stories: then put such faults in, and look for others that find them.
 */
const SEEDS = [12, 22, 24, 26, 40, 46, 64, 137, 232];

for (const seed of await seedsOr(SEEDS))
  test(`no word and no file is lost, doubled or misplaced by a user in a hurry (TAMSEL_SEED=${seed})`, async () => {
    const story = storyOf(seed, Object.keys(ACTS), USUAL);
    const outcome = await play(story);
    if (outcome.faults.length === 0) return;
    const { acts, faults } = await shortestStory(story, outcome);
    throw new Error(["", ...acts, ...faults.map((fault) => `=> ${fault}`)].join("\n"));
  });
