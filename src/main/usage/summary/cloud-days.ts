/** The counts that the usage sync sends. They name no chat, folder or path. */
import { DAY_MS, periodOf } from "./aggregate.ts";
import type { UsageRow } from "./usage-rows.ts";

const MAX_DAYS = 60;

export type AgentUsageDay = ReturnType<typeof dailyAgentUsage>[number];

export interface DaysQuestion {
  now: number;
  days?: number | undefined;
}

/** Oldest first, today last. These are UTC days, like the dictation days that are sent beside them. */
export function dailyAgentUsage(rows: readonly UsageRow[], { now, days }: DaysQuestion) {
  const length = Math.min(Math.max(Math.trunc(days ?? 0) || 8, 1), MAX_DAYS);
  const firstDay = Math.floor(now / DAY_MS) - (length - 1);
  const byDay = Map.groupBy(rows, ({ at }) => Math.floor(at / DAY_MS));
  return Array.from({ length }, (_, index) => {
    const ofDay = byDay.get(firstDay + index) ?? [];
    const { chats, projects, input, output, durationMs } = periodOf(ofDay);
    const turnsOf = (cli: string) => ofDay.filter(({ agent }) => agent === cli).length;
    return {
      date: new Date((firstDay + index) * DAY_MS).toISOString().slice(0, 10),
      // Unlike on Home, a review counts as a turn here.
      agentTurns: ofDay.length,
      agentChats: chats,
      agentProjects: projects,
      agentInputTokens: input,
      agentOutputTokens: output,
      agentTurnSec: Math.round(durationMs / 1000),
      agentClaudeTurns: turnsOf("claude"),
      agentCodexTurns: turnsOf("codex"),
      agentAgyTurns: turnsOf("agy"),
      agentGrokTurns: turnsOf("grok"),
    };
  });
}
