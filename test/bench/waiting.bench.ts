/** What the app costs while nothing happens. With `TAMSEL_HEADLESS=0` the window is a real one, on this computer's display. */
import { existsSync } from "node:fs";
import { setTimeout } from "node:timers/promises";
import { withComputer } from "../app.ts";
import { CONVERSATION, makeProject, newChat, visitAgents, WORKING_LINE } from "../journeys/visitor.ts";
import type { Figure } from "./figures.ts";
import { processorShare } from "./processor-time.ts";

const LIMIT_PERCENT = 5;
/** Pulses go on for a while after the last news, and the browser tidies up after its start. */
const SETTLE_MS = 15_000;
const WATCH_MS = 20_000;

export async function measure(): Promise<Figure[]> {
  if (!existsSync("/proc/self/stat"))
    return [{ what: "processor time while waiting", measured: "not measured", against: "needs Linux" }];

  const env = { TAMSEL_HEADLESS: process.env.TAMSEL_HEADLESS ?? "1" };
  return withComputer(
    async (computer) => {
      const open = await computer.open();
      const visitor = await visitAgents(open);
      await makeProject(open, visitor, "shop");
      computer.stage.play({
        claude: { turns: [[{ say: "Done." }], [{ run: "npm test", runsUntil: "never" }]] },
      });

      await newChat(visitor);
      await visitor.fill("Hello");
      await visitor.sees(`${CONVERSATION} .agent-turn-footer`);
      const idle = await watch("idle, with the caret in the message box", computer.dataDir);

      await visitor.fill("Run the tests");
      await visitor.reads(CONVERSATION, "npm test");
      await visitor.sees(WORKING_LINE);
      return [idle, await watch("an agent waits for a command, its chat on screen", computer.dataDir)];
    },
    { env },
  );
}

async function watch(what: string, dataDir: string): Promise<Figure> {
  await setTimeout(SETTLE_MS);
  const { main, browser } = await processorShare(dataDir, WATCH_MS);
  return {
    what,
    measured: `${(main + browser).toFixed(1)} % of a core`,
    against: `under ${LIMIT_PERCENT} %; main process ${main.toFixed(1)} %, browser ${browser.toFixed(1)} %`,
    holds: main + browser < LIMIT_PERCENT,
  };
}
