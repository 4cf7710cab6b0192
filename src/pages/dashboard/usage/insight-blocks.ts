/** The lower half of Home: the agents' tokens by day, hour, model and project, and how long their turns take. */
import type { AgentUsageSummary } from "../../../common/contract/records/usage.ts";
import { h, setText } from "../../design/elements.ts";
import { countLabel, fmtDay } from "../../shared/formats.ts";
import {
  cliName,
  computeStreak,
  dotted,
  fmtMinutes,
  fmtTokens,
  hourLabel,
  hourSpan,
  longestStreak,
  tokensAndTurns,
} from "./formats.ts";
import { block, oBar } from "./pieces.ts";

type Block = ReturnType<typeof block>;
type Days = AgentUsageSummary["daily"];
export type Insights = Pick<
  AgentUsageSummary,
  "daily" | "chartDays" | "hours" | "models" | "projects" | "durations"
> & {
  totals: { durationMs: number };
};

/** The least part of the bar that is filled, so that a small share can still be seen. */
const LEAST_SHARE = 0.02;

export function createInsightBlocks() {
  const activity = block(
    "Activity",
    "No agent activity yet. Start a chat in Agents and your days will light up here.",
  );
  const streak = block("No active streak", "Days with an agent turn will light up here.");
  const hours = block("Time of day", "The hours you work with agents will show here.");
  const models = block("By model", "Models you use will rank here.");
  const projects = block("By project", "Projects you run agents in will rank here.");
  const durations = block("Turn length", "How long each answer takes will show here.");
  const all = [activity, streak, hours, models, projects, durations].map(({ element }) => element);
  for (const wide of [activity, durations]) wide.element.classList.add("is-wide");
  // Hidden until the first reading, since an empty chart would claim that nothing was used.
  const element = h("section", { class: "home-insights", "aria-label": "Insights", hidden: true }, ...all);

  /** `whose` names the picked account. */
  function draw(insights: Insights, { whose, grow }: { whose: string; grow: boolean }): void {
    element.hidden = false;
    drawActivity(activity, insights.daily.slice(-insights.chartDays), whose);
    if (grow) growBars(activity.element);
    drawStreak(streak, insights.daily);
    drawHours(hours, insights.hours);
    const spent = (entry: { tokens: number; turns: number }) =>
      dotted(fmtTokens(entry.tokens), countLabel(entry.turns, "turn"));
    drawRanking(
      models,
      "model",
      insights.models.map((one) => ({ ...one, name: one.label, tag: cliName(one.cli), figure: spent(one) })),
    );
    drawRanking(
      projects,
      "project",
      insights.projects.map((one) => ({ ...one, tip: one.path, figure: spent(one) })),
    );
    drawDurations(durations, insights);
  }

  return { element, draw };
}

function drawActivity(target: Block, days: Days, whose: string): void {
  const total = days.reduce((sum, { tokens }) => sum + tokens, 0);
  const columns = days.map((day) => ({
    tokens: day.tokens,
    name: String(Number(day.date.slice(-2))),
    tip: `${fmtDay(day.date, { weekday: "short", month: "short", day: "numeric" })}: ${tokensAndTurns(day)}`,
  }));
  const meta = dotted(total > 0 && `${fmtTokens(total)} tokens · ${days.length} days`, whose);
  target.fill(meta, total > 0 && columnChart("Tokens per day", columns));
}

function drawHours(target: Block, hours: Insights["hours"]): void {
  const most = Math.max(0, ...hours.map(({ tokens }) => tokens));
  const peak = hours.find(({ tokens }) => tokens > 0 && tokens === most);
  const columns = hours.map((one) => ({
    tokens: one.tokens,
    name: one.hour % 6 === 0 ? hourLabel(one.hour) : "",
    tip: `${hourSpan(one.hour)}: ${tokensAndTurns(one)}`,
  }));
  target.fill(peak ? `Peak ${hourSpan(peak.hour)}` : "", most > 0 && columnChart("Tokens per hour", columns));
}

function columnChart(label: string, columns: { tokens: number; name: string; tip: string }[]): HTMLElement {
  const most = Math.max(1, ...columns.map(({ tokens }) => tokens));
  const items = columns.map(({ tokens, name, tip }) => {
    const height = tokens > 0 && `height: ${Math.max(Math.round((tokens / most) * 100), 4)}%`;
    return h("li", { "aria-label": tip, "data-tip": tip }, h("i", { style: height }), h("span", {}, name));
  });
  return h("ul", { class: "home-columns", "aria-label": label }, ...items);
}

/** The bars rise one after another, from the left. */
function growBars(chart: HTMLElement): void {
  chart.querySelectorAll("i").forEach((bar, index) => {
    bar.classList.add("is-growing");
    bar.style.animationDelay = `${index * 24}ms`;
    bar.addEventListener("animationend", () => bar.classList.remove("is-growing"));
  });
}

function drawStreak(target: Block, days: Days): void {
  const turns = days.map((day) => day.turns);
  const [current, best] = [computeStreak(turns), longestStreak(turns)];
  setText(
    target.heading,
    current > 0 ? `Current streak · ${countLabel(current, "day")}` : "No active streak",
  );
  const isUsed = days.some((day) => day.turns > 0 || day.tokens > 0);
  target.fill(best > 0 ? `Best in 13 weeks · ${countLabel(best, "day")}` : "", isUsed && heatmap(days));
}

/**
 * Each column is a week from Sunday to Saturday. A day's tokens set its shade. The streak counts days with a
 * turn.
 */
function heatmap(days: Days): HTMLElement {
  const most = Math.max(1, ...days.map(({ tokens }) => tokens));
  const blanks = Array.from({ length: new Date(`${days[0]?.date}T12:00`).getDay() }, () => h("i"));
  const cells = days.map((day) =>
    h("i", {
      "data-level": day.tokens > 0 ? Math.ceil((day.tokens / most) * 4) : Math.min(day.turns, 1),
      "data-tip": `${day.date}: ${tokensAndTurns(day)}`,
    }),
  );
  const spoken = `Agent turns on ${countLabel(days.filter((day) => day.turns > 0).length, "day")} of ${days.length}`;
  return h("div", { class: "home-heatmap", role: "img", "aria-label": spoken }, ...blanks, ...cells);
}

interface Share {
  name: string;
  share: number;
  figure: string;
  tag?: string;
  tip?: string;
}

function drawRanking(target: Block, noun: string, shares: Share[]): void {
  const hasAny = shares.length > 0;
  target.fill(hasAny ? countLabel(shares.length, noun) : "", hasAny && shareList(`By ${noun}`, shares));
}

function drawDurations(target: Block, { durations, totals }: Insights): void {
  const all = durations.reduce((sum, { turns }) => sum + turns, 0);
  const shares = durations.map(({ label, turns }) => ({
    name: label,
    share: turns / all,
    figure: countLabel(turns, "turn"),
  }));
  const meta = all > 0 ? `Average ${fmtMinutes(totals.durationMs / all)}` : "";
  target.fill(meta, all > 0 && shareList("Turn length", shares));
}

function shareList(label: string, shares: Share[]): HTMLElement {
  const rows = shares.map(({ name, tag, tip, figure, share }) =>
    h(
      "li",
      {},
      h("span", { class: "home-cut", "data-tip": tip }, name, tag && h("small", {}, ` ${tag}`)),
      h("span", { class: "home-meta" }, figure),
      oBar(share > 0 ? Math.max(share, LEAST_SHARE) : 0),
    ),
  );
  // A long list scrolls, so it must be able to take the focus.
  return h("ul", { class: "home-shares", "aria-label": label, tabindex: shares.length > 6 && "0" }, ...rows);
}
