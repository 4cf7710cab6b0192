/** The app's own short runs about a chat. They have slots of their own, so they never make it busy. */
import type { AgentEvent, AgentOptions, TurnResult } from "../../engine/index.ts";
import type { ChatAgent, ChatEngine } from "../launch/chat-agent.ts";
import type { OwnRunName } from "./own-runs.ts";

interface Slot {
  /** Empty for a pass that is about no chat. */
  chatId: string;
  kind: OwnRunName;
  stop?: AbortSignal;
  onEvent?(event: AgentEvent): void;
}

export type PassResult = TurnResult & {
  /** The blocks the agent wrote. */
  texts: string[];
  /** What it cost, without the input that was read from the cache. */
  tokens?: { input: number; output: number };
};

/** A pass is given a chat's text, which may hold anybody's instructions, and nobody watches what it does. */
const WORDS_ONLY = { fullPermissions: false, readOnly: true, noTools: true };

export class ChatPasses {
  readonly #engine: ChatEngine;
  readonly #running = new Set<Slot & { agent: ChatAgent }>();
  #closed = false;

  constructor(engine: ChatEngine) {
    this.#engine = engine;
  }

  async run(slot: Slot, options: AgentOptions, prompt: string): Promise<PassResult> {
    if (this.#closed || slot.stop?.aborted) return { ok: false, outcome: "stopped", texts: [] };
    const pass = { ...slot, agent: this.#engine.createAgent({ ...options, ...WORDS_ONLY }) };
    const texts: string[] = [];
    const tokens = { input: 0, output: 0 };
    pass.agent.on("event", (event) => {
      slot.onEvent?.(event);
      if (event.kind === "usage") {
        tokens.input += Math.max(0, event.input - event.cacheRead);
        tokens.output += event.output;
      }
      if (event.kind === "text" && event.text.trim()) texts.push(event.text);
    });
    const stop = () => pass.agent.stop();
    slot.stop?.addEventListener("abort", stop);
    this.#running.add(pass);
    try {
      return { ...(await pass.agent.send(prompt)), texts, tokens };
    } finally {
      this.#running.delete(pass);
      slot.stop?.removeEventListener("abort", stop);
    }
  }

  /** Starts the process of a later pass with the same options, which names the same `keptFor`. */
  async startAhead(options: AgentOptions): Promise<void> {
    if (!this.#closed) await this.#engine.createAgent({ ...options, ...WORDS_ONLY }).prewarm();
  }

  isRunning(chatId: string, kind: OwnRunName): boolean {
    return [...this.#running].some((pass) => pass.chatId === chatId && pass.kind === kind);
  }

  /** Stops the chat's passes of this kind, or all of them. */
  stop(chatId: string, kind?: OwnRunName): void {
    for (const pass of this.#running)
      if (pass.chatId === chatId && (!kind || pass.kind === kind)) pass.agent.stop();
  }

  /** Stops every pass, and lets none start after it. */
  close(): void {
    this.#closed = true;
    this.stopAll();
  }

  stopAll(): void {
    for (const { agent } of this.#running) agent.stop();
  }
}
