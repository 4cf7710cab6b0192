/** The page's copy of the account's schedules. It is only ever replaced whole, by what the main process answers. */
import type { Answer } from "../../../common/contract/answers.ts";
import type { Schedule, SchedulerCall } from "../../../common/contract/schedules.ts";
import { busy } from "../../design/busy.ts";
import { h } from "../../design/elements.ts";
import { iconElement } from "../../design/icons.ts";
import { guarded } from "../../shared/guarded.ts";
import { answerOf } from "../../shared/main-answers.ts";
import { readFirst } from "../../shared/read-first.ts";
import type { Dashboard } from "../../shared/screen.ts";
import { ownState, showScreen } from "../agents/index.ts";

const NOTE_MS = 6000;
/** The elements in which the reason for a refused change can be shown. */
const NOTE_PLACES = ".schedule-card, .scheduler-row, .t-set-row, .scheduler-head";

type Answered = Answer<{ schedules: Schedule[]; attention: number }>;

export const scheduler = ownState(() => ({
  schedules: [] as Schedule[],
  /** How many schedules and runs wait for the user. */
  attention: 0,
  /** Whether the main process has answered, with schedules or with an error. */
  isLoaded: false,
  /** Why the last read failed. */
  error: "",
  tab: "schedules" as "schedules" | "history",
  /** The schedule whose own page shows. */
  detailId: "",
}));

/** The proposals whose instruction the user has seen to its end. */
const proposals = ownState(() => ({ read: new Set<string>() }));

const listeners = new Set<() => void>();

export const scheduleOf = (id: string): Schedule | undefined =>
  scheduler.schedules.find((schedule) => schedule.id === id);

/**
 * Disables a proposal's buttons until its instruction has been seen to the end, since it will run with nobody
 * watching.
 */
export function onceRead(
  { id, prompt }: Schedule,
  text: HTMLElement,
  buttons: readonly HTMLButtonElement[],
): HTMLButtonElement {
  const { read } = proposals;
  text.tabIndex = 0;
  for (const button of buttons) button.ariaDescribedByElements = [text];
  return readFirst(text, buttons, { read, key: `${id} ${prompt}`, onRead: tellSchedulesChanged });
}

/** The listener is called after each change, for as long as the page lives. */
export function onSchedulesChange(listener: () => void): void {
  listeners.add(listener);
}

export function tellSchedulesChanged(): void {
  for (const listener of listeners) guarded(listener);
}

export async function callScheduler(payload: SchedulerCall): Promise<Answered> {
  const answer = await answerOf<Answered>(window.zpScheduler.call(payload));
  if (answer.ok) {
    const { schedules, attention } = answer;
    Object.assign(scheduler, { schedules, attention, isLoaded: true, error: "" });
    tellSchedulesChanged();
  }
  return answer;
}

export async function refreshSchedules(): Promise<void> {
  const answer = await callScheduler({ op: "list" });
  if (answer.ok) return;
  Object.assign(scheduler, { isLoaded: true, error: answer.error || "Schedules could not be read." });
  tellSchedulesChanged();
}

/**
 * Makes one change for a click. If it is refused, the reason is shown beside the control, and the answer is
 * false.
 */
export async function act(payload: SchedulerCall, control: HTMLElement | null): Promise<boolean> {
  const calling = callScheduler(payload);
  const answer = control?.matches(".t-btn")
    ? ((await busy(control, calling)) ?? (await calling))
    : await calling;
  if (!answer.ok) flash(answer.error || "That did not work.", control);
  return answer.ok;
}

function flash(sentence: string, control: HTMLElement | null): void {
  const place = control?.closest(NOTE_PLACES) ?? document.querySelector("#schedulerBody") ?? document.body;
  place.querySelector(":scope > .scheduler-note")?.remove();
  const note = h(
    "p",
    { class: "t-inline-err scheduler-note", role: "alert" },
    iconElement("warning", 14),
    sentence,
  );
  place.append(note);
  setTimeout(() => note.remove(), NOTE_MS);
}

/** Shows the schedule's own page, or the lists when it is gone. */
export function openSchedule(id: string): void {
  scheduler.detailId = scheduleOf(id) ? id : "";
  void showScreen("scheduler");
  tellSchedulesChanged();
}

/** Keeps the copy and the rail's badge current, whichever screen is shown. */
export function followSchedules(dashboard: Pick<Dashboard, "setBadge">): Promise<void> {
  const badge = () =>
    dashboard.setBadge("scheduler", scheduler.attention > 0 ? `${scheduler.attention} need you` : "");
  onSchedulesChange(badge);
  window.zpScheduler.onChanged(({ attention }) => {
    scheduler.attention = attention;
    badge();
    void refreshSchedules();
  });
  return refreshSchedules();
}
