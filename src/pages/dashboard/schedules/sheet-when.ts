/** The part of the schedule's form that asks when it runs, and says when that is next. */
import type { ScheduleTime } from "../../../common/contract/schedules.ts";
import { DAY_NAMES } from "../../../common/rules/schedules/day-names.ts";
import { isTime, nextRun } from "../../../common/rules/schedules/rule-times.ts";
import { h, setText } from "../../design/elements.ts";
import { iconElement } from "../../design/icons.ts";
import { segmented } from "../../design/segmented.ts";
import { field, popup } from "./sheet-parts.ts";
import { fullMoment, ownZone, zoneNote } from "./words.ts";

type Frequency = ScheduleTime["frequency"];

const HOUR_MS = 3_600_000;
const DAY_MS = 24 * HOUR_MS;
const FREQUENCIES: { value: Frequency; label: string }[] = [
  { value: "once", label: "Once" },
  { value: "daily", label: "Every day" },
  { value: "weekdays", label: "Weekdays" },
  { value: "weekly", label: "Weekly" },
];

export interface WhenFields {
  elements: HTMLElement[];
  /** The chosen time, or null if the fields don't hold a valid one. */
  read(): ScheduleTime | null;
  draw(): void;
  /** Shows an error in the place of the next run, until that changes. */
  sayError(text: string): void;
}

export function createWhenFields(when: ScheduleTime | undefined, changed: () => void): WhenFields {
  let frequency: Frequency = when?.frequency ?? "weekdays";
  let weekday = when?.frequency === "weekly" ? when.weekday : 1;

  const once = localParts(when?.frequency === "once" ? when.at : Date.now() + HOUR_MS);
  const date = h("input", { type: "date", class: "t-field" });
  date.value = once.date;
  const time = h("input", { type: "time", class: "t-field", required: true });
  time.value = !when ? "09:00" : when.frequency === "once" ? once.time : when.time;
  const day = popup("Day", "scheduler_weekday_menu", () =>
    DAY_NAMES.map((label, index) => ({
      label,
      checked: index === weekday,
      act() {
        weekday = index;
        changed();
      },
    })),
  );
  const choice = segmented(h("div", { "aria-label": "When", class: "t-seg--block" }), {
    options: FREQUENCIES,
    value: frequency,
    onChange(value) {
      frequency = value;
      if (value === "once" && onceAt() <= Date.now()) date.value = localParts(Date.now() + DAY_MS).date;
      changed();
    },
  });
  for (const option of choice.el.querySelectorAll<HTMLElement>("[data-value]"))
    option.dataset.analyticsId = `scheduler_when_${option.dataset.value}`;
  const dayColumn = field("Date", date, day.element);
  const next = h("p", { class: "schedule-next", role: "status" });

  const onceAt = () => new Date(`${date.value}T${time.value}`).getTime();

  function read(): ScheduleTime | null {
    if (!isTime(time.value)) return null;
    if (frequency === "once") {
      const at = onceAt();
      return Number.isNaN(at) ? null : { frequency, at, timezone: ownZone() };
    }
    const timezone = when?.timezone ?? ownZone();
    return { frequency, time: time.value, timezone, weekday: frequency === "weekly" ? weekday : 0 };
  }

  /** Shows the next run on the clock of the schedule's own time zone, as the form's time is. */
  function showNext(rule: ScheduleTime | null): void {
    if (!rule) {
      say("");
      return;
    }
    const { timezone: zone } = rule;
    const at = rule.frequency === "once" ? rule.at : nextRun(rule, Date.now());
    if (at <= Date.now()) say("That time has passed. Pick a later one.", true);
    else say(`Next run: ${fullMoment(at, zone)}${zoneNote(zone)}`);
  }

  function say(text: string, isError = false): void {
    if (next.textContent === text) return;
    next.classList.toggle("is-error", isError);
    next.replaceChildren(...(text ? [iconElement(isError ? "warning" : "check", 14), text] : []));
  }

  return {
    elements: [
      h("div", {}, h("span", { class: "t-label" }, "When"), choice.el),
      h("div", { class: "schedule-pair" }, dayColumn, field("Time", time)),
      next,
    ],
    read,
    draw() {
      day.showValue(DAY_NAMES[weekday]!);
      dayColumn.hidden = frequency === "daily" || frequency === "weekdays";
      date.hidden = frequency !== "once";
      day.element.hidden = frequency !== "weekly";
      setText(dayColumn.querySelector(".t-label"), frequency === "weekly" ? "Day" : "Date");
      showNext(read());
    },
    sayError: (text) => say(text, true),
  };
}

/** On this computer's clock, as date and time fields have them. */
function localParts(at: number): { date: string; time: string } {
  const moment = new Date(at);
  const two = (part: number) => String(part).padStart(2, "0");
  return {
    date: `${moment.getFullYear()}-${two(moment.getMonth() + 1)}-${two(moment.getDate())}`,
    time: `${two(moment.getHours())}:${two(moment.getMinutes())}`,
  };
}
