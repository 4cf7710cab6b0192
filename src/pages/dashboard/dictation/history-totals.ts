/** The row of totals over the Dictation page's History, with a bar for each of the last seven days. */
import "./history-totals.css";
import { dayKey } from "../../../common/rules/usage/usage-keys.ts";
import { h } from "../../design/elements.ts";
import {
  type DictationDay,
  type DictationStats,
  TYPING_WPM,
} from "../../shared/dictation/dictation-stats.ts";
import { countLabel, fmtDay, fmtInt } from "../../shared/formats.ts";

export function createHistoryTotals(stats: DictationStats): HTMLElement {
  const element = h("section", { class: "t-card history-totals", "aria-label": "Your total Tamsel impact" });

  function draw(): void {
    const { summary } = stats;
    element.replaceChildren(
      total("Time saved", summary && formatSavedTime(summary.minutesSaved)),
      total("Words", summary && fmtInt(summary.words)),
      total("Dictations", summary && fmtInt(summary.dictations)),
      h("div", { class: "history-week" }, weekBars(stats.days.slice(-7)), h("span", {}, "This week")),
    );
  }

  stats.onChange(draw);
  draw();
  return element;
}

function total(label: string, figure: string | null): HTMLElement {
  return h("p", {}, h("b", { class: figure === null && "t-skeleton" }, figure), h("span", {}, label));
}

function weekBars(days: DictationDay[]): HTMLElement {
  const most = Math.max(1, ...days.map(({ words }) => words));
  const today = dayKey(new Date());
  const weekday = ({ date }: DictationDay) => fmtDay(date, { weekday: "narrow" });
  const words = (day: DictationDay) =>
    `${countLabel(day.words, "word")}, ${formatSavedTime(dailyTimeSaved(day))} saved`;

  const bars = days.map((day) =>
    h(
      "li",
      {
        class: day.date === today && "is-today",
        tabindex: 0,
        "data-tip": words(day),
        "aria-label": `${fmtDay(day.date, { month: "short", day: "numeric" })}: ${words(day)}`,
      },
      h("i", { style: `height: ${day.words > 0 ? Math.round(8 + (day.words / most) * 48) : 5}px` }),
      weekday(day) !== day.date && weekday(day),
    ),
  );
  const spoken = `Dictation activity this week: ${days.map((day) => `${weekday(day)} ${words(day)}`).join(", ")}`;
  return h("ul", { "aria-label": days.length > 0 ? spoken : "No weekly dictation activity yet" }, ...bars);
}

/** In minutes: what typing the words would have taken, less the time spent speaking them. */
function dailyTimeSaved({ words, durationSec }: DictationDay): number {
  return Math.max(0, words / TYPING_WPM - durationSec / 60);
}

/** "42m", "3h", "3h 5m" */
function formatSavedTime(minutes: number): string {
  const whole = Math.max(Math.round(minutes), 0);
  if (whole < 60) return `${whole}m`;
  return `${fmtInt(Math.floor(whole / 60))}h${whole % 60 ? ` ${whole % 60}m` : ""}`;
}
