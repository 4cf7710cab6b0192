/** The Scheduler: the user's schedules, what waits for them, and the history. It is drawn anew from the page's copy. */
import "./schedules.css";
import type { Schedule } from "../../../common/contract/schedules.ts";
import { dialog } from "../../design/dialog.ts";
import { h } from "../../design/elements.ts";
import { iconElement } from "../../design/icons.ts";
import { spinnerElement } from "../../design/markup.ts";
import { type MenuItem, menu } from "../../design/menu.ts";
import { segmented } from "../../design/segmented.ts";
import type { CreateScreen } from "../../shared/screen.ts";
import { listFolderOfChat } from "../agents/index.ts";
import { schedulePage } from "./detail.ts";
import { runHistory, scheduleLists } from "./lists.ts";
import { readApps } from "./names.ts";
import { type Action, actionButton, computerNote, type Target } from "./pieces.ts";
import {
  act,
  callScheduler,
  onSchedulesChange,
  refreshSchedules,
  scheduleOf,
  scheduler,
} from "./schedules.ts";
import { openScheduleSheet } from "./sheet.ts";
import { STARTERS } from "./starters.ts";

/** Keeps words such as "Today" and "In 5 min" true. */
const TICK_MS = 60_000;

export const createScreen: CreateScreen = (place, dashboard) => {
  let isShown = false;
  let tick = 0;
  const body = h("div", { id: "schedulerBody" });
  const create = h(
    "button",
    {
      id: "schedulerNew",
      type: "button",
      class: "t-btn t-btn--primary t-btn--lg",
      click: () => openScheduleSheet(),
    },
    "New schedule",
  );
  const head = h(
    "header",
    { class: "scheduler-head" },
    h(
      "p",
      { class: "t-page-sub" },
      "Agents do these on their own at the time you set. Ask in any chat, or make one here.",
    ),
    create,
  );
  const tabs = segmented(h("div", { "aria-label": "What to show" }), {
    options: [
      { value: "schedules", label: "Schedules", count: 0 },
      { value: "history", label: "History" },
    ],
    onChange(tab) {
      scheduler.tab = tab;
      draw();
    },
  });
  for (const option of tabs.el.querySelectorAll<HTMLElement>("[data-value]"))
    option.dataset.analyticsId = `scheduler_tab_${option.dataset.value}`;
  const tools = h("div", { class: "scheduler-tools" }, tabs.el, computerNote());
  const page = h("div", { class: "page" }, head, tools, body);
  place.append(page);

  function draw(): void {
    if (!isShown) return;
    const { schedules, isLoaded, error } = scheduler;
    const detail = scheduleOf(scheduler.detailId);
    if (isLoaded && !detail) scheduler.detailId = "";
    head.hidden = detail !== undefined;
    create.hidden = isLoaded && !error && schedules.length === 0;
    const hasLists = isLoaded && !error && schedules.length > 0 && !detail;
    tools.hidden = !hasLists;
    if (hasLists) {
      tabs.setCount("schedules", schedules.length);
      if (tabs.value !== scheduler.tab) tabs.set(scheduler.tab, true);
    }
    fill(body, detail ? schedulePage(detail) : listView());
  }

  async function carryOut(action: Action, control: HTMLElement, event: MouseEvent): Promise<void> {
    const { schedule: id = "", run: runId = "", prompt } = control.dataset;
    if (action === "retry") return refreshSchedules();
    if (action === "new")
      return openScheduleSheet(
        undefined,
        STARTERS.find((starter) => starter.prompt === prompt),
      );
    if (action === "back") return show("");
    const schedule = scheduleOf(id);
    if (!schedule) return;
    // A proposal can only be turned on on its own page, where its instruction can be read.
    const isUnread = schedule.awaitingOk && scheduler.detailId !== id;
    if (action === "open" || action === "review" || (action === "toggle" && isUnread)) return show(id);
    if (action === "edit") return openScheduleSheet(schedule);
    if (action === "more") return openMore(control, schedule, event.detail === 0);
    if (action === "open-run")
      return openRun({ schedule, run: schedule.runs.find((run) => run.runId === runId) });
    const payload = {
      toggle: { op: schedule.enabled ? "pause" : "resume", id },
      notify: { op: "options", id, notify: !schedule.notify },
      run: { op: "run", id },
      seen: { op: "seen", id, runId },
    } as const;
    await act(payload[action], control);
  }

  function show(id: string): void {
    scheduler.detailId = id;
    draw();
    page.scrollTop = 0;
    body.querySelector<HTMLElement>(".t-page-title")?.focus();
  }

  body.addEventListener("click", (event) => {
    const control = (event.target as Element).closest<HTMLElement>("[data-action]");
    if (control) void carryOut(control.dataset.action as Action, control, event);
  });
  onSchedulesChange(draw);
  window.zpConnectors.onChanged(() => void readApps().then(draw));

  return {
    show() {
      isShown = true;
      draw();
      void refreshSchedules();
      void readApps().then(draw);
      clearInterval(tick);
      tick = window.setInterval(() => dialog.isOpen() || menu.isOpen() || draw(), TICK_MS);
    },
    hide() {
      isShown = false;
      clearInterval(tick);
    },
  };

  async function openRun({ schedule, run }: Target): Promise<void> {
    if (!schedule || !run) return;
    if (!run.seen) void callScheduler({ op: "seen", id: schedule.id, runId: run.runId });
    void dashboard.showView("agents");
    await listFolderOfChat(schedule.repoPath, run.chatId);
    await window.tamselOpenAgentChat(run.chatId);
  }
};

/**
 * Replaces only the elements that look different, so that a press or a selection in the others isn't cut off.
 */
function fill(body: HTMLElement, next: HTMLElement[]): void {
  const focused = keyOf(document.activeElement);
  const before = [...body.children];
  const kept = next.map((one, index) => (before[index]?.isEqualNode(one) ? before[index] : one));
  for (const [index, one] of kept.entries())
    if (!before[index]) body.append(one);
    else if (before[index] !== one) before[index].replaceWith(one);
  for (const one of before.slice(kept.length)) one.remove();
  if (!focused || document.activeElement !== document.body) return;
  const controls = [...body.querySelectorAll<HTMLElement>("[data-action]")];
  (controls.find((control) => keyOf(control) === focused) ?? controls[0])?.focus();
}

function keyOf(control: Element | null): string {
  const { action, schedule, run } = control instanceof HTMLElement ? control.dataset : {};
  return action ? [action, schedule, run].join(" ") : "";
}

function listView(): HTMLElement[] {
  const { schedules, isLoaded, error, tab } = scheduler;
  if (!isLoaded) return [h("div", { class: "t-empty" }, spinnerElement("lg"))];
  if (error)
    return [
      h(
        "div",
        { class: "t-empty" },
        iconElement("warning", 24),
        h("h2", { class: "t-empty__title" }, "Couldn't load schedules"),
        h("p", { class: "t-empty__text" }, error),
        actionButton("retry", "Try again", { size: "" }),
      ),
    ];
  if (schedules.length === 0) return [emptyView()];
  return tab === "history" ? runHistory(schedules) : scheduleLists(schedules);
}

function emptyView(): HTMLElement {
  return h(
    "div",
    { class: "t-empty" },
    iconElement("clock", 24),
    h("h2", { class: "t-empty__title" }, "Nothing scheduled yet"),
    h(
      "p",
      { class: "t-empty__text" },
      "Ask any agent to do something later, like “every weekday at 9 am, check the prod logs”. Or set one up here.",
    ),
    actionButton("new", "New schedule", { icon: "plus", kind: "primary", size: "lg" }),
    h(
      "div",
      { class: "scheduler-starters" },
      ...STARTERS.map(({ name, label, prompt }) =>
        actionButton("new", label, { prompt, analyticsId: `scheduler_starter_${name}` }),
      ),
    ),
  );
}

function openMore(anchor: HTMLElement, schedule: Schedule, keyboard: boolean): void {
  const { id, enabled, awaitingOk } = schedule;
  const change = (op: "run" | "pause" | "resume") => () => act({ op, id }, anchor);
  const toggle: MenuItem = enabled
    ? { label: "Pause", icon: "pause", analyticsId: "scheduler_menu_pause", act: change("pause") }
    : { label: "Turn on", icon: "play", analyticsId: "scheduler_menu_turn_on", act: change("resume") };
  const run: MenuItem = {
    label: "Run now",
    icon: "play",
    analyticsId: "scheduler_menu_run",
    act: change("run"),
  };
  menu.toggle(anchor, () =>
    menu.open({
      anchor,
      keyboard,
      placement: "bottom-end",
      items: [
        ...(awaitingOk ? [] : [run]),
        {
          label: "Edit…",
          icon: "pencil",
          analyticsId: "scheduler_menu_edit",
          act: () => openScheduleSheet(schedule),
        },
        ...(schedule.nextAt === null || awaitingOk ? [] : [toggle]),
        "-",
        {
          label: "Delete…",
          icon: "trash",
          danger: true,
          analyticsId: "scheduler_menu_delete",
          act: () => confirmDeletion(schedule),
        },
      ],
    }),
  );
}

function confirmDeletion({ id, name }: Schedule): void {
  dialog.open({
    kind: "alert",
    icon: "trash",
    title: `Delete “${name}”?`,
    text: "Future runs stop. Chats from past runs stay in Agents.",
    buttons: [
      {
        label: "Delete",
        danger: true,
        analyticsId: "scheduler_delete_confirm",
        act: () => act({ op: "remove", id }, null),
      },
      {
        label: "Cancel",
        primary: true,
        default: true,
        cancel: true,
        analyticsId: "scheduler_delete_cancel",
      },
    ],
  });
}
