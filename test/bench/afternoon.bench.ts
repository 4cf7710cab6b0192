/** Hours of use on a turned clock, with thousands of messages: what is left over afterwards? */
import { execFileSync } from "node:child_process";
import { globSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import type { Clock } from "../../src/base/clock.ts";
import type { Action } from "../../stand-ins/agent-cli/script.ts";
import { withComputer } from "../app.ts";
import { makeProject, newChat, savedChat, type Visitor, visitAgents } from "../journeys/visitor.ts";
import type { Figure } from "./figures.ts";

const HOURS = 5;
const CHATS = 6;
/** Each chat is worked in twice an hour, and left alone long enough in between for its agent to be ended. */
const SITTINGS_AN_HOUR = 2;
const TURNS_A_SITTING = 10;
const MB = 1024 * 1024;
/** The chats' own words stay in the store's cache and grow by this much at most. */
const FLAT_MB = 3;

const TURN: Action[] = [
  { think: "Let me look at that." },
  { run: "npm test" },
  { tool: "Read", input: { file_path: "src/cart.ts" } },
  { say: "The total is **right** now.\n\n```ts\nconst total = sum(lines);\n```\n\n- one\n- two" },
];
const MESSAGES_A_TURN = TURN.length + 2;

export function measure(): Promise<Figure[]> {
  return withComputer(async (computer) => {
    const before = descendants();
    const clock = hastenedClock();
    const open = await computer.open({ clock });
    computer.stage.play({ claude: { replies: { "go on": TURN } } });
    const visitor = await visitAgents(open);
    const folder = await makeProject(open, visitor, "shop");
    const chats: string[] = [];
    for (let chat = 0; chat < CHATS; chat++) chats.push(await newChat(visitor));

    const hours = [];
    for (let hour = 0; hour < HOURS; hour++) {
      for (let sitting = 0; sitting < SITTINGS_AN_HOUR; sitting++) {
        for (const chatId of chats) await work(visitor, chatId);
        await clock.skip(3_600_000 / SITTINGS_AN_HOUR);
      }
      hours.push(await memory(visitor));
    }
    const resting = descendants().filter((line) => line.includes("claude"));
    await open.quit();

    const strays = descendants().filter((line) => !before.includes(line));
    const files = [computer.dataDir, join(folder, ".tamsel")].flatMap((top) =>
      globSync(join(top, "**/*.{json,tmp}"), { exclude: (path) => path.includes("browser") }),
    );
    const unreadable = files.filter((file) => !isJson(file));
    const saved = chats.reduce((sum, chatId) => sum + savedChat(folder, chatId).messages.length, 0);
    const sent = HOURS * SITTINGS_AN_HOUR * CHATS * TURNS_A_SITTING * MESSAGES_A_TURN;
    const errors = computer.log().match(/\[(error|fatal|pages)\]/g)?.length ?? 0;
    const [early, late] = [hours[1]!, hours.at(-1)!];
    const flat = (what: string, side: "main" | "page"): Figure => ({
      what: `memory of ${what} after ${HOURS} hours`,
      measured: `${late[side].toFixed(1)} MB`,
      against: `${(late[side] / early[side]).toFixed(2)} x that after 2 hours (${early[side].toFixed(1)} MB)`,
      holds: late[side] - early[side] <= FLAT_MB,
    });
    return [
      flat("the main process", "main"),
      flat("the dashboard", "page"),
      {
        what: "elements that the dashboard holds then",
        measured: String(late.nodes),
        against: `${(late.nodes / early.nodes).toFixed(2)} x those after 2 hours`,
        holds: late.nodes <= early.nodes * 1.1,
      },
      {
        what: "messages on disk after that afternoon",
        measured: String(saved),
        against: `of ${sent}; ${unreadable.length} of ${files.length} files unreadable, ${errors} errors logged`,
        holds: saved === sent && unreadable.length === 0 && errors === 0,
      },
      {
        what: "processes left after its quit",
        measured: String(strays.length),
        against: `none; agents still kept after half an hour's rest: ${resting.length}`,
        holds: strays.length === 0 && resting.length === 0,
      },
    ];
  });
}

/** Through the message box, but without a round trip for every key. */
async function work({ page }: Visitor, chatId: string): Promise<void> {
  await page.run(`(async () => {
    const frame = () => new Promise(requestAnimationFrame);
    await tamselOpenAgentChat("${chatId}");
    for (let turn = 0; turn < ${TURNS_A_SITTING}; turn++) {
      const { promise: ended, resolve } = Promise.withResolvers();
      const stop = zpAgent.onChatEvent((event) => event.kind === "turn-end" && resolve());
      document.getElementById("agentComposerInput").value = "go on";
      document.getElementById("agentComposer").requestSubmit();
      await ended;
      stop();
      await frame();
    }
  })()`);
}

async function memory({ page }: Visitor) {
  setFlagsFromString("--expose-gc");
  runInNewContext("gc")();
  await page.debugger.send("HeapProfiler.collectGarbage");
  const { usedSize } = (await page.debugger.send("Runtime.getHeapUsage")) as { usedSize: number };
  const { nodes } = (await page.debugger.send("Memory.getDOMCounters")) as { nodes: number };
  return { main: process.memoryUsage().heapUsed / MB, page: usedSize / MB, nodes };
}

/** Real time, which can also be skipped: a timer that falls due meanwhile runs, a repeating one once. */
function hastenedClock(): Clock & { skip(ms: number): Promise<void> } {
  const timers = new Set<{ at: number; run(): void }>();
  let skipped = 0;
  const now = () => Date.now() + skipped;
  const after = (ms: number, run: () => void) => {
    const cancel = () => {
      clearTimeout(real);
      timers.delete(timer);
    };
    const timer = { at: now() + ms, run: () => [cancel(), run()] };
    const real = setTimeout(timer.run, ms);
    timers.add(timer);
    return cancel;
  };
  return {
    now,
    after,
    every(ms, run) {
      const tick = () => {
        cancel = after(ms, tick);
        run();
      };
      let cancel = after(ms, tick);
      return () => cancel();
    },
    async skip(ms) {
      const pause = () => new Promise((resolve) => setTimeout(resolve, 500));
      // What is under way ends first, or it would seem to have timed out.
      await pause();
      skipped += ms;
      for (const timer of [...timers]) if (timers.has(timer) && timer.at <= now()) timer.run();
      await pause();
    },
  };
}

/** The living processes that this one started, or they in turn. */
function descendants(): string[] {
  const table = execFileSync("ps", ["-Ao", "pid=,ppid=,stat=,args="], { encoding: "utf8" });
  const rows = table.split("\n").map((row) => row.trim().split(/\s+/));
  const below = (parent: string): string[] =>
    rows
      .filter(([, ppid, state, program]) => ppid === parent && !state!.startsWith("Z") && program !== "ps")
      .flatMap(([pid, , , ...words]) => [`${pid} ${words.join(" ")}`, ...below(pid!)]);
  return below(String(process.pid));
}

function isJson(file: string): boolean {
  try {
    JSON.parse(readFileSync(file, "utf8"));
    return true;
  } catch {
    return false;
  }
}
