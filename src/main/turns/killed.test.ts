/**
 * What is promised, and held to here: a chat is on disk when its creation has answered; a message of the user's or
 * the agent's, and every row before it, when the window hears of it; every row of a turn when `turn-end` is told. The
 * steps since the last message follow within two seconds, so a kill may cost the newest of those.
 */
import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { once } from "node:events";
import { copyFileSync, readdirSync } from "node:fs";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import { test } from "node:test";
import { build } from "esbuild";
import { turnedClock } from "../../../test/clock.ts";
import { scratchFolder } from "../../../test/folders.ts";
import { PATIENCE_MS } from "../../../test/patience.ts";
import { seededRandom } from "../../../test/random.ts";
import type { ChatIndexRow, ChatRecord } from "../../common/contract/records/chat.ts";
import { onlyCopies, openStore } from "../chats/chats.fixture.ts";
import { readStored } from "../chats/disk/chat-file-write.ts";
import { summarise } from "../chats/disk/chat-index-row.ts";
import { JOURNAL_ENDING } from "../chats/disk/chat-journal.ts";
import { chatsDir } from "../chats/disk/chat-paths.ts";

const PROJECTS = 6;
const KILLS_EACH = 40;
const LONGEST_LIFE_MS = 80;
const QUICK_SHELL = "quick-shell.fixture.sh";

test("killed at any moment, the app loses nothing it promised", async (t) => {
  const scratch = scratchFolder(t);
  // Bundled as the app is: it starts ten times as fast, and the writer thread must be found that way too.
  await build({
    entryPoints: {
      main: join(import.meta.dirname, "killed.fixture.ts"),
      "agent-chat-write-worker": join(import.meta.dirname, "../chats/disk/agent-chat-write-worker.ts"),
    },
    outdir: scratch,
    outExtension: { ".js": ".mjs" },
    bundle: true,
    platform: "node",
    format: "esm",
  });
  // The bundle looks for this file beside its own, too.
  copyFileSync(join(import.meta.dirname, "../base", QUICK_SHELL), join(scratch, QUICK_SHELL));

  const totals = { promised: 0, indexBehind: 0, journals: 0 };
  async function killAgainAndAgain(project: number): Promise<void> {
    const folder = join(scratch, String(project));
    const random = seededRandom(project);
    const promised: string[][] = [];
    for (let kill = 0; kill < KILLS_EACH; kill++) {
      const words = [join(scratch, "main.mjs"), folder, String(random.below(1e9))];
      promised.push(...(await promisesUntilKilled(words, random.below(LONGEST_LIFE_MS))));
      const found = await checkAfterRestart(join(folder, "project"), promised);
      if (found.indexWasBehind) totals.indexBehind++;
      if (found.hasJournal) totals.journals++;
    }
    totals.promised += promised.flatMap(([, ...messageIds]) => messageIds).length;
  }
  await Promise.all(Array.from({ length: PROJECTS }, (_, project) => killAgainAndAgain(project)));

  t.diagnostic(
    `${PROJECTS * KILLS_EACH} kills, ${totals.promised} messages promised, index behind ${totals.indexBehind} times, rows beside a long chat ${totals.journals} times`,
  );
  assert.ok(
    Object.values(totals).every((total) => total > 0),
    "the kills must fall where they can do harm",
  );
});

/** Each promise is a chat's id and those of some of its messages. */
async function promisesUntilKilled(words: string[], lifeMs: number): Promise<string[][]> {
  const child = spawn(process.execPath, words, {
    stdio: ["ignore", "pipe", "pipe"],
    // A child that never promises anything gets another signal than the one expected below.
    timeout: PATIENCE_MS,
    killSignal: "SIGTERM",
  });
  const complaints = text(child.stderr);
  let printed = "";
  child.stdout.once("data", () => setTimeout(() => child.kill("SIGKILL"), lifeMs));
  child.stdout.on("data", (piece) => {
    printed += piece;
  });
  const [, signal] = await once(child, "close");
  assert.equal(signal, "SIGKILL", await complaints);
  return printed
    .split("\n")
    .slice(0, -1)
    .map((line) => line.split(" "));
}

async function checkAfterRestart(repoPath: string, promised: string[][]) {
  const folder = chatsDir(repoPath);
  const stored = (name: string) => readStored(join(folder, name)).stored;
  const names = readdirSync(folder).filter((name) => name.endsWith(".json"));
  const chats = names.filter((name) => name !== "index.json").map(stored) as ChatRecord[];

  const saved = new Set(chats.flatMap(({ id, messages }) => [id, ...messages.map((message) => message.id)]));
  assert.deepEqual(
    promised.flat().filter((id) => !saved.has(id)),
    [],
  );

  // This store's clock stands still, so it mends nothing on disk: the next child meets the folder as the kill left it.
  const restarted = openStore(turnedClock(), onlyCopies);
  const expected = factsOf(chats.map(summarise));
  assert.deepEqual(factsOf(await restarted.listChats(repoPath)), expected);
  assert.deepEqual(restarted.reports, []);
  const index = stored("index.json") as { chats: ChatIndexRow[] };
  return {
    indexWasBehind: JSON.stringify(factsOf(index.chats)) !== JSON.stringify(expected),
    hasJournal: readdirSync(folder).some((name) => name.endsWith(JOURNAL_ENDING)),
  };
}

/** Without the context figures, which reach a row only with its chat's next message. */
function factsOf(rows: ChatIndexRow[]) {
  return rows
    .map((row) => ({ ...row, contextTokens: 0, contextWindow: 0 }))
    .sort((one, other) => one.id.localeCompare(other.id));
}
