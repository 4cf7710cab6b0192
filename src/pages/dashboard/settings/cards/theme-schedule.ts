/** Automatic switching between Light and a dark theme. */
import "./fields.css";
import type { ThemeSchedule } from "../../../../common/contract/records/app.ts";
import { getTheme, THEMES } from "../../../../common/rules/looks/agent-appearance.ts";
import { h } from "../../../design/elements.ts";
import { inlineResult } from "../../../design/hud.ts";
import { type IconName, iconElement } from "../../../design/icons.ts";
import type { CreateCard } from "../../../shared/settings-card.ts";
import {
  choiceButton,
  group,
  row,
  rowButton,
  setDescription,
  switchButton,
} from "../../../shared/settings-rows.ts";

const words = "automatic schedule sunrise sunset day night light dark time";
const TITLE = "Switch light and dark automatically";
const DARK_THEMES = THEMES.filter(({ tone }) => tone === "dark").map(({ id, name }) => ({
  value: id as ThemeSchedule["darkTheme"],
  label: name,
}));

export const themeSchedule: CreateCard = () => {
  const toggle = switchButton(TITLE, false, turn);
  const sunrise = timeField("Sunrise", "06:30");
  const sunset = timeField("Sunset", "18:30");
  const dark = choiceButton(
    "Dark theme",
    () => DARK_THEMES,
    (darkTheme) => save({ darkTheme }),
  );
  const sunsetRow = withIcon("moon", row({ title: "Sunset", words }, sunset));
  const problem = h("div", { class: "settings-problem", role: "alert" });
  const element = group(
    "Automatic switching",
    row(
      { title: TITLE, description: "Use Light after sunrise and a dark theme after sunset.", words },
      toggle,
    ),
    withIcon("sun", row({ title: "Sunrise", description: "Switch to Light", words }, sunrise)),
    sunsetRow,
    row({ title: "Dark theme", description: "The theme to use after sunset.", words }, dark.element),
    problem,
  );

  /**
   * What is drawn, and what the main process has confirmed. Both are null until the schedule has been read.
   */
  let shown: ThemeSchedule | null = null;
  let confirmed: ThemeSchedule | null = null;
  let savesOut = 0;

  function timeField(label: string, value: string): HTMLInputElement {
    const change = () => timesFit() && save({ sunrise: sunrise.value, sunset: sunset.value });
    const input = () => sunrise.ariaInvalid && timesFit();
    return h("input", {
      type: "time",
      class: "t-field settings-time",
      "aria-label": label,
      value,
      change,
      input,
    });
  }

  function turn(enabled: boolean): void {
    if (!enabled) fillTimes();
    if (timesFit()) void save({ enabled });
  }

  function timesFit(): boolean {
    const order = sunrise.value < sunset.value ? "" : "Set sunset later than sunrise.";
    const text = sunrise.value && sunset.value ? order : "Enter both a sunrise time and a sunset time.";
    for (const field of [sunrise, sunset]) field.ariaInvalid = text ? "true" : null;
    say(text);
    return !text;
  }

  /**
   * The main process handles the calls in the order in which they were sent, so only the last answer counts.
   */
  async function save(changes: Partial<ThemeSchedule>): Promise<void> {
    if (!shown) return;
    draw({ ...shown, ...changes });
    if (!sunrise.ariaInvalid) say("");
    savesOut++;
    element.ariaBusy = "true";
    const saved = await window.zpDash.setThemeSchedule(changes).catch(() => null);
    confirmed = saved ?? confirmed;
    if (--savesOut > 0) return;
    element.ariaBusy = null;
    draw(confirmed);
    if (saved) return;
    fillTimes();
    say("Couldn't save automatic switching. Try again.", () => save(changes).then(fillTimes));
  }

  async function read(): Promise<void> {
    say("");
    element.ariaBusy = "true";
    await window.zpDash
      .getThemeSchedule()
      .then(take, () => say("Couldn't load automatic switching. Try again.", read));
    element.ariaBusy = null;
  }

  function take(schedule: ThemeSchedule): void {
    if (savesOut > 0) return;
    confirmed = schedule;
    draw(schedule);
    fillTimes();
    timesFit();
  }

  function draw(schedule: ThemeSchedule | null): void {
    shown = schedule;
    toggle.disabled = !schedule;
    toggle.ariaChecked = String(schedule?.enabled ?? false);
    for (const control of [sunrise, sunset, dark.element]) control.disabled = !schedule?.enabled;
    dark.show(schedule?.darkTheme ?? "tamsel");
    setDescription(sunsetRow, `Switch to ${getTheme(schedule?.darkTheme).name}`);
  }

  /** Writing a field's own value into it would interrupt the typing. */
  function fillTimes(): void {
    if (shown && sunrise.value !== shown.sunrise) sunrise.value = shown.sunrise;
    if (shown && sunset.value !== shown.sunset) sunset.value = shown.sunset;
  }

  function say(text: string, retry?: () => unknown): void {
    problem.replaceChildren();
    if (text) inlineResult(problem, text, { error: true });
    if (retry) problem.append(rowButton("Try again", retry));
  }

  draw(null);
  window.zpDash.onThemeScheduleChanged(take);
  return { element, show: () => shown ?? read() };
};

function withIcon(name: IconName, row: HTMLElement): HTMLElement {
  row.prepend(iconElement(name, 16, "settings-row-icon"));
  return row;
}
