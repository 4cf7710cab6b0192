/** The one form in which a person makes or changes a schedule. */
import "./sheet.css";
import type { Schedule, ScheduleInput, ScheduleTime } from "../../../common/contract/schedules.ts";
import { DAY_NAMES } from "../../../common/rules/schedules/day-names.ts";
import { isTime, nextRun } from "../../../common/rules/schedules/rule-times.ts";
import { busy } from "../../design/busy.ts";
import { dialog } from "../../design/dialog.ts";
import { h, setText } from "../../design/elements.ts";
import { iconElement } from "../../design/icons.ts";
import { spinnerElement } from "../../design/markup.ts";
import { type MenuAction, type MenuItem, menu } from "../../design/menu.ts";
import { segmented } from "../../design/segmented.ts";
import { askConnectors } from "../../shared/connector-calls.ts";
import { here } from "../../shared/platform-words.ts";
import { showScreen } from "../agents/model/other-screens.ts";
import { currentApprovalLevel } from "../agents/model/settings/approval-level.ts";
import { loadModelCatalog } from "../agents/model/settings/model-catalog.ts";
import { runnableChoices } from "../agents/model/settings/model-choices.ts";
import { usualCoderId } from "../agents/model/settings/new-chat-defaults.ts";
import { checkbox } from "../agents/sidebar/sheets/sheet-parts.ts";
import {
  appName,
  defaultPath,
  findDefaultPath,
  known,
  modelLabel,
  otherProjects,
  projectName,
  readApps,
  tildePath,
} from "./names.ts";
import { callScheduler, scheduler, tellSchedulesChanged } from "./schedules.ts";
import { clock, dateText, dayIn, ownZone, zoneNote } from "./words.ts";

type Frequency = ScheduleTime["frequency"];

const HOUR_MS = 3_600_000;
const FREQUENCIES: { value: Frequency; label: string }[] = [
  { value: "once", label: "Once" },
  { value: "daily", label: "Every day" },
  { value: "weekdays", label: "Weekdays" },
  { value: "weekly", label: "Weekly" },
];

const POPUP_IDS: Record<string, string> = {
  Project: "scheduler_project_menu",
  Agent: "scheduler_model_menu",
  Day: "scheduler_weekday_menu",
};

export async function openScheduleSheet(edited?: Schedule, prompt = ""): Promise<void> {
  await findDefaultPath();
  const form = createForm(edited, prompt);
  const cancelId = "scheduler_sheet_cancel";
  dialog.open({
    kind: "sheet",
    title: edited ? "Edit schedule" : "New schedule",
    text: edited ? "Changes apply from the next run." : "An agent does this on its own at the time you pick.",
    body: form.element,
    buttons: [
      { label: "Cancel", cancel: true, analyticsId: cancelId },
      {
        label: edited ? "Save changes" : "Create schedule",
        primary: true,
        default: true,
        disabled: true,
        analyticsId: `scheduler_sheet_${edited ? "save" : "create"}`,
        act: (button) => form.save(button),
      },
    ],
    onOpen: ({ buttons, close }) => form.open(buttons[1]!, close),
  });
}

function createForm(edited: Schedule | undefined, prompt: string) {
  const when = edited?.when;
  const choice = {
    repoPath: edited?.repoPath ?? "",
    model: edited?.template.coderChoiceId || usualCoderId(),
    frequency: (when?.frequency ?? "weekdays") as Frequency,
    weekday: when?.frequency === "weekly" ? when.weekday : 1,
    apps: new Set(edited?.connectorConnectionIds),
    isAppsChosen: edited !== undefined,
  };
  let saveButton: HTMLButtonElement;
  let closeSheet = () => {};

  const onceAt = when?.frequency === "once" ? when.at : null;
  const task = h("textarea", {
    class: "t-field",
    rows: 3,
    maxlength: 8000,
    placeholder: "For example: check the prod logs for new errors and tell me what changed.",
  });
  task.value = edited?.prompt ?? prompt;
  const name = h("input", { class: "t-field", maxlength: 80, placeholder: "Made from what the agent does" });
  name.value = edited?.name ?? "";
  const date = h("input", { type: "date", class: "t-field" });
  date.value = localParts(onceAt ?? Date.now() + HOUR_MS).date;
  const time = h("input", { type: "time", class: "t-field", required: true });
  time.value =
    onceAt !== null ? localParts(onceAt).time : when && when.frequency !== "once" ? when.time : "09:00";

  const project = popup("Project", projectItems);
  const hint = h("p", { class: "schedule-hint" });
  const model = popup("Agent", () =>
    runnableChoices().map(({ id, label }) => pick(label, id === choice.model, () => (choice.model = id))),
  );
  const weekday = popup("Day", () =>
    DAY_NAMES.map((day, index) => pick(day, index === choice.weekday, () => (choice.weekday = index))),
  );
  const frequency = segmented(h("div", { "aria-label": "When", class: "t-seg--block" }), {
    options: FREQUENCIES,
    value: choice.frequency,
    onChange(value) {
      choice.frequency = value;
      refresh();
    },
  });
  for (const option of frequency.el.querySelectorAll<HTMLElement>("[data-value]"))
    option.dataset.analyticsId = `scheduler_when_${option.dataset.value}`;
  const dayColumn = field("Date", date, weekday);
  const next = h("p", { class: "schedule-next", role: "status" });
  const apps = h("div", { class: "schedule-apps", role: "group", "aria-label": "Connected apps" });
  const isChat = edited !== undefined && edited.target !== "new-chat";

  const element = h(
    "div",
    { class: "schedule-sheet", input: refresh, change: refresh },
    field("What should the agent do?", task),
    field("Name", name),
    h("div", { class: "schedule-pair" }, field("Project", project, hint), field("Agent", model)),
    h("div", {}, h("span", { class: "t-label" }, "When"), frequency.el),
    h("div", { class: "schedule-pair" }, dayColumn, field("Time", time)),
    next,
    h("div", {}, h("span", { class: "t-label" }, "Connected apps"), apps),
    h("p", {}, here("If your Mac is asleep at run time, one due run starts when Tamsel resumes.")),
    h(
      "p",
      {},
      isChat
        ? "Each run continues the chat that made this schedule."
        : "This schedule keeps one chat in the project for every run. You get a notice when each run finishes.",
    ),
  );

  function popup(label: string, items: () => MenuItem[]): HTMLButtonElement {
    const button: HTMLButtonElement = h(
      "button",
      {
        type: "button",
        class: "t-popup",
        "aria-haspopup": "menu",
        "data-label": label,
        "data-analytics-id": POPUP_IDS[label],
        click: ({ detail }: MouseEvent) =>
          menu.toggle(button, () => {
            const found = items();
            return found.length > 0
              ? menu.open({ anchor: button, placement: "over", items: found, keyboard: detail === 0 })
              : null;
          }),
      },
      h("span", {}),
      iconElement("chevron-updown"),
    );
    return button;
  }

  const pick = (label: string, checked: boolean, take: () => unknown, sub?: string): MenuAction => ({
    label,
    checked,
    sub,
    act() {
      take();
      refresh();
    },
  });

  function projectItems(): MenuItem[] {
    const choose = (path: string) => () => {
      choice.repoPath = path;
      void drawApps();
    };
    const item = (path: string, label: string, sub?: string) =>
      pick(label, path === choice.repoPath, choose(path), sub);
    const first = defaultPath();
    const others = otherProjects().map(({ path }) => item(path, projectName(path)));
    return [
      ...(first ? [item(first, "Default", "For chats outside a project")] : []),
      ...(first && others.length > 0 ? (["-"] as const) : []),
      ...others,
    ];
  }

  function readWhen(): ScheduleTime | null {
    const { frequency, weekday } = choice;
    if (!isTime(time.value)) return null;
    if (frequency === "once") {
      const at = new Date(`${date.value}T${time.value}`).getTime();
      return Number.isNaN(at) ? null : { frequency, at, timezone: ownZone() };
    }
    const timezone = when?.timezone ?? ownZone();
    return { frequency, time: time.value, timezone, weekday: frequency === "weekly" ? weekday : 0 };
  }

  function readForm(): ScheduleInput | null {
    const rule = readWhen();
    if (!rule || !task.value.trim() || !choice.repoPath || !choice.model) return null;
    const template = edited?.template ?? { mode: "build", approvalLevel: currentApprovalLevel(null) };
    return {
      prompt: task.value.trim(),
      name: name.value.trim(),
      repoPath: choice.repoPath,
      when: rule,
      notify: edited?.notify ?? true,
      target: edited?.target ?? "new-chat",
      template: { ...template, coderChoiceId: choice.model },
      connectorConnectionIds: [...choice.apps],
    };
  }

  function refresh(): void {
    const { frequency, repoPath } = choice;
    showIn(project, repoPath ? projectName(repoPath) : "Select project");
    project.classList.toggle("is-placeholder", !repoPath);
    const isDefault = repoPath !== "" && repoPath === defaultPath();
    setText(hint, isDefault ? `Runs in ${tildePath(repoPath)}` : "");
    hint.title = isDefault ? repoPath : "";
    showIn(model, modelLabel(choice.model));
    showIn(weekday, DAY_NAMES[choice.weekday]!);
    dayColumn.hidden = frequency === "daily" || frequency === "weekdays";
    date.hidden = frequency !== "once";
    weekday.hidden = frequency !== "weekly";
    setText(dayColumn.querySelector(".t-label"), frequency === "weekly" ? "Day" : "Date");
    showNext(readWhen());
    if (saveButton) saveButton.disabled = readForm() === null;
  }

  /** On the clock of the schedule's own zone, like the time in the form. */
  function showNext(rule: ScheduleTime | null): void {
    if (!rule) {
      say("");
      return;
    }
    const { timezone: zone } = rule;
    const at = rule.frequency === "once" ? rule.at : nextRun(rule, Date.now());
    if (at <= Date.now()) say("That time has passed. Pick a later one.", true);
    else say(`Next run: ${dayIn(at, zone)}, ${dateText(at, zone)} at ${clock(at, zone)}${zoneNote(zone)}`);
  }

  function say(text: string, isError = false): void {
    if (next.textContent === text) return;
    next.classList.toggle("is-error", isError);
    next.replaceChildren(...(text ? [iconElement(isError ? "warning" : "check", 14), text] : []));
  }

  async function drawApps(): Promise<void> {
    const { repoPath } = choice;
    await readApps();
    if (!choice.isAppsChosen) {
      const answer = repoPath === "" ? null : await askConnectors("access", { projectId: repoPath });
      // The user may have picked another project, or an app, meanwhile.
      if (repoPath !== choice.repoPath) return;
      if (!choice.isAppsChosen) choice.apps = new Set(answer?.ok ? answer.connectionIds : []);
    }
    apps.replaceChildren(...appBoxes());
  }

  function appBoxes(): HTMLElement[] {
    if (!known.hasApps)
      return [h("p", {}, "Connected apps could not be read. Open Connectors to check them.")];
    if (known.accounts.length === 0)
      return [
        h("p", {}, "No apps connected yet."),
        h(
          "button",
          {
            type: "button",
            class: "t-btn t-btn--plain t-btn--sm",
            "data-analytics-id": "scheduler_sheet_open_connectors",
            click() {
              closeSheet();
              void showScreen("connectors");
            },
          },
          "Open Connectors",
        ),
      ];
    const note = h("p", {});
    const tell = () =>
      setText(
        note,
        choice.apps.size > 0
          ? "At run time the agent can read and act in these accounts on its own."
          : "Runs use no connected apps.",
      );
    tell();
    const boxes = known.accounts.map(({ id, status }) => {
      const isUsable = status === "connected";
      const label = appName(id) + (isUsable ? "" : " (needs to sign in again)");
      const box = checkbox(`scheduleApp-${id}`, label, () => {
        choice.isAppsChosen = true;
        choice.apps[box.isOn() ? "add" : "delete"](id);
        tell();
      });
      box.set(choice.apps.has(id));
      box.element.disabled = !isUsable;
      box.element.dataset.analyticsId = "scheduler_sheet_app";
      return box.element;
    });
    return [...boxes, note];
  }

  async function save(button: HTMLElement): Promise<boolean> {
    const input = readForm();
    if (!input) return false;
    const answer = await busy(button, () =>
      callScheduler(edited ? { op: "update", id: edited.id, input } : { op: "create", input }),
    );
    if (!answer?.ok) {
      say(answer?.error || "The schedule was not saved. Try again.", true);
      return false;
    }
    if (!edited) Object.assign(scheduler, { tab: "schedules", detailId: "" });
    tellSchedulesChanged();
    return true;
  }

  return {
    element,
    save,
    open(button: HTMLButtonElement, close: () => void): void {
      saveButton = button;
      closeSheet = close;
      apps.replaceChildren(spinnerElement("sm"));
      refresh();
      void drawApps();
      if (runnableChoices().length > 0) return;
      void loadModelCatalog().then(() => {
        choice.model ||= usualCoderId();
        refresh();
      });
    },
  };
}

function showIn(popup: HTMLButtonElement, value: string): void {
  setText(popup.firstChild, value);
  popup.ariaLabel = `${popup.dataset.label}: ${value}`;
}

/** A label around a button would press it, so a popup names itself. */
function field(label: string, ...controls: HTMLElement[]): HTMLElement {
  const tag = controls[0] instanceof HTMLButtonElement ? "div" : "label";
  return h(tag, {}, h("span", { class: "t-label" }, label), ...controls);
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
