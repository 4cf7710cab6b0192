/** What the app costs while nothing happens. With `TAMSEL_HEADLESS=0` the window is a real one, on this computer's display. */
import { existsSync, readdirSync, readFileSync } from "node:fs";
import { setTimeout } from "node:timers/promises";
import { withComputer } from "../app.ts";
import { CONVERSATION, makeProject, newChat, visitAgents, WORKING_LINE } from "../journeys/visitor.ts";
import type { Figure } from "./figures.ts";

const LIMIT_PERCENT = 5;
/** Pulses go on for a while after the last news, and the browser tidies up after its start. */
const SETTLE_MS = 15_000;
const WATCH_MS = 20_000;
const MS_PER_TICK = 10;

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

/** The app's own processes count, and not those of the agent or the backend. */
async function watch(what: string, dataDir: string): Promise<Figure> {
  await setTimeout(SETTLE_MS);
  const browserBefore = browserTimes(dataDir);
  const mainBefore = process.cpuUsage();
  await setTimeout(WATCH_MS);
  const { user, system } = process.cpuUsage(mainBefore);
  let browserMs = 0;
  for (const [pid, ms] of browserTimes(dataDir)) browserMs += ms - (browserBefore.get(pid) ?? 0);

  const [main, browser] = [((user + system) / 1000 / WATCH_MS) * 100, (browserMs / WATCH_MS) * 100];
  return {
    what,
    measured: `${(main + browser).toFixed(1)} % of a core`,
    against: `under ${LIMIT_PERCENT} %; main process ${main.toFixed(1)} %, browser ${browser.toFixed(1)} %`,
    holds: main + browser < LIMIT_PERCENT,
  };
}

/** The processor time so far of the browser and of all that it started, by process id. */
function browserTimes(dataDir: string): Map<string, number> {
  const all = readdirSync("/proc").flatMap((pid) => (/^\d+$/.test(pid) ? (readProcess(pid) ?? []) : []));
  const family = all.filter(
    ({ parent, line }) => parent === String(process.pid) && line.includes(`--user-data-dir=${dataDir}`),
  );
  if (family.length === 0) throw new Error("The app's browser was not found.");
  for (const { pid } of family) family.push(...all.filter(({ parent }) => parent === pid));
  return new Map(family.map(({ pid, ms }) => [pid, ms]));
}

function readProcess(pid: string) {
  try {
    // The fields follow the program's name, which may hold spaces and brackets itself.
    const fields = readFileSync(`/proc/${pid}/stat`, "utf8").split(") ").at(-1)!.split(" ");
    const ms = (Number(fields[11]) + Number(fields[12])) * MS_PER_TICK;
    return { pid, parent: fields[1], ms, line: readFileSync(`/proc/${pid}/cmdline`, "utf8") };
  } catch {
    return null;
  }
}
