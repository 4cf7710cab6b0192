import assert from "node:assert/strict";
import { AsyncLocalStorage } from "node:async_hooks";
import fs, {
  copyFileSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  statSync,
  utimesSync,
} from "node:fs";
import { syncBuiltinESMExports } from "node:module";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { setImmediate } from "node:timers/promises";
import { turnedClock } from "../../../../test/clock.ts";
import { scratchFolder } from "../../../../test/folders.ts";
import { seededRandom } from "../../../../test/random.ts";
import type { ChatAddress } from "../../../common/contract/records/chat.ts";
import type { Unlock } from "../../base/programs/process-lock.ts";
import { openStore } from "../chats.fixture.ts";
import { type ChatWriteRequest, type ChatWriteResult, writeChatFile } from "./chat-file-write.ts";
import { chatsDir } from "./chat-paths.ts";

/**
 * Each run tries a few new seeds. `TAMSEL_SEED=7` repeats the course of that seed, and `TAMSEL_SEED=1-100`
 * tries them all.
 */
const newSeed = Date.now() % 100_000;
const [FIRST_SEED = 0, LAST_SEED = FIRST_SEED] = (process.env.TAMSEL_SEED ?? `${newSeed}-${newSeed + 3}`)
  .split("-")
  .map(Number);
const DEEDS = 60;
/** A mishap is due after a random number of steps below this. Most deeds take fewer, so some have none. */
const MAX_STEPS = 150;
const LONG = " and so on".repeat(14_000);

/** The calls that read or change a file. The mishap can come before any of them. */
const STEPS = [
  "copyFileSync",
  "fstatSync",
  "ftruncateSync",
  "lstatSync",
  "openSync",
  "readFileSync",
  "renameSync",
  "rmSync",
  "utimesSync",
  "writeFileSync",
] as const;

/** From a start of the app to its quit or kill. */
interface Life {
  isOver: boolean;
}

/** The life that the running code belongs to. So one computer can be killed while the other goes on. */
const running = new AsyncLocalStorage<Life>();

/** Calls `happen` once `left` more steps were taken. */
function watchSteps(t: TestContext) {
  const watch = { left: -1, happen() {} };
  for (const name of STEPS) {
    const real = fs[name] as (...args: unknown[]) => unknown;
    t.mock.method(fs, name, (...args: unknown[]) => {
      if (watch.left-- === 0) running.exit(watch.happen);
      if (running.getStore()?.isOver) throw new Error("The app has ended");
      return real(...args);
    });
  }
  t.mock.method(fs, "fsyncSync", () => {});
  syncBuiltinESMExports();
  t.after(() => {
    t.mock.reset();
    syncBuiltinESMExports();
  });
  return watch;
}

type Computer = ReturnType<typeof newComputer>;

function newComputer(folder: string) {
  const repoPath = join(folder, "project");
  mkdirSync(repoPath);
  mkdirSync(join(folder, "copies"));

  function live(now?: number) {
    const clock = turnedClock(now);
    const life: Life = { isOver: false };
    /** The code of a killed app goes on in this process, so its writes must not reach the disk. */
    async function writer(request: ChatWriteRequest): Promise<ChatWriteResult> {
      await setImmediate();
      const result = life.isOver ? undefined : writeChatFile(request);
      return result && !life.isOver ? result : new Promise(() => {});
    }
    const store = running.run(life, () => openStore(clock, writer, join(folder, "copies")));
    return { clock, life, store };
  }

  function startAgain(): void {
    computer.life.isOver = true;
    Object.assign(computer, live(computer.clock.now() + 1000));
  }

  const computer = { repoPath, away: join(folder, "away"), ...live(), startAgain };
  return computer;
}

/**
 * Runs a deed in the computer's present life. The deed gets a copy of the computer, so that after a kill it
 * can't use the store of the next life.
 */
const live = <Answer>(computer: Computer, deed: (computer: Computer) => Promise<Answer>) =>
  running.run(computer.life, deed, { ...computer });

const wordsOf = (messages: readonly { text: string }[] = []) =>
  messages.flatMap(({ text }) => text.match(/\bW\d+\b/g) ?? []);

/** Answers what is wrong in the end. */
async function useTwoComputers(t: TestContext, seed: number): Promise<string[]> {
  const random = seededRandom(seed);
  const watch = watchSteps(t);
  const computers = [newComputer(scratchFolder(t)), newComputer(scratchFolder(t))] as const;
  /** What became of a word that was saved. One whose deletion was cut short may be there or not. */
  const fates = new Map<string, "saved" | "either" | "gone">();
  let said = 0;
  /** The locks to open after each deed. One that a killed app has asked for may come during the next deed. */
  const unlocks: Unlock[] = [];

  async function anyChat({ store, repoPath }: Computer): Promise<ChatAddress> {
    const chats = await store.listChats(repoPath);
    const chatId = chats.length < 2 ? store.createChat(repoPath, {}).id : random.pick(chats).id;
    const unlock = await store.lockChat({ repoPath, chatId });
    if (unlock) unlocks.push(unlock);
    return { repoPath, chatId };
  }

  /** Whether the chat is on disk: in its project, or in the app's own copy while the project is away. */
  async function isSaved({ store, repoPath, life }: Computer, chat: ChatAddress): Promise<boolean> {
    const failure = await store.flushChat(chat);
    return !life.isOver && (!failure || !existsSync(repoPath));
  }

  async function talk(computer: Computer): Promise<void> {
    const chat = await anyChat(computer);
    const word = `W${++said}`;
    const text = `${word}${random.below(6) ? "" : LONG}`;
    const role = random.pick(["user", "assistant"] as const);
    if (!computer.store.appendMessage(chat, { role, kind: "text", text })) return;
    if (await isSaved(computer, chat)) fates.set(word, "saved");
  }

  async function takeOut(computer: Computer): Promise<void> {
    const { store } = computer;
    const chat = await anyChat(computer);
    const own = store.readChat(chat)?.messages.filter(({ role }) => role === "user") ?? [];
    if (own.length === 0) return;
    const { id } = random.pick(own.slice(-4));
    const words = wordsOf((random.below(2) ? store.deleteExchange : store.rewindTo)(chat, id)?.dropped);
    for (const word of words) if (fates.get(word) !== "gone") fates.set(word, "either");
    if (await isSaved(computer, chat)) for (const word of words) fates.set(word, "gone");
  }

  async function quit({ store, life, startAgain }: Computer): Promise<void> {
    await store.flushWrites();
    store.close();
    if (!life.isOver) startAgain();
  }

  const rest = ({ clock }: Computer) => clock.turn(40_000);

  function mishapFor(computer: Computer): () => void {
    const { repoPath, away } = computer;
    return random.pick([
      () => {
        computer.life.isOver = true;
      },
      () => renameSync(repoPath, away),
      () => sync(computers, () => true),
      () => sync(computers, () => false),
      () => sync(computers, () => random.below(2) > 0),
    ]);
  }

  for (let deed = 0; deed < DEEDS; deed++) {
    const computer = random.pick(computers);
    watch.happen = mishapFor(computer);
    watch.left = random.below(MAX_STEPS);
    let isOver = false;
    const work = live(computer, random.pick([talk, talk, talk, takeOut, quit, rest]));
    // After a kill, the next call that reads a file throws.
    void work.catch(() => {}).finally(() => (isOver = true));
    while (!isOver && !computer.life.isOver) await setImmediate();
    watch.left = -1;
    for (const unlock of unlocks.splice(0)) unlock();
    if (computer.life.isOver) computer.startAgain();
    if (existsSync(computer.away)) {
      if (random.below(2)) await live(computer, quit);
      renameSync(computer.away, computer.repoPath);
    }
    await live(computer, ({ clock }) => clock.turn(random.below(1000)));
    if (random.below(3) === 0) sync(computers, () => random.below(4) > 0);
  }

  // Nobody speaks any more, and each computer gets what the other has.
  for (const computer of [...computers, ...computers]) {
    sync(computers, () => true);
    await live(computer, quit);
    await live(computer, ({ store, repoPath }) => store.listChats(repoPath));
    await live(computer, quit);
  }
  // A chat that was made while the project was away is offered to come back.
  const lost = await Promise.all(computers.map(({ store, repoPath }) => store.lostChats(repoPath)));
  const offered = lost.flat().flatMap(({ copy }) => wordsOf(copy?.messages));
  const held = await Promise.all(computers.map(wordsAt));
  return held.flatMap((inChats) => {
    const all = new Set([...inChats, ...offered]);
    return [
      ...[...fates].flatMap(([word, fate]) => (fate === "saved" && !all.has(word) ? `${word} is lost` : [])),
      ...inChats.flatMap((word) => (fates.get(word) === "gone" ? `${word} is back` : [])),
      ...inChats.flatMap((word, at) => (inChats.indexOf(word) < at ? `${word} is there twice` : [])),
    ];
  });
}

async function wordsAt({ store, repoPath }: Computer) {
  const chats = (await store.listChats(repoPath)).map(({ id }) => ({ repoPath, chatId: id }));
  return chats.flatMap((chat) => wordsOf(store.readChat(chat)?.messages));
}

/** Brings two computers in line as a sync program does: file by file, whole, with their times. */
function sync(computers: readonly Computer[], isNewerKept: () => boolean): void {
  if (!computers.every(({ repoPath }) => existsSync(repoPath))) return;
  const places = computers.map(({ repoPath }) => chatsDir(repoPath));
  for (const place of places) mkdirSync(place, { recursive: true });
  const names = new Set(places.flatMap((place) => readdirSync(place)));
  for (const name of [...names].filter((name) => /\.(json|journal)$/.test(name))) {
    const writtenAt = (file: string) => statSync(file, { throwIfNoEntry: false })?.mtimeMs ?? 0;
    const files = places.map((place) => join(place, name));
    const [newer, older] = files.sort((one, other) => writtenAt(other) - writtenAt(one)) as [string, string];
    if (existsSync(older) && readFileSync(older).equals(readFileSync(newer))) continue;
    const [from, to] = !existsSync(older) || isNewerKept() ? [newer, older] : [older, newer];
    const { atime, mtime } = statSync(from);
    copyFileSync(from, `${to}.syncing`);
    utimesSync(`${to}.syncing`, atime, mtime);
    renameSync(`${to}.syncing`, to);
  }
}

for (let seed = FIRST_SEED; seed <= LAST_SEED; seed++)
  test(`no word of two synced computers is lost or comes back, whatever happens at any step (TAMSEL_SEED=${seed})`, async (t) => {
    assert.deepEqual(await useTwoComputers(t, seed), []);
  });
