/** The app's own short runs about a chat. They have slots of their own, so they never make it busy. */
import type { AgentOptions, TurnResult } from "../../engine/index.ts";
import type { ChatAgent, ChatEngine } from "../launch/chat-agent.ts";

export type PassKind = "title" | "summary";

export interface PassResult extends TurnResult {
  /** The blocks the agent wrote. */
  texts: string[];
}

export class ChatPasses {
  readonly #engine: ChatEngine;
  readonly #running = new Set<{ chatId: string; kind: PassKind; agent: ChatAgent }>();

  constructor(engine: ChatEngine) {
    this.#engine = engine;
  }

  async run(
    slot: { chatId: string; kind: PassKind },
    options: AgentOptions,
    prompt: string,
  ): Promise<PassResult> {
    const pass = { ...slot, agent: this.#engine.createAgent({ ...options, fullPermissions: false }) };
    const texts: string[] = [];
    pass.agent.on("event", (event) => {
      if (event.kind === "text" && event.text.trim()) texts.push(event.text);
    });
    this.#running.add(pass);
    try {
      return { ...(await pass.agent.send(prompt)), texts };
    } finally {
      this.#running.delete(pass);
    }
  }

  isRunning(chatId: string, kind: PassKind): boolean {
    return [...this.#running].some((pass) => pass.chatId === chatId && pass.kind === kind);
  }

  /** Without a kind, all of the chat's. */
  stop(chatId: string, kind?: PassKind): void {
    for (const pass of this.#running)
      if (pass.chatId === chatId && (!kind || pass.kind === kind)) pass.agent.stop();
  }

  stopAll(): void {
    for (const { agent } of this.#running) agent.stop();
  }
}
