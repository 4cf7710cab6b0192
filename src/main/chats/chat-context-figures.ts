/**
 * Figures that a busy agent reports again and again. They are saved only when they change, and leave the
 * chat's place in the lists alone.
 */
import type { ChatAddress } from "../../common/contract/records/chat.ts";
import type { TokenUsage } from "../../common/contract/records/usage.ts";
import { numberOf } from "../../common/rules/loose-json.ts";
import type { ChatFiles } from "./disk/chat-files.ts";

const USAGE_FIELDS = ["input", "output", "cacheRead", "cacheWrite", "costUsd"] as const;

export type Usage = Required<TokenUsage>;

export interface ContextFigures {
  tokens?: number;
  window?: number;
  /** The window is the CLI's own figure, not a guess from the model's name. */
  measured?: boolean;
}

export function createContextFigures(files: ChatFiles) {
  /** One turn's share, for a CLI that reports the running total of its whole thread. */
  function takeTurnUsage(address: ChatAddress, threadId: string, total: TokenUsage): Usage {
    const now = addUsage(total);
    const chat = files.readChat(address);
    // A turn that failed at once reports zeros. If they were kept, the next turn would be charged for all
    // that the thread has ever used.
    if (!chat || !threadId || USAGE_FIELDS.every((field) => now[field] === 0)) return now;
    files.changeUnlisted(address, { fields: { usageTotals: { ...chat.usageTotals, [threadId]: now } } });

    const last = addUsage(chat.usageTotals?.[threadId]);
    const beganAnew = USAGE_FIELDS.some((field) => now[field] < last[field]);
    return beganAnew ? now : usageOf((field) => now[field] - last[field]);
  }

  /** Returns how full the chat's window is now; null when the chat is gone. */
  function setContext(address: ChatAddress, { tokens = 0, window = 0, measured = false }: ContextFigures) {
    const chat = files.readChat(address);
    if (!chat) return null;
    const wasMeasured = chat.contextWindowMeasured === true;
    // Each turn guesses the context window from the model's name. A guess must not replace a larger measured size.
    const takesWindow = window > 0 && (measured || !wasMeasured);
    const contextTokens = tokens > 0 ? tokens : chat.contextTokens;
    const contextWindow = Math.max(takesWindow ? window : chat.contextWindow, contextTokens);
    const contextWindowMeasured = wasMeasured || (takesWindow && measured);

    if (
      contextTokens !== chat.contextTokens ||
      contextWindow !== chat.contextWindow ||
      contextWindowMeasured !== wasMeasured
    )
      files.changeUnlisted(address, { fields: { contextTokens, contextWindow, contextWindowMeasured } });
    return { tokens: contextTokens, window: contextWindow };
  }

  return { takeTurnUsage, setContext };
}

export function addUsage(...parts: (TokenUsage | undefined)[]): Usage {
  return usageOf((field) => parts.reduce((sum, part) => sum + Math.max(0, numberOf(part?.[field])), 0));
}

function usageOf(figure: (field: keyof Usage) => number): Usage {
  return Object.fromEntries(USAGE_FIELDS.map((field) => [field, figure(field)])) as Usage;
}
