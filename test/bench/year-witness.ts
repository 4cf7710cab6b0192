/** Runs in the place of the app's entry, works in a short and in a long chat, and prints what the user waits for. */
import { performance } from "node:perf_hooks";
import { setTimeout as sleep } from "node:timers/promises";
import { pathToFileURL } from "node:url";
import type { App } from "../../src/main/app/app.ts";
import type { Page } from "../../src/platform/desktop.ts";
import { clickAgents } from "./click-agents.ts";
import { firstWord } from "./first-word.ts";

export interface Work {
  /** From the click to the Agents view with its lists and the last chat. */
  filled: number;
  /** How long the main process worked right after a turn, for each turn in the short chat. */
  blocked: number[];
  /** The time to the first word, for each message in the long chat. */
  firstWord: number[];
  /** How many frames a second are drawn while the reader scrolls up the long chat. */
  frames: number;
}

export interface WorkPlace {
  shortId: string;
  longId: string;
}

const TURNS = 5;
/** After this time the app has also finished the work that follows a turn. */
const AFTER_TURN_MS = 2500;
const SCROLL_MS = 5000;
const PX_A_FRAME = 60;

const { shortId, longId }: WorkPlace = JSON.parse(process.env.YEAR_BENCH!);

const SCROLL_UP = `(async () => {
  const scroller = document.getElementById("agentChatScroll");
  const frame = () => new Promise(requestAnimationFrame);
  const began = performance.now();
  let frames = 0;
  for (; performance.now() - began < ${SCROLL_MS}; frames++) {
    scroller.scrollTop -= ${PX_A_FRAME};
    await frame();
  }
  return frames / ((performance.now() - began) / 1000);
})()`;

const main: { running: Promise<App> } = await import(pathToFileURL(process.argv[2]!).href);
const app = await main.running;
const page = await new Promise<Page>((resolve) => app.host.pages.onLoaded(resolve));
const { clicked, filled } = await clickAgents(page);

let endedAt = performance.eventLoopUtilization();
app.chats.onChatEvent(({ kind }) => {
  if (kind === "turn-end") endedAt = performance.eventLoopUtilization();
});

const blocked: number[] = [];
await page.run(`tamselOpenAgentChat("${shortId}")`);
for (let turn = 0; turn <= TURNS; turn++) {
  await firstWord(page);
  await sleep(AFTER_TURN_MS);
  blocked.push(performance.eventLoopUtilization(endedAt).active);
}

const firstWords: number[] = [];
await page.run(`tamselOpenAgentChat("${longId}")`);
for (let turn = 0; turn <= TURNS; turn++) {
  firstWords.push(await firstWord(page));
  await sleep(AFTER_TURN_MS / 2);
}
const frames = (await page.run(SCROLL_UP)) as number;

// The first turn in each chat is left out, since it starts the agent.
const work: Work = {
  filled: filled - clicked,
  blocked: blocked.slice(1),
  firstWord: firstWords.slice(1),
  frames,
};
console.log(`measured ${JSON.stringify(work)}`);
app.quit.quitWithoutAsking();
