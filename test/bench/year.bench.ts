/**
 * Compares a computer after a year of work with a new one. Each thing that a user waits for may take half as
 * long again.
 */
import { text } from "node:stream/consumers";
import { systemClock, within } from "../../src/main/base/clock.ts";
import { type Computer, withComputer } from "../app.ts";
import { bundleWitness } from "./bundle-witness.ts";
import { type Figure, ms, percentile } from "./figures.ts";
import { type Amount, ANSWER, leaveWork } from "./leave-work.ts";
import type { Work, WorkPlace } from "./year-witness.ts";

const YEAR = { projects: 60, chatsEach: 50, longChats: 5, longTurns: 2000 };
/** The new computer has one longer chat, just long enough to scroll in it for a while. */
const FRESH = { projects: 1, chatsEach: 2, longChats: 1, longTurns: 60 };
const ROUNDS = 3;
const LIMIT = 1.5;
const PATIENCE_MS = 120_000;

export function measure(): Promise<Figure[]> {
  return withComputer((fresh) => withComputer((year) => compare(fresh, year)));
}

async function compare(fresh: Computer, year: Computer): Promise<Figure[]> {
  const work = async (computer: Computer, amount: Amount) => {
    computer.stage.play({ claude: { replies: { "go on": [{ run: "npm test" }, { say: ANSWER }] } } });
    const place = leaveWork(computer, amount);
    const witness = await bundleWitness(computer, "year-witness");
    return () => workOnce(computer, witness, place);
  };
  const [workFresh, workAfterYear] = [await work(fresh, FRESH), await work(year, YEAR)];
  const rounds: { fresh: Work; year: Work }[] = [];
  for (let round = 0; round <= ROUNDS; round++)
    rounds.push({ fresh: await workFresh(), year: await workAfterYear() });

  // The first round is left out. It fills the caches, as only the first start on a computer does.
  const usual = (side: "fresh" | "year", figure: (work: Work) => number | number[]) =>
    percentile(
      rounds.slice(1).flatMap((round) => figure(round[side])),
      0.5,
    );
  const row = (what: string, figure: (work: Work) => number | number[]): Figure => {
    const [before, after] = [usual("fresh", figure), usual("year", figure)];
    return {
      what,
      measured: ms(after),
      against: `${(after / before).toFixed(2)} x a new computer (${ms(before)}), at most ${LIMIT}`,
      holds: after <= before * LIMIT,
    };
  };
  const [smooth, frames] = [usual("fresh", (work) => work.frames), usual("year", (work) => work.frames)];
  return [
    row("main process at work after a turn", ({ blocked }) => blocked),
    row("click to the filled Agents view", ({ filled }) => filled),
    row(`first word in a chat of ${YEAR.longTurns.toLocaleString("en-US")} turns`, (work) => work.firstWord),
    {
      what: "scrolling up that chat",
      measured: `${frames.toFixed(0)} frames/s`,
      against: `a new computer: ${smooth.toFixed(0)}, at most ${LIMIT} times as many`,
      holds: frames * LIMIT >= smooth,
    },
  ];
}

async function workOnce(computer: Computer, witness: string, place: WorkPlace): Promise<Work> {
  const app = computer.spawn({ YEAR_BENCH: JSON.stringify(place) }, witness);
  const said = /^measured (.*)/m.exec(await within(systemClock, PATIENCE_MS, text(app.stdout!), ""));
  if (!said) throw new Error(`The work was never done:\n${computer.log()}`);
  return JSON.parse(said[1]!);
}
