/** What the app holds and does while nobody uses it, against a browser window with one word in it. */
import { existsSync } from "node:fs";
import { setTimeout } from "node:timers/promises";
import { withComputer } from "../app.ts";
import { openBareWindow } from "./bare-window.ts";
import type { Figure } from "./figures.ts";
import { leaveAChat } from "./leave-a-chat.ts";
import { memoryOf, processorShareOf } from "./processor-time.ts";

const MEMORY_LIMIT = 2;
const PROCESSOR_LIMIT_POINTS = 2;
/** The browser tidies up after its start, and the app does what the start should not wait for. */
const SETTLE_MS = 30_000;
const WATCH_MS = 20_000;

export async function measure(): Promise<Figure[]> {
  if (!existsSync("/proc/self/smaps_rollup"))
    return [{ what: "memory at rest", measured: "not measured", against: "needs Linux" }];

  return withComputer(async (computer) => {
    await leaveAChat(computer);
    const bareWindow = await openBareWindow(computer);
    const bare = await cost(bareWindow.processId);
    await bareWindow.close();
    const app = await cost(computer.spawn().pid!);
    return [
      {
        what: "memory at rest",
        measured: `${app.memory.toFixed(0)} MB`,
        against: `${(app.memory / bare.memory).toFixed(2)} x a bare browser window (${bare.memory.toFixed(0)} MB), at most ${MEMORY_LIMIT}`,
        holds: app.memory <= bare.memory * MEMORY_LIMIT,
      },
      {
        what: "processor time at rest",
        measured: `${app.processor.toFixed(1)} % of a core`,
        against: `a bare browser window takes ${bare.processor.toFixed(1)} %, and the app at most ${PROCESSOR_LIMIT_POINTS} more`,
        holds: app.processor <= bare.processor + PROCESSOR_LIMIT_POINTS,
      },
    ];
  });
}

/** The backend program is not the app's own, and here a stand-in plays it. */
const isOurs = ({ line }: { line: string }) => !line.includes("stand-ins");

async function cost(processId: number) {
  await setTimeout(SETTLE_MS);
  const processor = await processorShareOf(processId, WATCH_MS, isOurs);
  return { memory: memoryOf(processId, isOurs), processor };
}
