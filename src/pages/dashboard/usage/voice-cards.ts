/** What dictation saved, and what Wren cost. */
import { h, setText } from "../../design/elements.ts";
import { type DictationStats, TYPING_WPM } from "../../shared/dictation/dictation-stats.ts";
import { countLabel, fmtInt } from "../../shared/formats.ts";
import type { Dashboard } from "../../shared/screen.ts";
import { computeStreak, dotted, fmtMinutes, fmtUsd } from "./formats.ts";
import { figureCard, type HomeRange } from "./pieces.ts";

/** Wren keeps no more than 400 days. */
const RANGE_DAYS = { "7d": 7, "30d": 30, all: 400 };

export function createDictationCard(dashboard: Dashboard, stats: DictationStats) {
  const card = figureCard("Saved by dictation");
  const key = h("kbd", { class: "t-keycap" }, "Fn");
  const cue = h("p", { class: "home-cue", hidden: true }, "Hold ", key, " to dictate in any app");

  function draw(range: HomeRange): void {
    const { summary, days } = stats;
    card.element.hidden = dashboard.appFeatures?.dictationOffered === false;
    cue.hidden = !(dashboard.appFeatures?.dictation && summary?.dictations === 0);
    if (!cue.hidden) void nameKey();
    // Nothing is shown before the figures are there. A guessed typing speed would show too large a figure,
    // which then drops.
    if (!stats.isLoaded) return;

    const inRange = days.slice(-RANGE_DAYS[range]).reduce((sum, day) => sum + day.words, 0);
    const words = range === "all" ? (summary?.words ?? 0) : inRange;
    const perWord = summary && summary.words > 0 ? summary.minutesSaved / summary.words : 1 / TYPING_WPM;
    const minutes = Math.max(Math.round(words * perWord), 0);
    card.setVal(minutes < 60 ? String(minutes) : (minutes / 60).toFixed(1));
    setText(card.unit, minutes < 60 ? " min" : minutes < 120 ? " hr" : " hrs");
    const streak = computeStreak(days.map((day) => day.words));
    setText(card.line, `${fmtInt(words)} words · ${fmtInt(streak)}-day streak`);
  }

  async function nameKey(): Promise<void> {
    const answer = await window.zpDash.getDictationHotkey().catch(() => null);
    if (answer?.ok) setText(key, answer.hotkey.label);
  }

  return { element: card.element, cue, draw };
}

/**
 * Wren is paid with the user's own key and not by an agent's login, so this card doesn't follow the account
 * picker.
 */
export function createWrenCard(dashboard: Dashboard) {
  const tip = "An estimate from OpenAI's token counts and prices. Your OpenAI bill has the exact amount.";
  const card = figureCard("Spent on Wren", tip);
  let asked = 0;
  card.element.hidden = true;

  async function refresh(range: HomeRange): Promise<void> {
    const number = ++asked;
    const isOn = dashboard.appFeatures?.wren === true;
    const answer = isOn ? await window.zpVoice.usageSummary(RANGE_DAYS[range]).catch(() => null) : null;
    if (number !== asked) return;
    card.element.hidden = !isOn;
    card.setVal(answer?.ok ? fmtUsd(answer.costUsd) : "-");
    const talked =
      answer?.ok && dotted(`${fmtMinutes(answer.talkMs)} talked`, countLabel(answer.talks, "talk"));
    setText(card.line, talked || "Could not read Wren's usage");
  }

  return { element: card.element, refresh };
}
