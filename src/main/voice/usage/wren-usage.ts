/** What Wren cost, day by day. The user pays OpenAI with their own key, so the app can only estimate it. */
import { join } from "node:path";
import type { VoiceUsageSummary } from "../../../common/contract/records/voice.ts";
import { type Fields, recordsOf, textOf } from "../../../common/rules/loose-json.ts";
import { dayKey } from "../../../common/rules/usage/usage-keys.ts";
import type { ReportError } from "../../base/reporting.ts";
import { openStateFile } from "../state-file.ts";
import { costOf, countOf, PRICES_READ } from "./prices.ts";

const MAX_DAYS = 400;
const DEFAULT_DAYS = 7;

export interface WrenUsage {
  /** Returns what this added, in US dollars. Throws when the file can't be written. */
  add(spent: Spent): { ok: true; costUsd: number };
  summary(asked: { days?: unknown }): { ok: true } & VoiceUsageSummary;
}

export interface Spent {
  model?: string;
  /** The usage as OpenAI reports it. */
  usage?: Fields | undefined;
  talkMs?: unknown;
  /** Set when a talk has begun. */
  talk?: boolean;
}

export interface WrenUsageParts {
  userDataDir: string;
  now(): number;
  report: ReportError;
}

interface Day {
  /** On this computer's clock, as YYYY-MM-DD. */
  date: string;
  costUsd: number;
  tokens: number;
  talkMs: number;
  talks: number;
}

export function createWrenUsage({ userDataDir, now, report }: WrenUsageParts): WrenUsage {
  const file = openStateFile(join(userDataDir, "wren-usage.json"), report);

  function readDays(): Day[] {
    return recordsOf(file.read().days).map(({ date, costUsd, tokens, talkMs, talks }) => ({
      date: textOf(date),
      costUsd: countOf(costUsd),
      tokens: countOf(tokens),
      talkMs: countOf(talkMs),
      talks: countOf(talks),
    }));
  }

  return {
    add({ model = "", usage, talkMs, talk }) {
      const costUsd = usage ? costOf(model, usage) : 0;
      const tokens = usage ? tokensOf(usage) : 0;
      const talked = Math.round(countOf(talkMs));
      if (costUsd || tokens || talked || talk) {
        const days = readDays();
        const date = dayKey(new Date(now()));
        const today = days.find((day) => day.date === date) ?? noDay(date);
        if (!days.includes(today)) days.push(today);
        today.costUsd += costUsd;
        today.tokens += tokens;
        today.talkMs += talked;
        today.talks += talk ? 1 : 0;
        const first = daysBefore(now(), MAX_DAYS - 1);
        const kept = days.filter((day) => day.date >= first).sort((a, b) => (a.date < b.date ? -1 : 1));
        file.write({ pricesRead: PRICES_READ, days: kept });
      }
      return { ok: true, costUsd };
    },

    summary({ days: asked }) {
      const wanted = typeof asked === "number" && Number.isFinite(asked) ? Math.round(asked) : DEFAULT_DAYS;
      const days = Math.min(Math.max(wanted, 1), MAX_DAYS);
      const since = daysBefore(now(), days - 1);
      const rows = readDays().filter(({ date }) => date >= since);
      const sum = (field: "costUsd" | "tokens" | "talkMs" | "talks") =>
        rows.reduce((total, row) => total + row[field], 0);
      return {
        ok: true,
        days,
        since,
        pricesRead: PRICES_READ,
        costUsd: sum("costUsd"),
        tokens: sum("tokens"),
        talkMs: sum("talkMs"),
        talks: sum("talks"),
      };
    },
  };
}

const noDay = (date: string): Day => ({ date, costUsd: 0, tokens: 0, talkMs: 0, talks: 0 });

function tokensOf(usage: Fields): number {
  return countOf(usage.total_tokens) || countOf(usage.input_tokens) + countOf(usage.output_tokens);
}

/** Counted by the calendar, since a day can have 23 or 25 hours. */
function daysBefore(time: number, count: number): string {
  const day = new Date(time);
  day.setDate(day.getDate() - count);
  return dayKey(day);
}
