import assert from "node:assert/strict";
import { execFileSync, spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync, readdirSync } from "node:fs";
import { join } from "node:path";
import { createInterface } from "node:readline";
import { DatabaseSync } from "node:sqlite";
import { test } from "node:test";
import { setImmediate as nextTurn } from "node:timers/promises";
import { scratchFolder } from "../../../../test/folders.ts";
import { writeWhole } from "../../base/files/whole-file.ts";
import { storeLesson } from "../memory.fixture.ts";
import { transact } from "./database.ts";
import {
  activeEntries,
  confirmEntry,
  counts,
  getEntry,
  listEntries,
  missingVectors,
  pinEntry,
  recordUse,
  setStatus,
  setVectors,
} from "./lessons.ts";
import { getBranchMemory } from "./notes.ts";
import { memoryOf } from "./place.ts";
import { normalizeTask } from "./task.ts";
import { getTask, listTasks, recordTasks, searchTasks } from "./tasks.ts";
import { upkeep } from "./upkeep.ts";

const DAY = 24 * 60 * 60 * 1000;

const WRITER = `
  import { runMemoryCommand } from ${JSON.stringify(new URL("../commands/memory-command.ts", import.meta.url))};
  for (let at = 0; at < 12; at++) {
    const word = "lesson" + process.pid + "x" + at;
    for (const args of [["trap", word, "--proof", "seen"], ["plan", word]])
      if ((await runMemoryCommand(args, process.env, ".")).ok) console.log(args[0], word);
  }`;

test("eight processes write at once and half are killed: all that was confirmed is there", async (t) => {
  const repoPath = scratchFolder(t);
  const env = { TAMSEL_MEMORY_REPO: repoPath, TAMSEL_MEMORY_BRANCH: "main" };
  const confirmed: string[] = [];
  const writers = Array.from({ length: 8 }, (_, number) => {
    const child = spawn(process.execPath, ["--input-type=module", "-e", WRITER], { env });
    let heard = 0;
    createInterface(child.stdout).on("line", (line) => {
      confirmed.push(line);
      if (number % 2 === 1 && ++heard === number) child.kill("SIGKILL");
    });
    return once(child, "close");
  });
  await Promise.all(writers);

  const place = await memoryOf(repoPath);
  const stored = [
    ...(await listEntries(place, ["active"], 999)).map(({ text }) => `trap ${text}`),
    ...getBranchMemory(place, "main").activePlan.map(({ text }) => `plan ${text}`),
  ];
  assert.ok(confirmed.length >= 4 * 24, `only ${confirmed.length} writes went through`);
  assert.deepEqual(
    confirmed.filter((line) => !stored.includes(line)),
    [],
  );
  const db = new DatabaseSync(join(place.folder, "memory.db"));
  assert.equal(db.prepare("PRAGMA integrity_check").get()?.integrity_check, "ok");
  db.close();
});

test("a write waits for a lock while the process goes on", async (t) => {
  const place = await memoryOf(scratchFolder(t));
  const id = await storeLesson(place.repoPath, "Something to learn");
  const holder = new DatabaseSync(join(place.folder, "memory.db"));
  holder.exec("BEGIN IMMEDIATE");
  const pinning = pinEntry(place, id, true);
  await nextTurn();
  assert.equal((await getEntry(place, id))?.pinned, false);
  holder.close();
  assert.equal(await pinning, true);
});

test("a full disk is told as that", async (t) => {
  const place = { repoPath: "", folder: scratchFolder(t) };
  const fill = (db: DatabaseSync) => db.exec("PRAGMA max_page_count = 1; CREATE TABLE a (b)");
  await assert.rejects(
    transact(place, { name: "notes.lock", schema: "" }, fill),
    /^Error: The disk is full\.$/,
  );
});

test("lessons are read where nothing can be written", { skip: process.platform === "win32" }, async (t) => {
  const { repoPath } = await memoryOf(scratchFolder(t));
  await storeLesson(repoPath, "Something to learn");
  const reader = `
    import { activeEntries } from ${JSON.stringify(new URL("lessons.ts", import.meta.url))};
    import { memoryOf } from ${JSON.stringify(new URL("place.ts", import.meta.url))};
    console.log((await activeEntries(await memoryOf("."))).map(({ text }) => text).join());`;
  // No file may grow, which SQLite meets as it meets a full disk.
  const words = ["-c", 'ulimit -f 0; exec "$0" --input-type=module -e "$1"', process.execPath, reader];
  // The second read finds what the first could not finish beside the database.
  for (const time of ["first", "second"])
    assert.equal(
      execFileSync("sh", words, { cwd: repoPath, encoding: "utf8" }),
      "Something to learn\n",
      time,
    );
});

test("those who meet a damaged database at once set it aside once, and lose nothing", async (t) => {
  const place = await memoryOf(scratchFolder(t));
  writeWhole(join(place.folder, "memory.db"), "no database".repeat(500));
  const words = ["fonts", "staging", "release", "invoices"];
  await Promise.all(words.map((word) => storeLesson(place.repoPath, `${word} ${word}number`)));
  assert.equal((await listEntries(place, ["active"], 9)).length, words.length);
  assert.equal(readdirSync(place.folder).filter((name) => name.includes(".damaged-")).length, 1);
});

test("reading and upkeep make no file", async (t) => {
  const place = await memoryOf(scratchFolder(t));
  await Promise.all([counts(place), listTasks(place, 5), upkeep(place, [], 1)]);
  assert.deepEqual(readdirSync(place.repoPath), []);
});

test("the lessons that a send picks from follow every change", async (t) => {
  const place = await memoryOf(scratchFolder(t));
  const active = async () => (await activeEntries(place)).map(({ id }) => id);
  const older = await storeLesson(place.repoPath, "Fonts load lazily.", {}, 1);
  assert.deepEqual(await active(), [older]);
  const newer = await storeLesson(place.repoPath, "Staging needs the VPN.", {}, 2);
  assert.deepEqual(await active(), [newer, older]);
  await confirmEntry(place, older, 3);
  assert.deepEqual(await active(), [older, newer]);
  await pinEntry(place, newer, true);
  assert.deepEqual(await active(), [newer, older]);
  await setStatus(place, newer, "needs_check", "", 2);
  assert.deepEqual(await active(), [older]);
});

test("upkeep doubts lessons whose files are gone, and archives old ones and those over the cap", async (t) => {
  const place = await memoryOf(scratchFolder(t));
  const { repoPath } = place;
  const now = 100 * DAY;
  writeWhole(join(repoPath, "here.ts"), "");
  const cases = [
    { files: ["gone.ts", "lost.ts"], status: "needs_check" },
    { files: ["gone.ts", "here.ts"], status: "active" },
    { files: ["*.gone"], status: "active" },
    { files: [join(repoPath, ".worktrees/removed/here.ts")], status: "active" },
    { age: 31, status: "archived" },
    { age: 99, pinned: true, status: "active" },
    ...Array(146).fill({ status: "active" }),
    { status: "archived" },
  ];
  const ids: string[] = [];
  for (const [at, { files, age = 0, pinned }] of cases.entries()) {
    ids.push(await storeLesson(repoPath, `lesson${at}number`, { files }, now - age * DAY));
    if (pinned) await pinEntry(place, ids[at]!, true);
  }
  await upkeep(place, [], now);
  const all = await listEntries(place, ["active", "needs_check", "archived"], 999);
  assert.deepEqual(
    ids.map((id) => all.find((entry) => entry.id === id)?.status),
    cases.map(({ status }) => status),
  );
});

test("a lesson that nobody needs lasts 30 days, and of a long break only a week counts", async (t) => {
  const days = (from: number, to: number) => Array.from({ length: to - from + 1 }, (_, at) => from + at);
  for (const [worked, last] of [
    [days(1, 40).filter((day) => day % 7 < 5), 31],
    [[...days(1, 5), ...days(91, 120)], 110],
  ] as const) {
    const place = await memoryOf(scratchFolder(t));
    await storeLesson(place.repoPath, "Speech stands in German quotation marks.", {}, DAY);
    const inForce: number[] = [];
    for (const day of worked) {
      await upkeep(place, [], day * DAY);
      if ((await counts(place)).active) inForce.push(day);
    }
    assert.equal(inForce.at(-1), last);
  }
});

test("a doubted lesson is archived after 30 days, unless it was pinned, confirmed or found useful", async (t) => {
  const place = await memoryOf(scratchFolder(t));
  const doubted = async (name: string) => {
    const id = await storeLesson(place.repoPath, `${name}lesson`, { files: [`${name}.ts`] }, DAY);
    await setStatus(place, id, "needs_check", "", 10 * DAY);
    return id;
  };
  const forgotten = await doubted("forgotten");
  await pinEntry(place, await doubted("pinned"), true);
  await recordUse(place, [await doubted("used")], 30 * DAY);
  await upkeep(place, [], 40 * DAY);
  assert.deepEqual(await counts(place), { needs_check: 3 });
  await upkeep(place, [], 41 * DAY);
  assert.deepEqual(await counts(place), { needs_check: 2, archived: 1 });
  assert.equal((await getEntry(place, forgotten))?.status, "archived");
});

test("a lesson lacks a vector until its present text has one", async (t) => {
  const place = await memoryOf(scratchFolder(t));
  const missing = async () => (await missingVectors(place, "model", 9)).map(({ id }) => id);
  const first = await storeLesson(place.repoPath, "the first lesson", {}, DAY);
  const [passage] = await missingVectors(place, "model", 9);
  await setVectors(place, "model", [{ ...passage!, vector: new Float32Array(1) }]);
  assert.deepEqual(await missing(), []);
  const second = await storeLesson(place.repoPath, "another one", {}, DAY);
  assert.deepEqual(await missing(), [second]);
  await setVectors(place, "model", [{ id: second, text: "as it was", vector: new Float32Array(1) }]);
  assert.deepEqual(await missing(), [second]);
  assert.equal(passage!.id, first);
});

test("earlier work is found by a word within a sentence, also in scripts without blanks", async (t) => {
  const place = await memoryOf(scratchFolder(t));
  const cases = [
    ["修复支付超时问题", "支付超时是什么时候修好的？"],
    ["ユーザー一覧のエクスポートを追加", "エクスポート"],
    ["แก้ปัญหาการชำระเงินหมดเวลา", "ชำระเงิน"],
    ["Shorten the login delay", "the delay at login"],
  ];
  const source = { sessionId: "", agentName: "", cli: "", model: "", branch: "" };
  const tasks = cases.map(([title]) => normalizeTask({ title, summary: "OK" })!);
  await recordTasks(place, tasks, source, DAY);
  for (const [title, asked] of cases)
    assert.deepEqual(
      (await searchTasks(place, asked!, 5)).map((task) => task.title),
      [title],
    );
});

test("a task is continued only by its own chat, and is found by the stems of its words", async (t) => {
  const place = await memoryOf(scratchFolder(t));
  const record = (sessionId: string, task: object) =>
    recordTasks(
      place,
      [normalizeTask(task)!],
      { sessionId, agentName: "Untitled", cli: "", model: "", branch: "" },
      DAY,
    );
  const [id = ""] = await record("one", {
    title: "Shorten login delay",
    status: "Partial ",
    details: "Measured.",
    files: ["a"],
  });
  assert.deepEqual(
    await record("one", { title: "Shorten the login delay", details: "Cached tokens.", files: ["b"] }),
    [id],
  );
  assert.notDeepEqual(await record("two", { id, title: "Shorten login delay", summary: "Again." }), [id]);

  writeWhole(
    join(place.repoPath, ".tamsel/chats/index.json"),
    JSON.stringify({ chats: [{ id: "one", agentName: "login" }] }),
  );
  const task = await getTask(place, id.toUpperCase());
  assert.deepEqual([task?.status, task?.files, task?.agentName], ["done", ["a", "b"], "login"]);
  assert.match(task?.details ?? "", /^Measured\.\n\nUpdate 1970-01-0\d:\nCached tokens\.$/);
  assert.deepEqual(
    (await searchTasks(place, 'caching NEAR "x', 5)).map((found) => found.id),
    [id],
  );
  assert.ok(!existsSync(join(place.folder, "memory.db")));
});
