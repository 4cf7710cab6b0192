/** A main process that runs turns without end, for a test to kill. It prints each thing the moment it is promised. */
import { writeSync } from "node:fs";
import { setTimeout } from "node:timers/promises";
import { seededRandom } from "../../../test/random.ts";
import type { ChatAddress } from "../../common/contract/records/chat.ts";
import { type Clock, systemClock } from "../base/clock.ts";
import { openAgents } from "./agents.fixture.ts";

const HASTE = 500;
const CHATS_AT_ONCE = 3;

const [folder = "", seed = "0"] = process.argv.slice(2);
const random = seededRandom(Number(seed));
function promise(chatId: string, messageIds: string[]): void {
  let rest = Buffer.from(`${[chatId, ...messageIds].join(" ")}\n`);
  while (rest.length > 0)
    try {
      rest = rest.subarray(writeSync(1, rest));
    } catch (error) {
      // The pipe is full, as the test hasn't been able to read for a while.
      if ((error as NodeJS.ErrnoException).code !== "EAGAIN") throw error;
    }
}
const shown = new Map<string, string[]>();

const hasty = () => Math.round(performance.timeOrigin + performance.now() * HASTE);

/** A clock on which held saves of chats and of the index fall due in the middle of these short turns too. */
const hastyClock: Clock = {
  ...systemClock,
  now: hasty,
  steady: hasty,
  after: (ms, run) => systemClock.after(ms / HASTE, run),
};

const app = openAgents(folder, {
  clock: hastyClock,
  onEvent(event) {
    const { chatId } = event;
    const row = event.kind === "message" ? event.message : null;
    if (row) shown.set(chatId, [...(shown.get(chatId) ?? []), row.id]);
    if (row?.kind === "text" || (event.kind === "turn-end" && event.ok))
      promise(chatId, shown.get(chatId)?.splice(0) ?? []);
  },
});

app.engine.usual = async (agent) => {
  agent.tell({ kind: "session", sessionId: "thread" });
  for (let steps = random.below(8); steps > 0; steps--) {
    agent.tell({ kind: "tool", name: "Bash", detail: "ls" }, { kind: "context", tokens: random.below(9999) });
    if (random.below(3) === 0) agent.tell({ kind: "text", text: "Still looking." });
    await setTimeout(random.below(8));
  }
  return agent.tell(
    { kind: "text", text: "An answer. ".repeat(random.below(200)) },
    { kind: "usage", input: 10, output: 5, cacheRead: 0, cacheWrite: 0, costUsd: 0 },
  );
};

async function talk(known: ChatAddress | undefined): Promise<never> {
  const chat = known && random.below(4) > 0 ? known : await app.newChat();
  if (chat !== known) promise(chat.chatId, []);
  for (;;) {
    // A chat this long has a journal, into which all that follows is written.
    const text = random.below(4) ? "Go on" : "Go on. ".repeat(20_000);
    const { ok, error } = await app.zp.chatSend({ ...chat, text });
    if (!ok) throw new Error(error);
  }
}

const { repoPath } = app;
let list = await app.zp.chatList({ repoPath });
// On this clock, the disk has only some milliseconds to say that the project's folder is there.
while (!list.ok) list = await app.zp.chatList({ repoPath });
const known = list.chats.map(({ id }) => ({ repoPath, chatId: id }));
await Promise.all(Array.from({ length: CHATS_AT_ONCE }, (_, place) => talk(known[place])));
