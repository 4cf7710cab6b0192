/**
 * Tells an agent's notes on the way from its answer. Each text is saved as the answer, until a step after it shows that
 * it was a note. So a chat can tell the two apart at any moment, also when the app is killed in the middle of a turn.
 */

import type { ChatMessage } from "../../../common/contract/records/chat-message.ts";
import { isAgentText, isStep } from "../../../common/rules/chats/turn-answer.ts";
import type { Chats } from "../../chats/index.ts";
import type { AgentEvent } from "../../engine/index.ts";
import type { Turn } from "../../turns/index.ts";

const STEP_EVENTS: ReadonlySet<AgentEvent["kind"]> = new Set(["tool", "agent-start", "agent-task"]);

export class InterimNotes {
  readonly #turn: Turn;
  readonly #chats: Pick<Chats, "readChat" | "updateMessage">;
  #lastRowBeforeRun: string | undefined;
  /** Codex says itself what is a note. */
  #cliLabels = false;
  /** Notes that the window hears of when the run is over, so none is redrawn while the user reads it. */
  readonly #untold = new Map<string, ChatMessage>();

  constructor(turn: Turn, chats: Pick<Chats, "readChat" | "updateMessage">) {
    this.#turn = turn;
    this.#chats = chats;
  }

  runBegins(): void {
    this.#lastRowBeforeRun = this.#rows().at(-1)?.id;
    this.#cliLabels = false;
  }

  labelled(event: AgentEvent): AgentEvent {
    if (event.kind !== "text") return event;
    this.#cliLabels ||= event.phase !== undefined;
    return { ...event, phase: event.phase ?? "final_answer" };
  }

  /** To be called once the event's own row is saved. */
  passed({ kind }: AgentEvent): void {
    if (this.#cliLabels || !STEP_EVENTS.has(kind)) return;
    const rows = this.#rows();
    // A call that only keeps the plan may follow the answer.
    if (!rows.at(-1) || !isStep(rows.at(-1)!)) return;
    for (const row of rows.slice(0, -1).reverse()) {
      // Texts before a message that the user added were the answer to the message before that one.
      if (row.id === this.#lastRowBeforeRun || row.role === "user" || isStep(row)) return;
      this.#markAsNote(row);
    }
  }

  /** Marks all texts of the run as notes, because the answer is still to come from another run. */
  markWholeRun(): void {
    const rows = this.#rows();
    const before = rows.findLastIndex(({ id }) => id === this.#lastRowBeforeRun);
    if (before >= 0) for (const row of rows.slice(before + 1)) this.#markAsNote(row);
    this.tell();
  }

  tell(): void {
    for (const message of this.#untold.values()) this.#turn.rows.tell({ kind: "message-update", message });
    this.#untold.clear();
  }

  #markAsNote(row: ChatMessage): void {
    if (!isAgentText(row) || row.phase === "commentary") return;
    const note = this.#chats.updateMessage(this.#turn.address, row.id, { phase: "commentary" });
    if (note) this.#untold.set(note.id, note);
  }

  #rows(): readonly ChatMessage[] {
    return this.#chats.readChat(this.#turn.address)?.messages ?? [];
  }
}
