/** Hours of use on a turned clock, with thousands of messages: what is left over afterwards? */
import { execFileSync } from "node:child_process";
import { existsSync, globSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import type { Clock } from "../../src/main/base/clock.ts";
import type { Action } from "../../stand-ins/agent-cli/script.ts";
import { type Computer, withComputer } from "../app.ts";
import { made, repository } from "../git.ts";
import { openTab, webPageOf } from "../journeys/previewing.ts";
import { makeProject, newChat, savedChat, type Visitor, visitAgents } from "../journeys/visitor.ts";
import { until } from "../until.ts";
import type { Figure } from "./figures.ts";

const HOURS = 5;
const CHATS = 6;
/** Each chat is worked in twice an hour, and left alone long enough in between for its agent to be ended. */
const SITTINGS_AN_HOUR = 2;
const TURNS_A_SITTING = 10;
const MB = 1024 * 1024;
/** By how much the memory may grow: the store's cache keeps the chats' own words. */
const FLAT_MB = 3;

const SHELL = ".agent-shell-screen:not([hidden])";
const VERDICT = ".agent-review h3";

const TURN: Action[] = [
  { think: "Let me look at that." },
  { run: "npm test" },
  { tool: "Read", input: { file_path: "src/cart.ts" } },
  { say: "The total is **right** now.\n\n```ts\nconst total = sum(lines);\n```\n\n- one\n- two" },
];
/** The program that serves the project's page. The project's `launch.json` lists it. */
const SERVER = `require("node:http").createServer((_, response) =>
  response.setHeader("content-type", "text/html").end('<body style="background: lime">')
).listen(0, "127.0.0.1", function () { console.log("ready at http://localhost:" + this.address().port) })`;
const APPROVAL: Action[] = [{ say: JSON.stringify({ status: "APPROVED", summary: "Fine.", issues: [] }) }];
const MESSAGES_A_TURN = TURN.length + 2;

export function measure(): Promise<Figure[]> {
  return withComputer(afternoon, { agents: ["claude", "codex"] });
}

async function afternoon(computer: Computer): Promise<Figure[]> {
  const before = descendants();
  const clock = hastenedClock();
  const open = await computer.open({ clock });
  const folder = serveable(repository(join(computer.home, "code", "shop")));
  const replies = {
    "go on": TURN,
    "Build it": buildsAndWaits(folder),
    '"build"': [{ say: "It is built." }],
  };
  computer.stage.play({
    claude: { replies },
    codex: { reviews: Array.from({ length: HOURS }, () => APPROVAL) },
  });
  const visitor = await visitAgents(open);
  const atStart = descendants();
  await makeProject(open, visitor, "shop");
  const builder = await newChat(visitor);
  await haveReviewed(visitor);
  const chats: string[] = [];
  for (let chat = 0; chat < CHATS; chat++) chats.push(await newChat(visitor));

  const hours = [];
  for (let hour = 0; hour < HOURS; hour++) {
    await build(visitor, builder, hour);
    await lookAtPage(visitor);
    await useTerminal(visitor);
    for (let sitting = 0; sitting < SITTINGS_AN_HOUR; sitting++) {
      for (const chatId of chats) await work(visitor, chatId);
      await clock.skip(3_600_000 / SITTINGS_AN_HOUR);
    }
    computer.cloud.forgetCalls();
    hours.push(await held(visitor, clock));
  }
  // The preview's browser ends half a minute after its last tab. Its clock is the real one, which nobody
  // turns.
  const added = () => descendants().filter((line) => !(atStart.includes(line) || line.includes("--type=")));
  await until(() => added().length === 0).catch(() => {});
  const resting = added();
  await open.quit();

  // Two programs outlive the app. The one that watches over the agents ends after some idle seconds. The one
  // that starts programs ends with the app's process, which is this one.
  const left = () =>
    descendants().filter((line) => !(before.includes(line) || line.includes("run-apart-worker")));
  await until(() => left().length === 0).catch(() => {});
  const strays = left();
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
  const steady = (what: string, side: "nodes" | "listeners" | "files" | "timers"): Figure => ({
    what,
    measured: String(late[side]),
    against: `${early[side]} after 2 hours`,
    holds: late[side] <= early[side] * 1.1,
  });
  return [
    flat("the main process", "main"),
    flat("the dashboard", "page"),
    steady("elements that the dashboard holds then", "nodes"),
    steady("listeners in the dashboard", "listeners"),
    steady("files and sockets that the main process has open", "files"),
    steady("timers of the main process", "timers"),
    {
      what: "messages on disk after that afternoon",
      measured: String(saved),
      against: `of ${sent}; ${unreadable.length} of ${files.length} files unreadable, ${errors} errors logged`,
      holds: saved === sent && unreadable.length === 0 && errors === 0,
    },
    {
      what: "processes left after its quit",
      measured: String(strays.length),
      against: `none; added by the afternoon and there after half an hour's rest: ${resting.length}`,
      holds: strays.length === 0 && resting.length === 0,
    },
  ];
}

/** Sends messages through the message box, but without a round trip for every key. */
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

function serveable(folder: string): string {
  const configurations = [{ name: "web", runtimeExecutable: process.execPath, runtimeArgs: ["-e", SERVER] }];
  writeFileSync(join(made(folder, ".claude"), "launch.json"), JSON.stringify({ configurations }));
  return folder;
}

function buildsAndWaits(folder: string): Action[] {
  const job = "tamsel-job start --key build --verify true --command 'sleep 1; echo built'";
  return [{ shell: `date +%N > '${join(folder, "version.txt")}'; ${job} > /dev/null && echo Building.` }];
}

/** Has another agent review what the chat on screen changes. */
async function haveReviewed(visitor: Visitor): Promise<void> {
  await visitor.use("#agentModelBtn");
  await visitor.use('.agent-model-menu__tabs [data-value="reviewer"]');
  await visitor.use('[data-focus="review"]');
  await visitor.sees("#agentReviewerBtn:not([hidden])");
  await visitor.press("Escape");
}

/** A turn that changes a file, waits for its job, reports on it, and is reviewed. */
async function build(visitor: Visitor, chatId: string, before: number): Promise<void> {
  await visitor.page.run(`tamselOpenAgentChat("${chatId}")`);
  await visitor.press("Control+L");
  await visitor.fill("Build it");
  await until(async () => (await visitor.texts(VERDICT)).length > before, "the review");
}

async function lookAtPage(visitor: Visitor): Promise<void> {
  await openTab(visitor);
  await visitor.use("[aria-label='Start web']");
  await webPageOf(visitor).shows("010");
  await closeTabs(visitor, "#agentPreviewTabs");
  await openTab(visitor);
  await visitor.use("[aria-label='Stop web']");
  await visitor.sees("[aria-label='Start web']");
  await closeTabs(visitor, "#agentPreviewTabs");
}

async function useTerminal(visitor: Visitor): Promise<void> {
  await visitor.use("#agentCrumbTerminal");
  await visitor.sees(`${SHELL} textarea:focus`);
  await visitor.type("seq 2000; echo over$((6*7))\n");
  await visitor.reads(`${SHELL} .xterm-rows`, "over42");
  await closeTabs(visitor, "#agentShellTabs");
}

/** Closes all tabs of a row. With the last one, that half of the column goes too. */
async function closeTabs({ page }: Visitor, row: string): Promise<void> {
  await page.run(
    `document.querySelectorAll("${row} .agent-column-tab-close").forEach((cross) => cross.click())`,
  );
  await until(() => page.run(`!document.querySelector("${row}").checkVisibility()`), `${row} to go`);
}

/** What the app holds on to, in the main process and in the dashboard. */
async function held({ page }: Visitor, clock: HastenedClock) {
  setFlagsFromString("--expose-gc");
  runInNewContext("gc")();
  await page.debugger.send("HeapProfiler.collectGarbage");
  const { usedSize } = (await page.debugger.send("Runtime.getHeapUsage")) as { usedSize: number };
  const { nodes, jsEventListeners: listeners } = (await page.debugger.send("Memory.getDOMCounters")) as {
    nodes: number;
    jsEventListeners: number;
  };
  // Only Linux tells which files are open.
  const files = existsSync("/proc/self/fd") ? readdirSync("/proc/self/fd").length : 0;
  const main = process.memoryUsage().heapUsed / MB;
  return { main, page: usedSize / MB, nodes, listeners, files, timers: clock.pending() };
}

interface HastenedClock extends Clock {
  skip(ms: number): Promise<void>;
  /** How many timers are set. */
  pending(): number;
}

/** Real time, which can also be skipped: a timer that falls due meanwhile runs, a repeating one once. */
function hastenedClock(): HastenedClock {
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
    steady: now,
    after,
    every(ms, run) {
      const tick = () => {
        cancel = after(ms, tick);
        run();
      };
      let cancel = after(ms, tick);
      return () => cancel();
    },
    pending: () => timers.size,
    async skip(ms) {
      const pause = () => new Promise((resolve) => setTimeout(resolve, 500));
      // Work that is under way gets time to end first. It would otherwise seem to have timed out.
      await pause();
      skipped += ms;
      for (const timer of [...timers]) if (timers.has(timer) && timer.at <= now()) timer.run();
      await pause();
    },
  };
}

/** The running processes that this one has started, and those that they have started in turn. */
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
