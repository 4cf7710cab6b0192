/** Follows each turn of a chat by counts, times and kinds. What was said and done in it stays where it is. */
import { randomUUID } from "node:crypto";
import type { ProductEvent } from "../../common/rules/analytics/events.ts";
import type { Fields } from "../../common/rules/loose-json.ts";
import type { Clock } from "../base/clock.ts";
import type { AgentEvent, EventOf } from "../engine/index.ts";
import type { Turn, TurnEnd, TurnParticipant } from "../turns/index.ts";
import { cliDetails } from "./cli-details.ts";
import type { ProductAnalytics } from "./product-analytics.ts";
import type { Reference } from "./references.ts";

type ToolCategory = EventOf<"product-tool">["tool"]["category"];

const SHOWS_SKILL = /(?:^|\s)tamsel-skills\s+show\s/;
/**
 * The first match counts. The order differs from that in `engine/product-tools.ts`: here an MCP tool that
 * reads counts as reading.
 */
const CATEGORIES: [RegExp, ToolCategory][] = [
  [/bash|shell|exec|command/, "shell"],
  [/read|search|glob|grep/, "file_read"],
  [/edit|write|patch/, "file_write"],
  [/browser/, "browser"],
  [/connector/, "connector"],
];
const SIGNS_OF_LIFE: ReadonlySet<AgentEvent["kind"]> = new Set([
  "text",
  "tool",
  "tool-result",
  "usage",
  "session",
  "context",
]);

export interface TurnParts {
  analytics: ProductAnalytics;
  clock: Clock;
  reference: Reference;
  submitted(turn: Turn): void;
}

export function turnAnalytics(parts: TurnParts): TurnParticipant {
  /** A turn that is begun again on a new thread is still the same one. */
  const followed = new WeakMap<Turn, FollowedTurn>();

  return {
    name: "analytics",
    begin(turn) {
      const own = followed.get(turn) ?? new FollowedTurn(parts, turn);
      followed.set(turn, own);
      return {
        beforeSend: () => own.submitted(),
        onEvent: (event) => own.take(event),
        ended: (end) => own.ended(end),
      };
    },
  };
}

class FollowedTurn {
  readonly #parts: TurnParts;
  readonly #turn: Turn;
  readonly #id = randomUUID();
  readonly #openTools = new Map<string, { at: number; category: ToolCategory }>();
  readonly #endedTools = new Set<string>();
  #props: Fields | undefined;
  #toolCount = 0;
  #retries = 0;
  #isAnswering = false;
  #hasOutput = false;
  /** The CLI sends records of its tool calls. They tell more than its events, so those don't count. */
  #hasRecords = false;

  constructor(parts: TurnParts, turn: Turn) {
    this.#parts = parts;
    this.#turn = turn;
  }

  /** Called right before the agent starts, because the model is settled only then. */
  submitted(): undefined {
    if (this.#props) return;
    const { settings, trigger, request, chat, address, message } = this.#turn;
    const { reference, analytics } = this.#parts;
    if (trigger === "user" || trigger === "phone") analytics.interaction();
    this.#parts.submitted(this.#turn);
    this.#props = {
      ...cliDetails({ ...settings, cli: this.#turn.cli }),
      trigger,
      attachment_count: message.attachments?.length ?? 0,
      auto: chat.coderAuto,
      project_ref: reference(address.repoPath),
      chat_ref: reference(address.chatId),
    };
    this.#tell("agent_turn_submitted", {}, this.#turn.startedAt);
    if (trigger === "schedule" && request.origin !== "schedule")
      analytics.track("agent_repeat_run_started", { cli: this.#turn.cli, trigger });
  }

  take(event: AgentEvent): void {
    if (!this.#isAnswering && SIGNS_OF_LIFE.has(event.kind)) {
      this.#isAnswering = true;
      this.#tell("agent_turn_started");
    }
    switch (event.kind) {
      case "text":
        if (this.#hasOutput || !event.text.trim()) break;
        this.#hasOutput = true;
        this.#tell("agent_first_output_received", {
          time_to_first_output_ms: this.#since(this.#turn.startedAt),
        });
        break;
      case "product-tool":
        this.#hasRecords = true;
        this.#takeRecord(event.tool);
        break;
      case "tool":
        if (this.#hasRecords) break;
        this.#toolBegan(event.toolUseId ?? event.name, categoryOf(event.name));
        if (SHOWS_SKILL.test(event.detail)) this.#skillUsed();
        break;
      case "tool-result":
      case "tool-refused":
        if (!this.#hasRecords) this.#toolEnded(event.toolUseId, "other", event.kind === "tool-result");
        break;
      case "retry":
        this.#tell("agent_turn_retried", { attempt_count: ++this.#retries, error_code: "provider" });
        break;
    }
  }

  ended({ result, usage }: TurnEnd): undefined {
    this.submitted();
    const { clock, analytics } = this.#parts;
    const duration_ms = clock.now() - this.#turn.startedAt;
    // A CLI that tells no cost reports 0.
    const isCostKnown = usage.costUsd > 0;
    const ending = result.ok ? "agent_turn_completed" : "agent_turn_failed";
    this.#tell(result.outcome === "stopped" ? "agent_turn_cancelled" : ending, {
      duration_ms,
      has_output: this.#hasOutput,
      tool_call_count: this.#toolCount,
      input_tokens: usage.input,
      output_tokens: usage.output,
      cache_read_tokens: usage.cacheRead,
      cost_known: isCostKnown,
      ...(isCostKnown && { cost_usd: usage.costUsd }),
    });
    const { trigger, cli } = this.#turn;
    if (trigger === "schedule")
      analytics.track("agent_repeat_run_completed", { cli, trigger, duration_ms, success: result.ok });
  }

  #takeRecord({ action, id, category, success, skillUsed }: EventOf<"product-tool">["tool"]): void {
    if (this.#endedTools.has(id)) return;
    if (skillUsed && !this.#openTools.has(id)) this.#skillUsed();
    if (action === "start") this.#toolBegan(id, category);
    else {
      this.#toolEnded(id, category, success);
      this.#endedTools.add(id);
    }
  }

  #toolBegan(id: string, category: ToolCategory): void {
    if (this.#openTools.has(id)) return;
    this.#openTools.set(id, { at: this.#parts.clock.now(), category });
    this.#toolCount += 1;
  }

  #toolEnded(id: string, category: ToolCategory, success: boolean | undefined): void {
    const began = this.#openTools.get(id);
    this.#openTools.delete(id);
    if (!began && this.#hasRecords) this.#toolCount += 1;
    this.#tell("agent_tool_completed", {
      tool_category: began?.category ?? category,
      success,
      duration_ms: began && this.#since(began.at),
    });
  }

  #skillUsed(): void {
    this.#tell("agent_skill_used", { skill_category: "private" });
  }

  #tell(event: ProductEvent, props: Fields = {}, time?: number): void {
    this.#parts.analytics.track(event, { ...this.#props, ...props }, { operationId: this.#id, time });
  }

  #since(time: number): number {
    return this.#parts.clock.now() - time;
  }
}

function categoryOf(name: string): ToolCategory {
  const lower = name.toLowerCase();
  return CATEGORIES.find(([words]) => words.test(lower))?.[1] ?? "other";
}
