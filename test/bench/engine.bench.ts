/** What a kept process saves a chat, and what reading an agent's output costs the main process. */
import { tmpdir } from "node:os";
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import { systemClock } from "../../src/main/base/clock.ts";
import { createAgentModels } from "../../src/main/clis/catalog/index.ts";
import { createAgentShell } from "../../src/main/clis/launch/index.ts";
import {
  createHeadlessEngine,
  type HeadlessAgent,
  type HeadlessEngineOptions,
} from "../../src/main/engine/index.ts";
import { openStage } from "../../stand-ins/stage.ts";
import { type Figure, ms, percentile } from "./figures.ts";

/** Claude Code takes about this long to start. */
const START_MS = 3000;
const STREAM_MB = 100;
const STALL_LIMIT_MS = 50;
const GROWTH_LIMIT_MB = 5;
const MB = 1024 * 1024;

export async function measure(): Promise<Figure[]> {
  return [...(await keptAgainstCold()), ...(await longStream())];
}

async function keptAgainstCold(): Promise<Figure[]> {
  const stage = openStage();
  stage.play({ claude: { startDelayMs: START_MS } });
  const shell = createAgentShell({ env: { ...process.env, ...stage.env } });
  await shell.warmLoginPath();
  const { engine, chat } = openChat(shell);

  const cold = await timeToFirstWord(chat(""));
  const kept: number[] = [];
  for (let message = 0; message < 20; message++)
    kept.push((await timeToFirstWord(chat(cold.sessionId))).time);
  const processes = stage.calls("claude").length;
  await engine.closeAll();
  stage.close();

  const usual = percentile(kept, 0.5);
  return [
    {
      what: "a chat's next message, to its first word",
      measured: ms(usual),
      against: `${ms(cold.time)} from a cold start; 21 messages took ${processes} process`,
      holds: processes === 1 && usual < cold.time / 10,
    },
  ];
}

async function longStream(): Promise<Figure[]> {
  setFlagsFromString("--expose-gc");
  const collect: () => void = runInNewContext("gc");
  const heldMb = () => {
    collect();
    const { heapUsed, arrayBuffers } = process.memoryUsage();
    return (heapUsed + arrayBuffers) / MB;
  };
  const args = ["-e", `(${flood})(${STREAM_MB * MB})`];
  const { engine, chat } = openChat({
    ...createAgentShell(),
    warmLoginPath: async () => "",
    launchFor: () => ({ ok: true, command: process.execPath, args, env: {}, cwd: "/" }),
  });

  const agent = chat("");
  const before = heldMb();
  let events = 0;
  let growth = Number.NaN;
  let longest = 0;
  let last = performance.now();
  const began = last;
  const tick = () => {
    longest = Math.max(longest, performance.now() - last);
    last = performance.now();
  };
  const ticking = setInterval(tick, 1);
  agent.on("event", ({ kind }) => {
    events++;
    if (kind !== "usage") return;
    tick();
    clearInterval(ticking);
    // The turn still runs here, so all that it holds on to is counted.
    growth = heldMb() - before;
  });
  const { ok } = await agent.send("Go");
  await engine.closeAll();

  return [
    {
      what: `longest standstill while ${STREAM_MB} MB of an agent's output are read`,
      measured: ms(longest),
      against: `at most ${STALL_LIMIT_MS} ms; ${events} events in ${ms(last - began)}`,
      holds: ok && longest <= STALL_LIMIT_MS,
    },
    {
      what: "memory that the turn holds after them",
      measured: `${growth.toFixed(1)} MB`,
      against: `at most ${GROWTH_LIMIT_MB} MB`,
      holds: growth <= GROWTH_LIMIT_MB,
    },
  ];
}

function openChat(shell: HeadlessEngineOptions["shell"]) {
  const engine = createHeadlessEngine({
    shell,
    models: createAgentModels(),
    dataDir: tmpdir(),
    clock: systemClock,
    reportError: console.error,
  });
  const options = { choiceId: "claude:opus", cwd: tmpdir(), warm: true, keptFor: "bench", timeoutMs: 0 };
  return { engine, chat: (sessionId: string) => engine.createAgent({ ...options, sessionId }) };
}

async function timeToFirstWord(agent: HeadlessAgent): Promise<{ time: number; sessionId: string }> {
  const began = performance.now();
  let time = Number.NaN;
  agent.on("event", ({ kind }) => {
    if (kind === "delta" && Number.isNaN(time)) time = performance.now() - began;
  });
  await agent.send("Hello");
  return { time, sessionId: agent.sessionId };
}

/**
 * Prints what an agent would. It is handed to a process of its own as text. Most of what it prints are short
 * fragments, which cost the most to read.
 */
async function flood(bytes: number): Promise<void> {
  const line = (record: object) => `${JSON.stringify(record)}\n`;
  const delta = { type: "text_delta", text: " wörd" };
  const round = [
    line({ type: "stream_event", event: { type: "content_block_delta", delta } }).repeat(400),
    line({
      type: "assistant",
      message: { content: [{ type: "text", text: " wörd".repeat(400) }], usage: {} },
    }),
    line({
      type: "assistant",
      message: { content: [{ type: "tool_use", id: "t", name: "Read", input: { path: "a" } }] },
    }),
    line({
      type: "user",
      message: { content: [{ type: "tool_result", tool_use_id: "t", content: "x\n".repeat(5000) }] },
    }),
  ].join("");
  for (let written = 0; written < bytes; written += Buffer.byteLength(round)) {
    await new Promise((flushed) => process.stdout.write(round, flushed));
  }
  process.stdout.write(line({ type: "result", num_turns: 1 }));
}
