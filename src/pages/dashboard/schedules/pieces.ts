/** What the Scheduler's lists and pages are made of. A control names its action, and the screen carries it out. */
import type { Schedule, ScheduleRun } from "../../../common/contract/schedules.ts";
import { h } from "../../design/elements.ts";
import { type IconName, iconElement } from "../../design/icons.ts";
import { spinnerElement } from "../../design/markup.ts";
import { here } from "../../shared/platform-words.ts";
import { DOT, statusWords } from "./words.ts";

export type Action =
  | "retry"
  | "new"
  | "open"
  | "review"
  | "back"
  | "toggle"
  | "notify"
  | "run"
  | "seen"
  | "edit"
  | "more"
  | "open-run";

export interface Target {
  schedule?: Schedule | undefined;
  run?: ScheduleRun | undefined;
  /** The instruction of a starter, which the form begins with. */
  prompt?: string;
}

type Props = Record<string, string | boolean | undefined>;

const analyticsId = (action: Action, { schedule }: Target) => {
  if (action === "toggle") return schedule?.enabled ? "scheduler_pause" : "scheduler_turn_on";
  if (action === "notify") return schedule?.notify ? "scheduler_notify_off" : "scheduler_notify_on";
  return `scheduler_${action.replace("-", "_")}`;
};

const actionProps = (action: Action, target: Target): Props => ({
  "data-action": action,
  "data-schedule": target.schedule?.id,
  "data-run": target.run?.runId,
  "data-prompt": target.prompt,
  "data-analytics-id": analyticsId(action, target),
});

interface ButtonLook extends Target {
  icon?: IconName;
  kind?: "primary" | "plain" | "";
  size?: "sm" | "lg" | "";
  analyticsId?: string;
}

export function actionButton(action: Action, label: string, look: ButtonLook = {}): HTMLButtonElement {
  const { icon, kind = "", size = "sm", analyticsId: named } = look;
  const classes = ["t-btn", kind && `t-btn--${kind}`, size && `t-btn--${size}`].filter(Boolean).join(" ");
  return h(
    "button",
    {
      type: "button",
      class: classes,
      ...actionProps(action, look),
      ...(named && { "data-analytics-id": named }),
    },
    icon && iconElement(icon, 14),
    h("span", { class: "t-btn__label" }, label),
  );
}

export function actionIcon(action: Action, icon: IconName, name: string, target: Target): HTMLElement {
  const more = action === "more" ? { "aria-haspopup": "menu" } : {};
  const tip = action === "more" ? "More" : name;
  return h(
    "button",
    {
      type: "button",
      class: "t-icon-btn t-icon-btn--sm",
      "aria-label": name,
      "data-tip": tip,
      ...more,
      ...actionProps(action, target),
    },
    iconElement(icon, 14),
  );
}

export function actionSwitch(
  action: Action,
  name: string,
  on: boolean,
  schedule: Schedule,
  tip?: string,
): HTMLButtonElement {
  return h("button", {
    type: "button",
    class: "t-switch",
    role: "switch",
    "aria-checked": String(on),
    "aria-label": name,
    "data-tip": tip,
    ...actionProps(action, { schedule }),
  });
}

export const tile = (icon: IconName, isWarning = false): HTMLElement =>
  h("span", { class: `scheduler-tile${isWarning ? " is-warning" : ""}` }, iconElement(icon));

export const whenIcon = ({ when }: Schedule): IconName => (when.frequency === "once" ? "clock" : "calendar");

export const joined = (...parts: (string | false | undefined)[]): string => parts.filter(Boolean).join(DOT);

export function chip(status: ScheduleRun["status"], more = ""): HTMLElement {
  const { word, icon, tone } = statusWords(status);
  return h(
    "span",
    { class: `t-badge${tone && ` t-badge--${tone}`}` },
    icon ? iconElement(icon, 12) : spinnerElement("sm"),
    more ? `${word} ${more}` : word,
  );
}

/** A row that opens its schedule when it is pressed anywhere but on its own controls. */
export function listRow(schedule: Schedule, className: string, ...children: (Node | false | undefined)[]) {
  return h("div", { class: `scheduler-row ${className}`, ...actionProps("open", { schedule }) }, ...children);
}

/** The name is the row's button, so that a keyboard and a screen reader find one. */
export function rowText(schedule: Schedule, title: string, ...lines: string[]): HTMLElement {
  return h(
    "div",
    { class: "scheduler-text" },
    h("button", { type: "button", class: "scheduler-name", ...actionProps("open", { schedule }) }, title),
    ...lines.filter(Boolean).map((line) => h("div", { class: "scheduler-sub" }, line)),
  );
}

export function section(title: string, note: string, ...rows: Node[]): HTMLElement {
  return h(
    "section",
    { class: "scheduler-section" },
    h("header", {}, h("h2", {}, title), note && h("span", {}, note)),
    h("div", { class: "t-group" }, ...rows),
  );
}

export const computerNote = (): HTMLElement =>
  h(
    "span",
    { class: "scheduler-awake" },
    iconElement("mac", 14),
    here("Runs while your Mac is awake and Tamsel is open"),
  );
