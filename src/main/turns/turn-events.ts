/** Turns what an agent emits into what the chat keeps and the window sees. */

import type { EditDiff } from "../../common/contract/records/chat-message.ts";
import { sanitize as sanitizeEdit } from "../../common/rules/chats/agent-edit-diff.ts";
import { isSignOutLine } from "../../common/rules/clis/agent-signed-out.ts";
import { asChosen } from "../base/files/links.ts";
import { addUsage, type MessageDraft } from "../chats/index.ts";
import type { AgentEvent, EventOf, TurnResult } from "../engine/index.ts";
import type { ChatAgent } from "./launch/chat-agent.ts";
import { chatFolder } from "./launch/run-env.ts";
import type { TurnRunner } from "./participant-runner.ts";
import type { Turn } from "./turn.ts";
import { createEventMasker } from "./turn-masking.ts";
import type { TurnServices } from "./turn-services.ts";
import { type Holdup, TurnTrouble } from "./turn-trouble.ts";

/** What a turn's events have told, for its end. */
export class TurnFacts {
  usage = addUsage();
  /** How long the conversation was at the first and at the last request. */
  contextFirst = 0;
  contextLast = 0;
  fastServed = false;
  fastNotice = "";
  /** The backup model that answered. */
  fallback = "";
}

export class TurnEvents {
  readonly seen = new TurnFacts();
  readonly #services: TurnServices;
  readonly #turn: Turn;
  readonly #hooks: TurnRunner;
  /** The rows of tools, by the id of their call. */
  readonly #toolRows = new Map<string, string>();
  readonly #openCalls = new Set<string>();
  readonly #trouble: TurnTrouble;
  readonly #liveUsage: { input: number; output: number };
  #threadId: string;
  /** Words that read like a sign-out, held back. If the turn goes on, they were only the agent's own. */
  #heldSignOutLine: MessageDraft | null = null;
  /** The turn's end has saved all words. An agent that outlives its turn would repeat them. */
  #finished = false;

  constructor(services: TurnServices, turn: Turn, hooks: TurnRunner) {
    const { input, output, cacheRead } = addUsage(turn.carried?.usage);
    this.#services = services;
    this.#turn = turn;
    this.#hooks = hooks;
    this.#trouble = new TurnTrouble(services, turn);
    this.#liveUsage = { input: Math.max(0, input - cacheRead), output };
    this.#threadId = turn.chat.sessionId;
  }

  listenTo(agent: ChatAgent): void {
    const mask = createEventMasker(this.#turn);
    if (this.#turn.carried) this.#turn.rows.tell({ kind: "usage-live", ...this.#liveUsage });
    // The listener never throws: the engine calls it while it reads the CLI's output.
    agent.on("event", (raw) => {
      if (this.#finished) return;
      try {
        const event = mask(raw);
        this.#hooks.call("onEvent", event);
        this.#take(event);
      } catch (error) {
        this.#services.reportError("turn-event", error);
      }
    });
  }

  /** Gives every row that is still open its last state, the participants' too. */
  finish(result: TurnResult): Holdup {
    this.#finished = true;
    if (result.ok || result.outcome === "stopped") this.#saveHeldSignOutLine();
    // Not every CLI says that a call has ended. In a turn that went well, all have.
    if (result.ok) for (const toolUseId of this.#openCalls) this.#toolRuns(toolUseId, false);
    this.#hooks.call("beforeClosingRow", result);
    return this.#trouble.finish(result);
  }

  #take(event: AgentEvent): void {
    const { seen } = this;
    const { rows } = this.#turn;
    switch (event.kind) {
      case "delta":
      case "note":
        if (event.text) rows.tell(event);
        break;
      case "opening":
        rows.tell({
          kind: "working",
          text: event.program && `${event.isUpdating ? "Updating" : "Starting"} ${event.program}`,
        });
        break;
      case "job-wait":
        rows.tell(event);
        break;
      case "text":
      case "thinking":
        this.#words(event);
        break;
      case "tool":
        this.#tool(event);
        break;
      case "tool-edit":
        this.#edit(event);
        break;
      case "tool-ended":
      case "tool-result":
        this.#toolRuns(event.toolUseId, false);
        break;
      case "tool-refused":
        this.#toolRuns(event.toolUseId, false);
        this.#refused(event);
        break;
      case "error":
      case "retry":
        this.#trouble.report(event);
        break;
      case "rate-limit":
        this.#trouble.limit(event);
        break;
      case "session":
        this.#session(event);
        break;
      case "usage":
      case "usage-live":
        this.#usage(event);
        break;
      case "context":
      case "context-window":
        this.#context(event);
        break;
      case "summed-up":
        this.#summedUp();
        break;
      case "speed":
        seen.fastServed ||= event.speed === "fast";
        break;
      case "fast-notice":
        seen.fastNotice = event.text;
        break;
      case "model-fallback":
        seen.fallback = event.model;
        break;
    }
  }

  #words(event: EventOf<"text" | "thinking">): void {
    const draft = { role: "assistant", ...event } as const;
    if (event.kind === "text" && isSignOutLine(event.text)) {
      if (this.#heldSignOutLine?.text !== event.text) this.#saveHeldSignOutLine();
      this.#heldSignOutLine = draft;
      this.#trouble.signedOut = true;
      return;
    }
    this.#saveHeldSignOutLine();
    this.#turn.rows.add(draft);
  }

  #saveHeldSignOutLine(): void {
    if (!this.#heldSignOutLine) return;
    this.#turn.rows.add(this.#heldSignOutLine);
    this.#heldSignOutLine = null;
    this.#trouble.signedOut = false;
  }

  #tool({ name, detail, edit, toolUseId }: EventOf<"tool">): void {
    this.#saveHeldSignOutLine();
    const row = this.#turn.rows.add({
      role: "assistant",
      kind: "tool",
      name,
      text: detail,
      edit: edit && this.#asChosen(edit),
    });
    if (!row || !toolUseId) return;
    this.#toolRows.set(toolUseId, row.id);
    this.#toolRuns(toolUseId, true);
  }

  #toolRuns(toolUseId: string, running: boolean): void {
    const messageId = this.#toolRows.get(toolUseId);
    if (!messageId) return;
    if (running) this.#openCalls.add(toolUseId);
    else this.#openCalls.delete(toolUseId);
    // The saved row is for an agent that takes the work up later. The window gets news of its own below.
    // After Stop a CLI also answers the calls that it has cut off, which doesn't make them done.
    if (running || !this.#turn.stopped.aborted)
      this.#services.chats.updateMessage(this.#turn.address, messageId, { running: running || undefined });
    this.#turn.rows.tell({ kind: "tool-runs", messageId, running });
  }

  #edit(event: EventOf<"tool-edit">): void {
    const row = this.#toolRows.get(event.toolUseId);
    const edit = sanitizeEdit(event.edit);
    if (row && edit) this.#turn.rows.patch(row, { edit: this.#asChosen(edit) });
  }

  #asChosen(edit: EditDiff): EditDiff {
    const { address, chat } = this.#turn;
    const folder = chatFolder(this.#services, address.repoPath, chat);
    return { ...edit, files: edit.files.map((file) => ({ ...file, path: asChosen(file.path, folder) })) };
  }

  #refused({ toolUseId }: EventOf<"tool-refused">): void {
    const row = this.#toolRows.get(toolUseId);
    if (row) this.#turn.rows.patch(row, { refused: true });
  }

  #session({ sessionId }: EventOf<"session">): void {
    this.#threadId = sessionId || this.#threadId;
    this.#services.chats.setSession(this.#turn.address, this.#turn.threadKey, sessionId);
  }

  #usage(event: EventOf<"usage" | "usage-live">): void {
    const { address, rows } = this.#turn;
    if (event.kind === "usage") {
      if (event.totalAfter) this.#services.chats.takeTurnUsage(address, this.#threadId, event.totalAfter);
      const own = event.threadTotal
        ? this.#services.chats.takeTurnUsage(address, this.#threadId, event)
        : event;
      this.seen.usage = addUsage(this.seen.usage, own);
      return;
    }
    this.#liveUsage.input += event.input;
    this.#liveUsage.output += event.output;
    rows.tell({ kind: "usage-live", ...this.#liveUsage });
  }

  #context(event: EventOf<"context" | "context-window">): void {
    const { chats } = this.#services;
    const { address, threadKey, rows } = this.#turn;
    if (event.kind === "context" && event.tokens > 0) {
      this.seen.contextFirst ||= event.tokens;
      this.seen.contextLast = event.tokens;
    }
    const chat = chats.readChat(address);
    // The figures of an agent that the user has switched away from say nothing about the new one.
    const figures = chat && chats.currentKey(chat) === threadKey && chats.setContext(address, event);
    if (figures) rows.tell({ kind: "context", ...figures });
  }

  /** The old size no longer holds, and the thread's next request tells the new one. */
  #summedUp(): void {
    const { chats } = this.#services;
    const { address, threadKey, rows } = this.#turn;
    const chat = chats.readChat(address);
    if (!chat || chats.currentKey(chat) !== threadKey) return;
    chats.updateChat(address, { contextTokens: 0 }, { quiet: true });
    rows.tell({ kind: "context", tokens: 0, window: chat.contextWindow });
  }
}
