/** The figures of Home, from the rows of the saved chats. Days and hours are this computer's own. */
import type { AgentUsageSummary, UsageLogin, UsagePeriod } from "../../../common/contract/records/usage.ts";
import { isAgentCli } from "../../../common/rules/clis/agent-clis.ts";
import { folderName } from "../../../common/rules/projects/folder-path.ts";
import { accountKey, dayKey, HEATMAP_DAYS } from "../../../common/rules/usage/usage-keys.ts";
import type { UsageRow } from "./usage-rows.ts";

export const DAY_MS = 86_400_000;
const CHART_DAYS = 14;

const DURATION_BUCKETS = [
  { key: "under1", label: "Under 1 min", belowMinutes: 1 },
  { key: "1to5", label: "1 to 5 min", belowMinutes: 5 },
  { key: "5to15", label: "5 to 15 min", belowMinutes: 15 },
  { key: "15to30", label: "15 to 30 min", belowMinutes: 30 },
  { key: "over30", label: "Over 30 min", belowMinutes: Number.POSITIVE_INFINITY },
] as const;

export interface SummaryQuestion {
  now: number;
  /** Null for every account. */
  login: UsageLogin | null;
}

export function aggregate(all: readonly UsageRow[], { now, login }: SummaryQuestion): AgentUsageSummary {
  const rows = login ? all.filter((row) => rowMatchesLogin(row, login)) : all;
  const lastDays = (days: number) => rows.filter(({ at }) => at > now - days * DAY_MS && at <= now);
  const byHour = Map.groupBy(rows, ({ at }) => new Date(at).getHours());
  const byBucket = Map.groupBy(rows, ({ durationMs }) =>
    DURATION_BUCKETS.findIndex(({ belowMinutes }) => durationMs / 60_000 < belowMinutes),
  );
  const models = groupsOf(rows, (row) => `${row.cli}\n${modelName(row)}`);
  const projects = groupsOf(rows, ({ repoPath }) => repoPath);

  return {
    totals: periodOf(rows),
    week: periodOf(lastDays(7)),
    month: periodOf(lastDays(30)),
    daily: dailyOf(rows, now),
    chartDays: CHART_DAYS,
    models: ranked(
      models.map((group) => ({ label: modelName(group[0]), cli: group[0].cli, ...countOf(group) })),
      ({ label }) => label,
    ),
    projects: ranked(
      projects.map((group) => ({
        path: group[0].repoPath,
        name: folderName(group[0].repoPath),
        ...countOf(group),
      })),
      ({ name }) => name,
    ),
    hours: Array.from({ length: 24 }, (_, hour) => ({ hour, ...countOf(byHour.get(hour)) })),
    durations: DURATION_BUCKETS.map(({ key, label }, index) => ({
      key,
      label,
      turns: countOf(byBucket.get(index)).turns,
    })),
    login: login && {
      ...login,
      untracked: all.filter((row) => !row.review && !row.loginId && row.agent === login.cli).length,
    },
    accounts: accountsIn(all),
    agents: [...new Set(all.map(({ agent }) => agent))].filter(isAgentCli),
  };
}

export function periodOf(rows: readonly UsageRow[]): UsagePeriod {
  const period = { input: 0, output: 0, durationMs: 0 };
  const chatsByProject = new Map<string, Set<string>>();
  for (const { input, output, durationMs, repoPath, chatId } of rows) {
    period.input += input;
    period.output += output;
    period.durationMs += durationMs;
    const chats = chatsByProject.get(repoPath) ?? new Set();
    chatsByProject.set(repoPath, chatId ? chats.add(chatId) : chats);
  }
  const chats = [...chatsByProject.values()].reduce((sum, ids) => sum + ids.size, 0);
  return { ...period, ...countOf(rows), chats, projects: chatsByProject.size };
}

function countOf(rows: readonly UsageRow[] = []) {
  const count = { tokens: 0, turns: 0 };
  for (const { input, output, review } of rows) {
    count.tokens += input + output;
    if (!review) count.turns += 1;
  }
  return count;
}

/** Goes back by the calendar, so that a day of 23 or 25 hours is one day. */
function dailyOf(rows: readonly UsageRow[], now: number): AgentUsageSummary["daily"] {
  const recent = rows.filter(({ at }) => at > now - (HEATMAP_DAYS + 1) * DAY_MS);
  const byDay = Map.groupBy(recent, ({ at }) => dayKey(new Date(at)));
  const today = new Date(now);
  return Array.from({ length: HEATMAP_DAYS }, (_, index) => {
    const dayOfMonth = today.getDate() - (HEATMAP_DAYS - 1 - index);
    const date = dayKey(new Date(today.getFullYear(), today.getMonth(), dayOfMonth, 12));
    return { date, ...countOf(byDay.get(date)) };
  });
}

function ranked<Entry extends { tokens: number }>(entries: Entry[], nameOf: (entry: Entry) => string) {
  const sum = entries.reduce((total, { tokens }) => total + tokens, 0);
  return entries
    .map((entry) => ({ ...entry, share: sum > 0 ? entry.tokens / sum : 0 }))
    .sort((one, other) => other.tokens - one.tokens || nameOf(one).localeCompare(nameOf(other)));
}

/** An account without an e-mail is named by the login that it last ran on. */
function accountsIn(rows: readonly UsageRow[]): AgentUsageSummary["accounts"] {
  const tracked = rows.filter(({ loginCli, loginId }) => loginCli && loginId);
  return groupsOf(tracked, (row) => accountKey(loginOf(row)))
    .map((group) => ({
      ...loginOf(group.reduce((latest, row) => (row.at >= latest.at ? row : latest))),
      turns: group.length,
    }))
    .sort((one, other) => other.turns - one.turns);
}

function groupsOf(rows: readonly UsageRow[], keyOf: (row: UsageRow) => string) {
  return [...Map.groupBy(rows, keyOf).values()] as [UsageRow, ...UsageRow[]][];
}

const loginOf = (row: UsageRow): UsageLogin => ({
  cli: row.loginCli,
  id: row.loginId,
  account: row.loginAccount,
});
const rowMatchesLogin = (row: UsageRow, login: UsageLogin) => accountKey(loginOf(row)) === accountKey(login);
const modelName = (row: UsageRow) => row.modelLabel || row.modelChoiceId || "Unknown model";
