/** With `TAMSEL_HEADLESS=0` the windows are real ones, on this computer's display. */
import { cpSync, symlinkSync, writeFileSync } from "node:fs";
import { join, relative } from "node:path";
import { text } from "node:stream/consumers";
import { BUILD } from "../../scripts/build.ts";
import { systemClock, within } from "../../src/main/base/clock.ts";
import { type Computer, withComputer } from "../app.ts";
import { display, openBareWindow } from "./bare-window.ts";
import { bundleWitness } from "./bundle-witness.ts";
import type { Moments } from "./click-agents.ts";
import { type Figure, ms, percentile } from "./figures.ts";
import { leaveAChat } from "./leave-a-chat.ts";

const ROUNDS = 9;
/**
 * How many times as long the start may take as with an empty page for a dashboard, and as that of a bare
 * browser window.
 */
const [PAGE_LIMIT, LIMIT] = [1.25, 1.85];
const PATIENCE_MS = 30_000;

type Round = Moments & { bare: number; empty: number };

const now = () => performance.timeOrigin + performance.now();

export function measure(): Promise<Figure[]> {
  return withComputer(async (computer) => {
    await leaveAChat(computer);
    const witness = await bundleWitness(computer, "start-witness");
    const emptyApp = copyWithEmptyPage(computer);
    const rounds: Round[] = [];
    for (let round = 0; round <= ROUNDS; round++) {
      const begun = now();
      const window = await openBareWindow(computer);
      const bare = window.paintedAt - begun;
      await window.close();
      const { clicked: empty } = await start(computer, witness, { EMPTY_APP: emptyApp });
      rounds.push({ bare, empty, ...(await start(computer, witness)) });
    }
    // The first round is left out. It fills the caches, as only the first start on a computer does.
    const usual = (figure: (round: Round) => number) => percentile(rounds.slice(1).map(figure), 0.5);
    // Each start is compared with those just before it, since the computer was equally busy then.
    const ratio = (moment: keyof Round, base: keyof Round) => usual((round) => round[moment] / round[base]);
    const times = (moment: keyof Round, base: keyof Round, name: string) =>
      `${ratio(moment, base).toFixed(2)} x ${name} (${ms(usual((round) => round[base]))})`;
    const againstBare = (moment: keyof Round) => times(moment, "bare", "a bare browser window");
    return [
      {
        what: "start to a painted dashboard that takes a click",
        measured: ms(usual(({ clicked }) => clicked)),
        against: `${times("clicked", "empty", "an empty page in its place")}, at most ${PAGE_LIMIT}; ${againstBare("clicked")}, at most ${LIMIT}`,
        holds: ratio("clicked", "empty") <= PAGE_LIMIT && ratio("clicked", "bare") <= LIMIT,
      },
      {
        what: "start to the Agents view with its lists and last chat",
        measured: ms(usual(({ filled }) => filled)),
        against: againstBare("filled"),
      },
    ];
  });
}

/** A copy of the app whose dashboard is one button: the quickest start that the host allows. Returns its entry. */
function copyWithEmptyPage({ home }: Computer): string {
  const root = join(home, "empty-app");
  const folder = join(root, "build");
  cpSync(BUILD, folder, {
    recursive: true,
    filter: (path) => !/^(runs|compiled)|\.map$/.test(relative(BUILD, path)),
  });
  for (const name of ["package.json", "node_modules"])
    symlinkSync(join(import.meta.dirname, "../..", name), join(root, name));
  writeFileSync(
    join(folder, "pages/dashboard/dashboard.html"),
    '<!doctype html><nav class="rail"><button data-view="agents">Agents</button></nav>',
  );
  return join(folder, "main.js");
}

/** Starts the app. The times count from before it has a process. */
async function start(computer: Computer, witness: string, env = {}): Promise<Moments> {
  const begun = now();
  const app = computer.spawn({ ...env, TAMSEL_HEADLESS: display ? "0" : "1" }, witness);
  const said = /^moments (.*)/m.exec(await within(systemClock, PATIENCE_MS, text(app.stdout!), ""));
  if (!said) throw new Error(`The app never showed its last chat:\n${computer.log()}`);
  const { clicked, filled }: Moments = JSON.parse(said[1]!);
  return { clicked: clicked - begun, filled: filled - begun };
}
