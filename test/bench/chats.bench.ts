/** A large project: two hundred chats of 2,000 messages each. */
import { mkdirSync, mkdtempSync, rmSync, statSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { monitorEventLoopDelay } from "node:perf_hooks";
import { mock } from "node:test";
import { setTimeout } from "node:timers/promises";
import type { ChatAddress } from "../../src/common/contract/records/chat.ts";
import type { ChatMessage } from "../../src/common/contract/records/chat-message.ts";
import { writePlainData } from "../../src/common/rules/plain-data.ts";
import { newChat } from "../../src/main/chats/chat-record.ts";
import { chatPath, chatsDir } from "../../src/main/chats/disk/chat-paths.ts";
import { given, OPUS, type OpenAgents, openAgents } from "../../src/main/turns/agents.fixture.ts";
import { type Figure, ms, percentile } from "./figures.ts";

const CHATS = 200;
const MESSAGES = 2000;
const TURNS_AT_ONCE = 8;
export async function measure(): Promise<Figure[]> {
  const folder = mkdtempSync(join(tmpdir(), "tamsel-bench-"));
  try {
    const chats = writeChats(join(folder, "project"));
    const timed = timedBeside(statSync(chatPath(chats[0]!)).size);
    const first = openAgents(folder);
    const rebuildDelay = monitorEventLoopDelay({ resolution: 1 });
    rebuildDelay.enable();
    await setTimeout(5);
    const rebuild = await timed(() => first.list());
    await setTimeout(5);
    rebuildDelay.disable();
    const rebuildStall = rebuildDelay.percentile(99) / 1e6;
    await first.close();

    // Every event is written as it would be for a page, so that this cost is measured too.
    const app = openAgents(folder, {
      onEvent: (event) => writePlainData(event, { encode: () => "", decode: () => new Uint8Array() }),
    });
    const list = await timed(() => app.list());
    const open = await timed(async () => {
      const { historyBefore } = given(await app.zp.chatOpen({ ...chats[100]!, exchangeLimit: 5 })).chat;
      given(await app.zp.chatOpen({ ...chats[100]!, exchangeLimit: 5, beforeMessageId: historyBefore! }));
    });
    const stall = await stallWhileStreaming(app, chats.slice(0, TURNS_AT_ONCE));
    await app.close();

    return [
      {
        what: `First list of ${CHATS} chats of ${MESSAGES} messages`,
        measured: `${ms(list.ms)}, ${list.chatsParsed} chats parsed`,
        against: "limit 50 ms",
        holds: list.ms <= 50 && list.chatsParsed === 0,
      },
      {
        what: "Main loop while a lost index is made again, 99th percentile",
        measured: ms(rebuildStall),
        against: `limit 50 ms; ${rebuild.chatsParsed} chats parsed in ${ms(rebuild.ms)}`,
        holds: rebuildStall <= 50 && rebuild.chatsParsed === CHATS,
      },
      {
        what: "Opening one, and its page before",
        measured: `${ms(open.ms)}, parsed ${open.chatsParsed} time`,
        against: "once",
        holds: open.chatsParsed === 1,
      },
      {
        what: `Main loop while ${TURNS_AT_ONCE} of them stream, 99th percentile`,
        measured: ms(stall.p99),
        against: `limit 16 ms; longest ${ms(stall.longest)}; end of turn to disk ${ms(stall.ending)}`,
        holds: stall.p99 <= 16,
      },
    ];
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}

function writeChats(repoPath: string): ChatAddress[] {
  const messages = Array.from({ length: MESSAGES }, (_, at): ChatMessage => {
    const row = { id: `m-${at}`, at, text: "Some words about the work. ".repeat(at % 10 === 8 ? 60 : 5) };
    if (at % 10 === 0) return { ...row, role: "user", kind: "text" };
    if (at % 10 === 9) return { ...row, role: "assistant", kind: "meta", text: "" };
    return at % 10 === 8
      ? { ...row, role: "assistant", kind: "text" }
      : { ...row, role: "assistant", kind: "tool" };
  });
  mkdirSync(chatsDir(repoPath), { recursive: true });
  return Array.from({ length: CHATS }, (_, number) => {
    const chat = { ...newChat({ agentName: "Helper", coderChoiceId: OPUS }, number), messages };
    const address = { repoPath, chatId: chat.id };
    writeFileSync(chatPath(address), JSON.stringify(chat));
    return address;
  });
}

/** A long chat is parsed in pieces, so what was parsed is counted by its length. */
const timedBeside = (chatLength: number) => async (work: () => Promise<unknown>) => {
  const parse = mock.method(JSON, "parse");
  const began = performance.now();
  await work();
  const ms = performance.now() - began;
  const length = parse.mock.calls.reduce((sum, { arguments: [text] }) => sum + text.length, 0);
  mock.reset();
  return { ms, chatsParsed: Math.round(length / chatLength) };
};

/** Each agent writes a hundred fragments, ten steps and a note a second, for five seconds, with a secret to mask. */
async function stallWhileStreaming(app: OpenAgents, chats: ChatAddress[]) {
  await app.zp.envSet({ repoPath: app.repoPath, worktreeId: "", name: "API_TOKEN", value: "sk-0123456789" });
  const lastWordAt = new Map<string | undefined, number>();
  app.engine.usual = async (agent) => {
    for (let step = 1; step <= 500; step++) {
      await setTimeout(10);
      agent.tell({ kind: "delta", channel: "text", text: "some words " });
      if (step % 100 === 50) agent.tell({ kind: "text", text: "some words ".repeat(100) });
      if (step % 10 === 0)
        agent.tell({ kind: "tool", name: "Read", detail: "a.ts" }, { kind: "context", tokens: step });
    }
    lastWordAt.set(agent.options.keptFor, performance.now());
    return agent.tell({ kind: "text", text: "some words ".repeat(500) });
  };

  const delay = monitorEventLoopDelay({ resolution: 1 });
  delay.enable();
  const endings = await Promise.all(
    chats.map(async (chat) => {
      await setTimeout(5);
      if (!(await app.zp.chatSend({ ...chat, text: "Go on" })).ok) throw new Error("A turn failed.");
      return performance.now() - lastWordAt.get(chat.chatId)!;
    }),
  );
  delay.disable();
  return { p99: delay.percentile(99) / 1e6, longest: delay.max / 1e6, ending: percentile(endings, 0.5) };
}
