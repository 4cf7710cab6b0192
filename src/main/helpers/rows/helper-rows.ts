/** The rows that a chat has for its helpers: written when one begins, and finished in place when it ends. */

import type { HelperMessage } from "../../../common/contract/records/chat-message.ts";
import type { HelperLog } from "../../../common/contract/records/chat-work.ts";
import type { Clock } from "../../base/clock.ts";
import type { AgentEvent, EventOf } from "../../engine/index.ts";
import type { Turn } from "../../turns/index.ts";
import type { WatchedHelper } from "../watch/watched-helper.ts";
import { StepLog } from "./step-log.ts";

interface Row {
  readonly messageId: string;
  readonly startedAt: number;
  /** The rows of the turn that made it. They can still be changed after that turn. */
  readonly rows: Turn["rows"];
  log: StepLog;
  done: boolean;
  /** The helper has outlived its turn, and the chat's watch tells how it goes on. */
  held: boolean;
}

type HelperEvent = EventOf<"agent-task" | "agent-delta" | "agent-result" | "tool-result">;

/** For a CLI whose turns tell of each helper as it works. */
export class HelperRows {
  readonly #clock: Clock;
  /** The rows by the id of the call that launched each helper, and by its task's id once that is known. */
  readonly #rows = new Map<string, Row>();

  constructor(clock: Clock) {
    this.#clock = clock;
  }

  /** Whether any helper has outlived its turn. It may still work, or be roused again. */
  get holdsAny(): boolean {
    return [...this.#rows.values()].some(({ held }) => held);
  }

  messageIdOf({ taskId, toolUseId }: WatchedHelper): string {
    return (this.#rows.get(taskId) ?? this.#rows.get(toolUseId))?.messageId ?? "";
  }

  /** Null once the helper has ended: its row then holds the steps. */
  logOf(messageId: string): HelperLog | null {
    const row = [...this.#rows.values()].find((row) => row.messageId === messageId && !row.done);
    return row?.log.snapshot() ?? null;
  }

  /** An event of the running turn. What concerns a helper of an earlier one comes through the watch. */
  onTurnEvent(event: AgentEvent, rows: Turn["rows"]): void {
    if (event.kind === "agent-start") this.#start(event, rows);
    else if (isHelperEvent(event)) this.#follow(event, (row) => !row.held && !row.done);
  }

  onWatchEvent(event: AgentEvent): void {
    if (event.kind === "agent-delta" || event.kind === "agent-result") this.#follow(event, (row) => row.held);
  }

  reopen(taskId: string): void {
    const row = this.#rows.get(taskId);
    if (!row?.held || !row.done) return;
    row.done = false;
    row.log = new StepLog();
    row.rows.patch(row.messageId, { done: false, failed: "" });
  }

  /** The helper ended without a further answer: its process went away, or what it waited for. */
  close({ taskId, status, tokens, tools, durationMs }: WatchedHelper): void {
    const row = this.#rows.get(taskId);
    if (!row?.held || row.done) return;
    this.#finish(row, {
      failed: status === "completed" ? "" : status,
      tokens,
      ...(tools && { tools }),
      ...(durationMs && { durationMs }),
    });
  }

  /** A helper that still runs keeps its row open. No answer can come for any other. */
  turnEnds(isStillRunning: (taskId: string) => boolean): void {
    for (const [id, row] of this.#rows) if (!row.done && isStillRunning(id)) row.held = true;
    for (const row of this.#rows.values()) if (!row.done && !row.held) this.#finish(row, { stranded: true });
  }

  /** Forgets the rows of finished helpers that no list names any more. */
  tidy(isKnown: (taskId: string) => boolean): void {
    for (const [id, row] of this.#rows) if (row.done && !isKnown(id)) this.#rows.delete(id);
  }

  #start({ agentId, name, askedTo }: EventOf<"agent-start">, rows: Turn["rows"]): void {
    const message = rows.add({ role: "assistant", kind: "agent", text: "", name, askedTo });
    if (!message) return;
    const { id: messageId, at: startedAt } = message;
    this.#rows.set(agentId, { messageId, startedAt, rows, log: new StepLog(), done: false, held: false });
  }

  #follow(event: HelperEvent, isConcerned: (row: Row) => boolean): void {
    const byAgent = "agentId" in event ? this.#rows.get(event.agentId) : undefined;
    const row = byAgent ?? ("toolUseId" in event ? this.#rows.get(event.toolUseId) : undefined);
    if (!row || !isConcerned(row)) return;

    if (event.kind === "agent-task") this.#rows.set(event.agentId, row);
    else if (event.kind === "agent-delta") this.#step(row, event);
    // This result says only that the helper went to the background. Its answer comes later.
    else if (event.kind === "agent-result" || !event.launched) this.#answer(row, event);
  }

  #step({ messageId, rows, log }: Row, { text = "", tool, detail }: EventOf<"agent-delta">): void {
    const at = this.#clock.now();
    if (tool === undefined) log.say(text);
    else log.add({ tool, detail, at });
    const { total } = log;
    rows.tell({ kind: "agent-delta", messageId, text, at, tools: total, tool, detail, stepsTotal: total });
  }

  #answer(row: Row, event: EventOf<"agent-result" | "tool-result">): void {
    const { text, usage } = event;
    const isResult = event.kind === "agent-result";
    this.#finish(row, {
      text,
      tokens: usage?.tokens ?? 0,
      ...(usage?.durationMs && { durationMs: usage.durationMs }),
      ...(usage?.tools && { tools: usage.tools }),
      failed: isResult && event.status !== "completed" ? event.status : "",
    });
  }

  #finish(row: Row, facts: Partial<HelperMessage>): void {
    const { messageId, startedAt, rows, log } = row;
    const { steps, total } = log.snapshot();
    row.done = true;
    const durationMs = this.#clock.now() - startedAt;
    rows.patch(messageId, { done: true, durationMs, tools: total, steps, stepsTotal: total, ...facts });
  }
}

function isHelperEvent(event: AgentEvent): event is HelperEvent {
  return ["agent-task", "agent-delta", "agent-result", "tool-result"].includes(event.kind);
}
