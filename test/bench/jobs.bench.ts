/** What chats cost the app while each of them waits for a job. */
import { existsSync } from "node:fs";
import { setTimeout } from "node:timers/promises";
import { withComputer } from "../app.ts";
import { makeProject, newChat, visitAgents, WORKING_LINE } from "../journeys/visitor.ts";
import type { Figure } from "./figures.ts";
import { processorShare } from "./processor-time.ts";

const CHATS = 20;
const LIMIT_PERCENT = 2;
const SETTLE_MS = 15_000;
const WATCH_MS = 20_000;
const WHAT = `What ${CHATS} chats add while each waits for a job`;

export async function measure(): Promise<Figure[]> {
  if (!existsSync("/proc/self/stat"))
    return [{ what: WHAT, measured: "not measured", against: "needs Linux" }];
  return withComputer(async (computer) => {
    const open = await computer.open();
    const visitor = await visitAgents(open);
    await makeProject(open, visitor, "shop");
    await setTimeout(SETTLE_MS);
    const idle = await processorShare(computer.dataDir, WATCH_MS);
    const turn = [{ shell: "tamsel-job start --key build --command 'sleep 600' --verify true | cut -c1-14" }];
    computer.stage.play({ claude: { turns: Array.from({ length: CHATS }, () => turn) } });
    try {
      for (let chat = 0; chat < CHATS; chat++) {
        await newChat(visitor);
        await visitor.fill("Build it");
        await visitor.reads(WORKING_LINE, "Running: build");
      }
      await setTimeout(SETTLE_MS);
      const { main, browser } = await processorShare(computer.dataDir, WATCH_MS);
      const without = idle.main + idle.browser;
      const added = main + browser - without;
      return [
        {
          what: WHAT,
          measured: `${added.toFixed(1)} % of a core`,
          against: `under ${LIMIT_PERCENT} %; ${(main + browser).toFixed(1)} % with them (main process ${main.toFixed(1)} %), ${without.toFixed(1)} % without`,
          holds: added < LIMIT_PERCENT,
        },
      ];
    } finally {
      open.app.jobs.stopRunning();
    }
  });
}
