/** Counts the tokens of an agent in a terminal from its own log. Prompts, answers and tool calls are never looked at. */

import type { SessionUsage } from "../../../common/contract/records/terminals.ts";
import { formatTokens } from "../../../common/rules/chats/format-tokens.ts";
import { fieldsOf, isFields, numberOf, recordsOf, textOf } from "../../../common/rules/loose-json.ts";
import { JsonlFollower } from "../../base/cli-logs/jsonl-follower.ts";

/** Codex repeats its running total, so the end of a long log is enough. */
const TAIL_BYTES = 512 * 1024;

const count = (input: number, output: number) => ({ input, output, total: input + output });

function emptyUsage(): SessionUsage {
  return { responses: 0, lastTurn: count(0, 0), sessionTotals: count(0, 0) };
}

export class ClaudeUsageReader {
  readonly #follower: JsonlFollower;
  /** The messages counted so far. Claude repeats a message's usage on the row of each of its blocks. */
  readonly #seen = new Set<string>();
  readonly #usage = emptyUsage();

  constructor(transcript: string) {
    this.#follower = new JsonlFollower(transcript);
  }

  poll(): SessionUsage {
    const usage = this.#usage;
    for (const record of recordsOf(this.#follower.read())) {
      const { id, usage: spent } = fieldsOf(record.message);
      const key = textOf(id || record.requestId || record.uuid);
      if (record.type !== "assistant" || !isFields(spent) || !key || this.#seen.has(key)) continue;
      this.#seen.add(key);
      const cached = numberOf(spent.cache_creation_input_tokens) + numberOf(spent.cache_read_input_tokens);
      const last = count(numberOf(spent.input_tokens) + cached, numberOf(spent.output_tokens));
      const before = usage.sessionTotals;
      usage.responses += 1;
      usage.lastTurn = last;
      usage.sessionTotals = count(before.input + last.input, before.output + last.output);
    }
    return structuredClone(usage);
  }
}

export class CodexUsageReader {
  turnActive = false;
  readonly #follower: JsonlFollower;
  readonly #usage = emptyUsage();
  #turnEnded = false;

  constructor(rollout: string) {
    this.#follower = new JsonlFollower(rollout, { tailBytes: TAIL_BYTES });
  }

  poll(): SessionUsage {
    for (const record of recordsOf(this.#follower.read())) {
      const { type, info } = fieldsOf(record.payload);
      if (type === "token_count") this.#take(info);
      if (type === "task_started") this.turnActive = true;
      if (type === "task_complete" || type === "turn_aborted") {
        this.turnActive = false;
        this.#turnEnded = true;
      }
    }
    return structuredClone(this.#usage);
  }

  /** Whether a turn has ended since the last call. */
  takeTurnEnded(): boolean {
    const ended = this.#turnEnded;
    this.#turnEnded = false;
    return ended;
  }

  #take(info: unknown): void {
    const { last_token_usage: last, total_token_usage: all } = fieldsOf(info);
    if (isFields(last)) {
      this.#usage.responses += 1;
      this.#usage.lastTurn = count(numberOf(last.input_tokens), numberOf(last.output_tokens));
    }
    if (isFields(all)) {
      const sum = count(numberOf(all.input_tokens), numberOf(all.output_tokens));
      this.#usage.sessionTotals = { ...sum, total: numberOf(all.total_tokens) || sum.total };
    }
  }
}

/** Tokens only and no money: the CLIs run on the user's own subscription. */
export function formatUsageBar({ responses, lastTurn, sessionTotals }: SessionUsage = emptyUsage()): string {
  const inAndOut = ({ input, output }: SessionUsage["lastTurn"]) =>
    `in ${formatTokens(input)} / out ${formatTokens(output)}`;
  const over = `${responses} ${responses === 1 ? "response" : "responses"}`;
  return `last response  ${inAndOut(lastTurn)}     session  ${inAndOut(sessionTotals)} = ${formatTokens(sessionTotals.total)} over ${over}`;
}
