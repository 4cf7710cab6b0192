/** How Home writes its figures. */

import { formatTokens } from "../../../common/rules/chats/format-tokens.ts";
import type { AgentCli } from "../../../common/rules/clis/agent-clis.ts";
import { dateForm } from "../../../common/rules/date-form.ts";
import { clockTime, countLabel, fmtInt } from "../../shared/formats.ts";

const DAY = { weekday: "short", month: "short", day: "numeric" } as const;
const dayThisYear = dateForm(DAY);
const dayOfAnyYear = dateForm({ ...DAY, year: "numeric" });
const hourAlone = dateForm({ hour: "numeric" });

/** Shorter than the products' names, to fit a column. */
const HOME_CLI_NAMES: Record<AgentCli, string> = {
  claude: "Claude",
  codex: "Codex",
  agy: "Agy",
  grok: "Grok",
  muse: "Muse",
  kimi: "Kimi",
  opencode: "OpenCode",
  cursor: "Cursor",
};

export const cliName = (cli: string) =>
  Object.hasOwn(HOME_CLI_NAMES, cli) ? HOME_CLI_NAMES[cli as AgentCli] : cli;
export const dotted = (...parts: (string | false | undefined)[]) => parts.filter(Boolean).join(" · ");
export const fmtTokens = (count: number) => formatTokens(Math.max(Math.round(count), 0));

export function tokensAndTurns({ tokens, turns }: { tokens: number; turns: number }): string {
  return `${fmtTokens(tokens)} tokens · ${countLabel(turns, "turn")}`;
}

/** "42s", "12m", "2h 05m", "3d 4h" */
export function fmtElapsed(ms: number): string {
  const seconds = Math.max(Math.round(ms / 1000), 0);
  const minutes = Math.floor(seconds / 60);
  const hours = Math.floor(minutes / 60);
  if (seconds < 60) return `${seconds}s`;
  if (minutes < 60) return `${minutes}m`;
  if (hours < 24) return `${hours}h ${String(minutes % 60).padStart(2, "0")}m`;
  return `${Math.floor(hours / 24)}d ${hours % 24}h`;
}

/** "Mon, Oct 12 at 2:05 PM", with the year when it is another. Empty for what is no time. */
export function fmtResetAt(time: number, now = Date.now()): string {
  const date = new Date(time);
  if (!(date.getTime() > 0)) return "";
  const dayForm = date.getFullYear() === new Date(now).getFullYear() ? dayThisYear : dayOfAnyYear;
  return `${dayForm(time)} at ${clockTime(time)}`;
}

/** "42 s", "4.6 min" */
export function fmtMinutes(ms: number): string {
  return ms < 60_000 ? `${Math.round(ms / 1000)} s` : `${(ms / 60_000).toFixed(1)} min`;
}

/** "12 AM", "6 PM", or "00", "18" */
export const hourLabel = (hour: number) => hourAlone(new Date(2000, 0, 1, hour).getTime());
/** "6:00 PM to 7:00 PM" */
export const hourSpan = (hour: number) =>
  [hour, hour + 1].map((each) => clockTime(new Date(2000, 0, 1, each).getTime())).join(" to ");

export function fmtUsd(dollars: number): string {
  if (dollars > 0 && dollars < 0.01) return "<$0.01";
  return dollars >= 100 ? `$${fmtInt(dollars)}` : `$${Math.max(dollars || 0, 0).toFixed(2)}`;
}

/**
 * The current streak in days. `counts` has one entry a day, today's last. If today has none yet, yesterday's
 * streak still counts.
 */
export function computeStreak(counts: readonly number[]): number {
  const over = counts.at(-1) ? counts : counts.slice(0, -1);
  return over.length - 1 - over.findLastIndex((count) => !(count > 0));
}

export function longestStreak(counts: readonly number[]): number {
  let [run, longest] = [0, 0];
  for (const count of counts) {
    run = count > 0 ? run + 1 : 0;
    longest = Math.max(longest, run);
  }
  return longest;
}
