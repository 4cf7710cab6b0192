/** The rows of the subagents that a turn starts: written when one begins, finished in place when it ends. */
import type { Clock } from "../../../base/clock.ts";
import type { HelperMessage, HelperStep } from "../../../contract/records/chat-message.ts";
import type { AgentEvent, EventOf } from "../../engine/index.ts";
import type { ChatRows } from "../chat-rows.ts";
import type { TurnHooks, TurnParticipant } from "../participant.ts";

const MAX_KEPT_STEPS = 200;

interface Helper {
  messageId: string;
  startedAt: number;
  /** The newest ones; `tools` counts all. */
  steps: HelperStep[];
  tools: number;
  done: boolean;
}

type HelperEvent = EventOf<"agent-task" | "agent-delta" | "agent-result" | "tool-result">;

export function helperRows({ clock }: { clock: Clock }): TurnParticipant {
  return { name: "helper-rows", begin: ({ rows }) => new HelperRows(rows, clock) };
}

class HelperRows implements TurnHooks {
  readonly #rows: ChatRows;
  readonly #clock: Clock;
  /** By the id of the call that launched each, and by its task's id once that is known. */
  readonly #helpers = new Map<string, Helper>();

  constructor(rows: ChatRows, clock: Clock) {
    this.#rows = rows;
    this.#clock = clock;
  }

  onEvent(event: AgentEvent): void {
    switch (event.kind) {
      case "agent-start":
        this.#start(event);
        break;
      case "agent-task":
      case "agent-delta":
      case "agent-result":
      case "tool-result":
        this.#follow(event);
        break;
    }
  }

  /** No answer can come once the turn is over, and left alone they would show as running for ever. */
  beforeClosingRow(): void {
    for (const helper of this.#helpers.values()) if (!helper.done) this.#finish(helper, { stranded: true });
  }

  #start({ agentId, name, askedTo }: EventOf<"agent-start">): void {
    const row = this.#rows.add({ role: "assistant", kind: "agent", text: "", name, askedTo });
    if (row)
      this.#helpers.set(agentId, { messageId: row.id, startedAt: row.at, steps: [], tools: 0, done: false });
  }

  #follow(event: HelperEvent): void {
    const byAgent = "agentId" in event ? this.#helpers.get(event.agentId) : undefined;
    const helper = byAgent ?? ("toolUseId" in event ? this.#helpers.get(event.toolUseId) : undefined);
    if (!helper || helper.done) return;

    if (event.kind === "agent-task") this.#helpers.set(event.agentId, helper);
    else if (event.kind === "agent-delta") this.#step(helper, event);
    // This result says only that the helper went to the background. Its answer comes later.
    else if (event.kind === "agent-result" || !event.launched) this.#answer(helper, event);
  }

  #step(helper: Helper, { text = "", tool, detail }: EventOf<"agent-delta">): void {
    const at = this.#clock.now();
    if (tool !== undefined) {
      helper.tools++;
      helper.steps = [...helper.steps.slice(1 - MAX_KEPT_STEPS), { tool, detail, at }];
    }
    const { messageId, tools } = helper;
    this.#rows.tell({ kind: "agent-delta", messageId, text, at, tools, tool, detail, stepsTotal: tools });
  }

  #answer(helper: Helper, event: EventOf<"agent-result" | "tool-result">): void {
    const { text, usage } = event;
    this.#finish(helper, {
      text,
      tokens: usage?.tokens ?? 0,
      ...(usage?.durationMs && { durationMs: usage.durationMs }),
      ...(usage?.tools && { tools: usage.tools }),
      ...(event.kind === "agent-result" && event.status !== "completed" && { failed: event.status }),
    });
  }

  #finish(helper: Helper, facts: Partial<HelperMessage>): void {
    const { messageId, startedAt, steps, tools } = helper;
    helper.done = true;
    const durationMs = this.#clock.now() - startedAt;
    this.#rows.patch(messageId, { done: true, durationMs, tools, steps, stepsTotal: tools, ...facts });
  }
}
