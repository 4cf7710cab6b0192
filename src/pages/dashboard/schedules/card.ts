/** The card of a schedule that an agent proposed in a chat: here the user reads what will run, and turns it on. */
import "./card.css";
import { type Schedule, UNDO_MS } from "../../../common/contract/schedules.ts";
import { h } from "../../design/elements.ts";
import { type IconName, iconElement } from "../../design/icons.ts";
import { spinnerElement } from "../../design/markup.ts";
import { asItReads, wholeText } from "../../shared/read-first.ts";
import { ownState } from "../agents/index.ts";
import { appsText, levelLabel, modelLabel, projectName } from "./names.ts";
import { joined, tile, whenIcon } from "./pieces.ts";
import {
  act,
  onceRead,
  onSchedulesChange,
  openSchedule,
  refreshSchedules,
  scheduleOf,
  scheduler,
  tellSchedulesChanged,
} from "./schedules.ts";
import { openScheduleSheet } from "./sheet.ts";
import { fullMoment, inText, isFinished, momentIn, statusWords, whenText } from "./words.ts";

const LATE_MS = 2000;

/**
 * The schedules that were removed by a card and can still be restored. All cards of the same schedule show
 * this.
 */
const removals = ownState(() => ({ held: new Set<string>() }));

let isFollowing = false;

/** Fills the card, now and after every change, for as long as it is in the page. */
export function fillScheduleCard(card: HTMLElement, id: string): void {
  card.dataset.schedule = id;
  draw(card);
  if (!scheduler.isLoaded) void refreshSchedules();
  if (isFollowing) return;
  isFollowing = true;
  onSchedulesChange(() => document.querySelectorAll<HTMLElement>(".schedule-card").forEach(draw));
}

function draw(card: HTMLElement): void {
  const { schedule: id = "" } = card.dataset;
  card.replaceChildren(...contentOf(id));
}

function contentOf(id: string): Node[] {
  const schedule = scheduleOf(id);
  if (schedule && !schedule.enabled && removals.held.has(id))
    return [
      line(
        "trash",
        "Schedule removed. Nothing will run.",
        button("Undo", "schedule_card_undo", (control) => undo(id, control), { kind: "plain" }),
      ),
    ];
  if (schedule) {
    const prompt = h("p", { class: "schedule-card-prompt" }, ...wholeText(schedule.prompt, asItReads));
    return [body(schedule, prompt), buttons(schedule, prompt)];
  }
  if (!scheduler.isLoaded) return [spinnerElement("sm")];
  return scheduler.error ? [line("warning", scheduler.error)] : [line("trash", "This schedule was deleted.")];
}

const line = (icon: IconName, text: string, ...control: HTMLElement[]) =>
  h("p", { class: "schedule-card-line" }, iconElement(icon, 14), text, ...control);

function body(schedule: Schedule, prompt: HTMLElement): HTMLElement {
  const { name, awaitingOk, repoPath, template, target, connectorConnectionIds: apps } = schedule;
  const results = target === "new-chat" ? "one chat for every run" : "continues this chat";
  return h(
    "div",
    { class: "schedule-card-body" },
    tile(whenIcon(schedule)),
    h(
      "div",
      {},
      h("strong", {}, name),
      h("div", {}, whenText(schedule)),
      h("div", { class: awaitingOk ? "is-warning" : "" }, nextLine(schedule)),
      awaitingOk && prompt,
      h(
        "div",
        { class: "schedule-card-facts" },
        joined(projectName(repoPath), modelLabel(template.coderChoiceId), levelLabel(schedule), results),
      ),
      apps.length > 0 && h("div", { class: "schedule-card-facts" }, `Uses ${appsText(schedule)}`),
    ),
  );
}

function nextLine(schedule: Schedule): string {
  const { awaitingOk, enabled, nextAt, when, runs } = schedule;
  if (awaitingOk) return "Off until you turn it on. Read what it will do first.";
  if (enabled && nextAt) {
    const soon = when.frequency === "once" && inText(nextAt);
    const note = soon ? ` (${soon.replace(/^In/, "in")})` : "";
    return `Next run: ${fullMoment(nextAt, when.timezone)}${note}`;
  }
  const run = runs[0];
  if (run && isFinished(schedule))
    return `Ran ${momentIn(run.at, when.timezone)}: ${statusWords(run.status).word.toLowerCase()}.`;
  return enabled ? "It has run." : "Paused.";
}

function buttons(schedule: Schedule, prompt: HTMLElement): HTMLElement {
  const { id, awaitingOk } = schedule;
  const turnOn = button("Turn on", "schedule_card_on", (control) => act({ op: "resume", id }, control), {
    icon: "play",
    kind: "primary",
  });
  return h(
    "footer",
    {},
    awaitingOk && turnOn,
    button("Edit", "schedule_card_edit", () => openScheduleSheet(schedule), { icon: "pencil" }),
    button("Remove", "schedule_card_remove", (control) => discard(schedule, control), {
      kind: "destructive",
    }),
    awaitingOk && onceRead(schedule, prompt, [turnOn]),
    h("span", { class: "t-spacer" }),
    button("Open in Scheduler", "schedule_card_open", () => openSchedule(id), { kind: "plain" }),
  );
}

function button(
  label: string,
  analyticsId: string,
  press: (button: HTMLElement) => unknown,
  { icon, kind }: { icon?: IconName; kind?: "primary" | "plain" | "destructive" } = {},
): HTMLButtonElement {
  const control: HTMLButtonElement = h(
    "button",
    {
      type: "button",
      class: `t-btn t-btn--sm${kind ? ` t-btn--${kind}` : ""}`,
      "data-analytics-id": analyticsId,
      click: () => press(control),
    },
    icon && iconElement(icon, 14),
    h("span", { class: "t-btn__label" }, label),
  );
  return control;
}

async function discard({ id }: Schedule, control: HTMLElement): Promise<void> {
  if (!(await act({ op: "discard", id }, control))) return;
  removals.held.add(id);
  tellSchedulesChanged();
  // A schedule that still exists by then couldn't be deleted, and shows again.
  setTimeout(() => {
    if (removals.held.delete(id)) void refreshSchedules();
  }, UNDO_MS + LATE_MS);
}

async function undo(id: string, control: HTMLElement): Promise<void> {
  if (!(await act({ op: "keep", id }, control))) return;
  removals.held.delete(id);
  tellSchedulesChanged();
}
