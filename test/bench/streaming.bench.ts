/** The whole road of a word, in the real app: from the agent's event in the main process to a drawn frame. */
import { monitorEventLoopDelay } from "node:perf_hooks";
import type { ChatEvent } from "../../src/common/contract/records/chat-event.ts";
import type { Page } from "../../src/platform/desktop.ts";
import type { Action } from "../../stand-ins/agent-cli/script.ts";
import { type OpenApp, withApp } from "../app.ts";
import {
  CONVERSATION,
  makeProject,
  newChat,
  type Visitor,
  visitAgents,
  WORKING_LINE,
} from "../journeys/visitor.ts";
import { type Figure, ms, percentile } from "./figures.ts";

const CHATS = 8;
const TWO_FRAMES_MS = 2000 / 60;
const EVENTS = 100;
/** Slower than the page paints words, and out of step with the frames. */
const CALM_PACE_MS = 73;
const FAST_PACE_MS = 15;

const marked = (name: string) => Array.from({ length: EVENTS }, (_, number) => `${name}${number}x `);

export function measure(): Promise<Figure[]> {
  return withApp(async (open) => {
    const visitor = await visitAgents(open);
    await makeProject(open, visitor, "shop");
    const flood: Action = { say: "and some more words ".repeat(2000), paceMs: FAST_PACE_MS };
    const steps = marked("step").flatMap((run): Action[] => [{ run }, { pause: CALM_PACE_MS }]);
    open.computer.stage.play({
      claude: {
        replies: {
          "flood-me": [flood],
          calmly: [{ say: marked("calm"), paceMs: CALM_PACE_MS }, { until: "calm" }],
          quickly: [{ say: marked("fast"), paceMs: FAST_PACE_MS }, { until: "fast" }],
          "with tools": [...steps, { until: "step" }],
        },
      },
    });
    for (let chat = 1; chat < CHATS; chat++) {
      await newChat(visitor);
      await visitor.type("flood-me\n");
      await visitor.reads(CONVERSATION, "more words");
    }
    await newChat(visitor);

    const pushed = notePushes(visitor.page);
    const loop = monitorEventLoopDelay({ resolution: 1 });
    loop.enable();
    const calm = await delays(open, visitor, pushed, "calmly", "calm");
    const tools = await delays(open, visitor, pushed, "with tools", "step");
    const fast = await delays(open, visitor, pushed, "quickly", "fast");
    loop.disable();
    const streaming = open.app.turns.running().agents + 1;

    const row = (what: string, times: number[], limit?: number): Figure => {
      const late = percentile(times, 0.95);
      return {
        what: `${what} to a drawn frame, ${streaming} chats streaming, 95th percentile`,
        measured: ms(late),
        against: `${(late / (TWO_FRAMES_MS / 2)).toFixed(1)} frames, ${limit ? "at most 2" : "as words are painted 50 ms apart"}`,
        holds: limit === undefined ? undefined : late <= limit && streaming === CHATS,
      };
    };
    return [
      row("a word", calm, TWO_FRAMES_MS),
      row("a tool call", tools, TWO_FRAMES_MS),
      row("a word of a flood", fast),
      {
        what: "main loop of the app meanwhile, 99th percentile",
        measured: ms(loop.percentile(99) / 1e6),
        against: `at most 16 ms; longest ${ms(loop.max / 1e6)}`,
        holds: loop.percentile(99) / 1e6 <= 16,
      },
    ];
  });
}

/** When the main process had each marked piece, by the clock that both processes share. */
function notePushes(page: Page): Map<string, number> {
  const pushed = new Map<string, number>();
  const send = page.send.bind(page);
  page.send = (channel, payload) => {
    const event = payload as ChatEvent | undefined;
    const text = event?.kind === "delta" ? event.text : event?.kind === "message" ? event.message?.text : "";
    const mark = /\b[a-z]{4}\d+x/.exec(text ?? "")?.[0];
    if (mark && !pushed.has(mark)) pushed.set(mark, performance.timeOrigin + performance.now());
    send(channel, payload);
  };
  return pushed;
}

async function delays(
  open: OpenApp,
  visitor: Visitor,
  pushed: Map<string, number>,
  words: string,
  name: string,
) {
  // A message posted during a frame is delivered once that frame has been laid out and painted.
  const watching = visitor.page.run(`new Promise((resolve) => {
    const drawn = [];
    const { port1, port2 } = new MessageChannel();
    const list = document.querySelector("${CONVERSATION}");
    port1.onmessage = () => {
      const text = list.textContent;
      while (text.includes("${name}" + drawn.length + "x")) drawn.push(performance.timeOrigin + performance.now());
      if (drawn.length === ${EVENTS}) resolve(drawn);
      else requestAnimationFrame(() => port2.postMessage(0));
    };
    port2.postMessage(0);
  })`) as Promise<number[]>;
  await visitor.type(`${words}\n`);
  const drawn = await watching;
  open.computer.stage.release(name);
  await visitor.readsAll(WORKING_LINE, []);
  return drawn.map((at, number) => at - pushed.get(`${name}${number}x`)!);
}
