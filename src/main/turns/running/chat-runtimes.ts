/** Which chats are answering. Only the main process knows; windows hear of it and ask. */
import type { ChatAddress } from "../../../common/contract/records/chat.ts";
import type { ChatNews } from "../../../common/contract/records/chat-event.ts";
import type { ChatAgent } from "../launch/chat-agent.ts";
import type { AgentLogin } from "./own-runs.ts";

/** A chat's one send in flight, from the moment it is let in until it has answered. */
export interface Admission {
  /** Set by Stop at any moment, also while there is no agent to stop yet. */
  readonly stopped: AbortSignal;
  /** The agent exists now, and the window begins its working line. */
  register(agent: ChatAgent, startedAt: number): void;
  leave(): void;
}

interface Send {
  stop: AbortController;
  left: PromiseWithResolvers<void>;
  agent?: ChatAgent;
  /** Nothing of the turn runs but jobs, which outlive the app, and their outcome is told at its next start. */
  waitsForJob?: boolean;
  /** The requests of the cards that wait for the user. */
  asked: Set<string>;
}

export class ChatRuntimes {
  readonly #tell: (chatId: string, news: ChatNews) => void;
  readonly #sends = new Map<string, Send>();
  /** How many pieces of work still follow each chat's turns. */
  readonly #afterTurnWork = new Map<string, number>();
  /** Tabs that were closed while their chat worked, and wait for that to end. */
  readonly closing = new Map<string, ChatAddress>();
  /** Chats whose tab was closed and whose processes were let go. */
  readonly closed = new Set<string>();
  /** When each chat's process was last started ahead, and with what. */
  readonly startedAhead = new Map<string, { at: number; launch: string }>();
  /** The id of the user's row that opened each chat's latest turn in this copy of the app. */
  readonly lastAsked = new Map<string, string>();
  /** Whom each chat's last message went to. */
  readonly toldLast = new Map<string, AgentLogin>();
  #quitting = false;

  constructor(tell: (chatId: string, news: ChatNews) => void) {
    this.#tell = tell;
  }

  /** Null while the chat has a send in flight. */
  admit(chatId: string): Admission | null {
    if (this.#sends.has(chatId)) return null;
    const send: Send = { stop: new AbortController(), left: Promise.withResolvers(), asked: new Set() };
    this.#sends.set(chatId, send);
    return {
      stopped: send.stop.signal,
      register: (agent, startedAt) => {
        send.agent = agent;
        agent.on("event", (event) => {
          if (event.kind === "job-wait") send.waitsForJob = event.waiting;
          const { size } = send.asked;
          if (event.kind === "approval") send.asked.add(event.approval.requestId);
          if (event.kind === "approval-closed") send.asked.delete(event.requestId);
          const waiting = send.asked.size > 0;
          if (waiting !== size > 0) this.#tell(chatId, { kind: "asks-user", waiting });
        });
        this.#tell(chatId, { kind: "activity", startedAt });
      },
      leave: () => {
        this.#sends.delete(chatId);
        if (send.agent) this.#tell(chatId, { kind: "activity", startedAt: 0 });
        send.left.resolve();
      },
    };
  }

  agentOf(chatId: string): ChatAgent | undefined {
    return this.#sends.get(chatId)?.agent;
  }

  answering(): string[] {
    return [...this.#sends.keys()];
  }

  asksUser(chatId: string): boolean {
    return (this.#sends.get(chatId)?.asked.size ?? 0) > 0;
  }

  /** The turn's agent does nothing now: it waits for the user, or for a job. */
  isWaiting(chatId: string): boolean {
    return this.asksUser(chatId) || this.#sends.get(chatId)?.waitsForJob === true;
  }

  /** An answer is being written, or prepared. */
  isWriting(chatId: string): boolean {
    const send = this.#sends.get(chatId);
    return send !== undefined && !send.waitsForJob;
  }

  /** How many answers a quit would cut off. */
  countAtWork(): number {
    return [...this.#sends.values()].filter(({ waitsForJob }) => !waitsForJob).length;
  }

  isAnswering(chatId: string): boolean {
    return this.#sends.has(chatId);
  }

  /** A turn runs, or work that follows one. */
  isWorking(chatId: string): boolean {
    return this.isAnswering(chatId) || this.#afterTurnWork.has(chatId);
  }

  isClosed(chatId: string): boolean {
    return this.closed.has(chatId) || this.closing.has(chatId);
  }

  get isQuitting(): boolean {
    return this.#quitting;
  }

  /** Resolves when the send has left. Null when there is none. */
  stop(chatId: string): Promise<void> | null {
    const send = this.#sends.get(chatId);
    send?.stop.abort();
    return send?.left.promise ?? null;
  }

  async quit(): Promise<void> {
    this.#quitting = true;
    await Promise.all(this.answering().map((chatId) => this.stop(chatId)));
  }

  /** The chat counts as working until the work has ended. */
  async afterTurnWork(chatId: string, work: () => Promise<unknown>): Promise<void> {
    this.#count(chatId, 1);
    try {
      await work();
    } finally {
      this.#count(chatId, -1);
    }
  }

  #count(chatId: string, change: 1 | -1): void {
    const count = (this.#afterTurnWork.get(chatId) ?? 0) + change;
    if (count > 0) this.#afterTurnWork.set(chatId, count);
    else this.#afterTurnWork.delete(chatId);
  }
}
