/** What the messages of a chat have cost. */
import type { ChatTotals } from "../../common/contract/records/chat.ts";
import type { ChatMessage } from "../../common/contract/records/chat-message.ts";
import { numberOf } from "../../common/rules/loose-json.ts";

/** A review adds its tokens, but is no turn. */
export function counted(totals: ChatTotals, messages: ChatMessage[], sign: 1 | -1): ChatTotals {
  const moved = (total: number, figure: unknown) => Math.max(0, total + sign * numberOf(figure));
  return messages.reduce((sum, message) => {
    if (!("usage" in message) || !message.usage) return sum;
    return {
      input: moved(sum.input, message.usage.input),
      output: moved(sum.output, message.usage.output),
      costUsd: moved(sum.costUsd, message.usage.costUsd),
      turns: moved(sum.turns, message.kind === "review" ? 0 : 1),
    };
  }, totals);
}
