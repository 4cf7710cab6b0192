/**
 * One life of a computer that shares a project with another by a sync program. Its user talks, edits and deletes until the
 * parent ends it or has it quit, and each thing that the window hears is told to the parent.
 */
import { setTimeout } from "node:timers/promises";
import type { ChatAddress } from "../../src/common/contract/records/chat.ts";
import type { ChatMessage } from "../../src/common/contract/records/chat-message.ts";
import { openAgents } from "../../src/main/turns/agents.fixture.ts";
import { seededRandom } from "../random.ts";

export type Report =
  | { ready: true }
  /** The window has shown these words as saved. */
  | { saved: string[] }
  /** These words are being taken out. The disk doesn't have that yet. */
  | { goes: string[] }
  /** The window has shown these words as taken out. */
  | { gone: string[] }
  /** The words that each chat has. */
  | { holds: Record<string, string[]> };

export type Order = "quit" | "look";

const LONG = " and so on".repeat(15_000);
const [folder = "", seed = "0"] = process.argv.slice(2);
const random = seededRandom(Number(seed));
let things = 0;
let isQuitting = false;

const tell = (report: Report) => new Promise<void>((resolve) => process.send!(report, () => resolve()));
const wordsOf = (messages: readonly ChatMessage[]) =>
  messages.flatMap(({ text }) => text.match(/\bW\d+x\d+\b/g) ?? []);

/**
 * The words that the last deletion or edit took out. The other computer's words come at any time, so there
 * may be more of them than the user had seen.
 */
let dropped: string[] = [];

const app = openAgents(folder, {
  participants: [
    {
      name: "witness",
      chatCut(_, cut) {
        dropped = wordsOf(cut.dropped);
        void tell({ goes: dropped });
      },
    },
  ],
  onEvent(event) {
    if (event.kind === "message" && event.message) void tell({ saved: wordsOf([event.message]) });
  },
});
app.engine.usual = async (agent) => {
  agent.tell({ kind: "session", sessionId: agent.options.sessionId || `thread-${seed}-${things}` });
  for (let step = random.below(3); step >= 0; step--) {
    await setTimeout(random.below(60));
    agent.tell({ kind: "text", text: `Answer ${unique()}` });
  }
  return undefined;
};

process.on("message", async (order: Order) => {
  if (order === "look") return tell({ holds: await look() });
  isQuitting = true;
  await app.close();
  process.exit();
});

process.on("disconnect", () => process.exit());

await app.list();
await tell({ ready: true });
// With the seed 0 nobody uses this computer. It only answers orders.
while (Number(seed) && !isQuitting) {
  await pickDeed()().catch(() => {});
  await setTimeout(random.below(50));
}

function unique(): string {
  return `W${seed}x${++things}`;
}

function pickDeed(): () => Promise<unknown> {
  return random.pick([talk, talk, talk, talk, talk, talk, talk, talk, remove, edit]);
}

async function anyChat(): Promise<ChatAddress> {
  const chats = await app.list();
  if (chats.length < 2) return app.newChat();
  return { repoPath: app.repoPath, chatId: random.pick(chats).id };
}

async function talk(): Promise<void> {
  await app.zp.chatSend({
    ...(await anyChat()),
    text: `Tell me ${unique()}${random.below(6) ? "" : LONG}`,
  });
}

async function remove(): Promise<void> {
  await takeOut(await anyChat(), "chatDeleteExchange");
}

async function edit(): Promise<void> {
  const chat = await anyChat();
  if (await takeOut(chat, "chatRewind")) await app.zp.chatSend({ ...chat, text: `Rather ${unique()}` });
}

async function takeOut(chat: ChatAddress, how: "chatDeleteExchange" | "chatRewind"): Promise<boolean> {
  const own = (await app.open(chat)).messages.filter(({ role }) => role === "user").slice(-4);
  if (own.length === 0) return false;
  const { ok } = await app.zp[how]({ ...chat, messageId: random.pick(own).id });
  if (ok) await tell({ gone: dropped });
  return ok;
}

async function look() {
  const holds: Extract<Report, { holds: object }>["holds"] = {};
  for (const { id: chatId } of await app.list()) {
    holds[chatId] = wordsOf((await app.open({ repoPath: app.repoPath, chatId })).messages);
  }
  return holds;
}
