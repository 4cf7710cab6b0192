/** What a reviewer thinks, says and runs, as it comes, and what that costs. */

import type { ReviewLog } from "../../common/contract/records/chat-message.ts";
import type { TokenUsage } from "../../common/contract/records/usage.ts";
import { trimmed } from "../../common/rules/review/review-log.ts";
import type { AgentEvent } from "../engine/index.ts";

const MAX_DETAIL_CHARS = 200;
const FIGURES = ["input", "output", "cacheRead", "cacheWrite", "costUsd"] as const;

type Usage = Required<TokenUsage>;

export class WorkingLog {
  #log: ReviewLog = { entries: [], dropped: 0, tools: 0 };
  /** A CLI that streams repeats its fragments as whole blocks, which are then left out. */
  #streams = false;

  /** Whether the log has changed. */
  add(event: AgentEvent): boolean {
    const { entries } = this.#log;
    if (event.kind === "tool") {
      this.#log.tools++;
      const detail = event.detail.slice(0, MAX_DETAIL_CHARS);
      return this.#keep([...entries, { k: "tool", name: event.name || "tool", detail }]);
    }
    if (event.kind === "delta") {
      this.#streams = true;
      return this.#words(event.channel, event.text);
    }
    if ((event.kind !== "thinking" && event.kind !== "text") || this.#streams) return false;
    const last = entries.at(-1);
    const follows = last?.k === kindOf(event.kind) && !/\n\s*$/.test(last.t);
    return this.#words(event.kind, `${follows && event.text ? "\n\n" : ""}${event.text}`);
  }

  /** A copy, which later events leave alone. */
  snapshot(): ReviewLog {
    return { ...this.#log, entries: [...this.#log.entries] };
  }

  #words(channel: "text" | "thinking", text: string): boolean {
    if (!text) return false;
    const { entries } = this.#log;
    const [k, last] = [kindOf(channel), entries.at(-1)];
    return this.#keep(
      last?.k === k ? [...entries.slice(0, -1), { k, t: last.t + text }] : [...entries, { k, t: text }],
    );
  }

  #keep(all: ReviewLog["entries"]): true {
    const { entries, dropped } = trimmed(all);
    this.#log = { ...this.#log, entries, dropped: this.#log.dropped + dropped };
    return true;
  }
}

export function createReviewUsage() {
  let own: Usage | null = null;
  let thread: Usage | null = null;
  return {
    add(event: AgentEvent): void {
      if (event.kind !== "usage") return;
      // A thread's running total holds all that it reported before.
      if (event.threadTotal) thread = sum(event, null);
      else own = sum(event, own);
    },
    /** Undefined when the CLI told no usage. */
    result: (): Usage | undefined => (own || thread ? sum(own, thread) : undefined),
  };
}

function sum(one: Usage | null, other: Usage | null): Usage {
  const figures = FIGURES.map((name) => [name, Math.max(0, one?.[name] ?? 0) + (other?.[name] ?? 0)]);
  return Object.fromEntries(figures);
}

function kindOf(channel: "text" | "thinking"): "say" | "think" {
  return channel === "thinking" ? "think" : "say";
}
