import assert from "node:assert/strict";
import { type ChildProcess, fork } from "node:child_process";
import { on, once } from "node:events";
import {
  copyFileSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  statSync,
  utimesSync,
} from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { setTimeout } from "node:timers/promises";
import { scratchFolder } from "../folders.ts";
import { seededRandom } from "../random.ts";
import type { Order, Report } from "./synced-life.ts";

const SECONDS = Number(process.env.TAMSEL_SYNCED_SECONDS ?? 8);
/**
 * How many lives each computer has at least. On a busy one the time may be up before its first life has
 * ended.
 */
const LEAST_LIVES = 3;
const SEED = Number(process.env.TAMSEL_SEED ?? Date.now() % 100_000);

/** What became of a word that a window had shown as saved. One whose deletion was cut short may be there or not. */
type Fate = "saved" | "either" | "gone";

test("two computers whose project is synced, now and then by the older file, lose no word and bring none back", async (t) => {
  t.diagnostic(`TAMSEL_SEED=${SEED}`);
  const random = seededRandom(SEED);
  const fates = new Map<string, Fate>();
  const holdings: Extract<Report, { holds: object }>["holds"][] = [];
  let lives = 0;

  function hear(report: Report): void {
    if ("saved" in report) for (const word of report.saved) if (!fates.has(word)) fates.set(word, "saved");
    if ("goes" in report)
      for (const word of report.goes) if (fates.get(word) !== "gone") fates.set(word, "either");
    if ("gone" in report) for (const word of report.gone) fates.set(word, "gone");
    if ("holds" in report) holdings.push(report.holds);
  }

  async function start(folder: string, seed: number): Promise<ChildProcess> {
    const life = fork(join(import.meta.dirname, "synced-life.ts"), [folder, `${seed}`]);
    t.after(() => life.kill("SIGKILL"));
    life.on("message", hear);
    // Waits until a life with a user has saved its first word, or one without a user has read its list of
    // chats.
    for (const reports = on(life, "message"); ; ) {
      const { value } = await reports.next();
      if ((seed ? "saved" : "ready") in value![0]) return life;
    }
  }

  async function end(life: ChildProcess, how: Order | "kill"): Promise<void> {
    const ended = once(life, "exit");
    if (how === "kill") life.kill("SIGKILL");
    else life.send(how);
    await ended;
  }

  /** Starts one life after the other until the time is up. Some end while the project's folder is away. */
  async function use(folder: string, until: number): Promise<void> {
    const [project, away] = [join(folder, "project"), join(folder, "away")];
    for (let own = 0; own < LEAST_LIVES || performance.now() < until; own++) {
      const life = await start(folder, SEED * 1000 + ++lives);
      await setTimeout(random.below(1500));
      const isAway = random.below(3) === 0;
      if (isAway) renameSync(project, away);
      await setTimeout(random.below(500));
      await end(life, random.below(2) ? "kill" : "quit");
      if (isAway) renameSync(away, project);
    }
  }

  const folders = [scratchFolder(t), scratchFolder(t)];
  for (const folder of folders) mkdirSync(join(folder, "project"));
  const until = performance.now() + SECONDS * 1000;
  let isUsed = true;
  const syncing = (async () => {
    for (; isUsed; await setTimeout(random.below(400)))
      sync(folders, () => random.pick(["newer", "newer", "newer", "older", "both"]));
  })();
  await Promise.all(folders.map((folder) => use(folder, until)));
  isUsed = false;
  await syncing;

  // Nobody writes any more, and each computer gets what the other has.
  for (let round = 0; round < 2; round++) {
    sync(folders, () => "newer");
    holdings.length = 0;
    for (const folder of folders) {
      const life = await start(folder, 0);
      life.send("look");
      await once(life, "message");
      await end(life, "quit");
      sync(folders, () => "newer");
    }
  }

  const words = [...fates.keys()];
  t.diagnostic(
    `${lives} lives, ${words.length} words, ${words.filter((word) => fates.get(word) === "gone").length} taken out`,
  );
  for (const held of holdings) {
    const inChat = Object.values(held).flat();
    const all = new Set(inChat);
    const back = inChat.filter((word) => fates.get(word) === "gone");
    const lost = words.filter((word) => fates.get(word) === "saved" && !all.has(word));
    const twice = inChat.filter((word, at) => inChat.indexOf(word) !== at);
    assert.deepEqual({ lost, back, twice }, { lost: [], back: [], twice: [] });
  }
});

/**
 * Copies like a sync program: file by file, whole, with their times, and in the midst of the app's own
 * writes.
 */
function sync(folders: string[], whichWins: () => "newer" | "older" | "both"): void {
  const places = folders.map((folder) => join(folder, "project", ".tamsel", "chats"));
  if (!folders.every((folder) => existsSync(join(folder, "project")))) return;
  const names = new Set(places.flatMap((place) => (existsSync(place) ? readdirSync(place) : [])));
  for (const name of [...names].filter((name) => /\.(json|journal)$/.test(name))) {
    const files = places.map((place) => join(place, name));
    try {
      const [newer, older] = files
        .map((file) => ({ file, at: statSync(file, { throwIfNoEntry: false })?.mtimeMs ?? 0 }))
        .sort((one, other) => other.at - one.at)
        .map(({ file }) => file) as [string, string];
      if (existsSync(older) && readFileSync(older).equals(readFileSync(newer))) continue;
      const wins = existsSync(older) ? whichWins() : "newer";
      if (wins === "both" && name.startsWith("chat-") && !name.includes("sync"))
        for (const place of places)
          copy(older, join(place, name.replace(/\.json$/, ".sync-conflict-20261229-101010-ABCDEFG.json")));
      if (wins === "older") copy(older, newer);
      else copy(newer, older);
    } catch {
      // The app has removed the file meanwhile, or `use` has moved the project's folder away.
    }
  }
}

function copy(from: string, to: string): void {
  mkdirSync(join(to, ".."), { recursive: true });
  const { atime, mtime } = statSync(from);
  copyFileSync(from, `${to}.syncing`);
  utimesSync(`${to}.syncing`, atime, mtime);
  renameSync(`${to}.syncing`, to);
}
