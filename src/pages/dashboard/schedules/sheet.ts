/** The one form in which a person makes or changes a schedule. */
import { samePath } from "../../../common/rules/projects/folder-path.ts";
import "./sheet.css";
import type { Schedule, ScheduleInput } from "../../../common/contract/schedules.ts";
import { busy } from "../../design/busy.ts";
import { dialog } from "../../design/dialog.ts";
import { h, setText } from "../../design/elements.ts";
import type { MenuAction, MenuItem } from "../../design/menu.ts";
import { here } from "../../shared/platform-words.ts";
import { loadModelCatalog, runnableChoices, usualCoderId } from "../agents/index.ts";
import { defaultPath, findDefaultPath, modelLabel, otherProjects, projectName, tildePath } from "./names.ts";
import { callScheduler, scheduler, tellSchedulesChanged } from "./schedules.ts";
import { createAppFields } from "./sheet-apps.ts";
import { type FilledIn, filledIn, keepDraft, keepRefused, takeRefused } from "./sheet-draft.ts";
import { createLevelField } from "./sheet-level.ts";
import { field, popup } from "./sheet-parts.ts";
import { createWhenFields } from "./sheet-when.ts";
import type { Starter } from "./starters.ts";

export async function openScheduleSheet(edited?: Schedule, starter?: Starter): Promise<void> {
  await findDefaultPath();
  const form = createForm(edited, starter);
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

function createForm(edited?: Schedule, starter?: Starter) {
  const refused = edited && takeRefused(edited);
  const first = { ...filledIn(edited, starter), ...refused };
  let { repoPath } = first;
  let choiceId = first.choiceId || usualCoderId();
  let saveButton: HTMLButtonElement | undefined;
  let closeSheet = () => {};

  const task = h("textarea", {
    class: "t-field",
    rows: 3,
    maxlength: 8000,
    placeholder: "For example: check the prod logs for new errors and tell me what changed.",
  });
  task.value = first.prompt;
  const name = h("input", { class: "t-field", maxlength: 80, placeholder: "Made from what the agent does" });
  name.value = first.name;
  const project = popup("Project", "scheduler_project_menu", projectItems);
  const projectHint = h("p", { class: "schedule-hint" });
  const model = popup("Agent", "scheduler_model_menu", modelItems);
  const approvals = createLevelField(edited, { first: first.level, choiceId: () => choiceId, refresh });
  const when = createWhenFields(first.when, refresh);
  const apps = createAppFields(first.apps, { changed: refresh, closeSheet: () => closeSheet() });
  const isChat = edited !== undefined && edited.target !== "new-chat";

  const element = h(
    "div",
    { class: "schedule-sheet", input: refresh, change: refresh },
    field("What should the agent do?", task),
    field("Name", name),
    h(
      "div",
      { class: "schedule-pair" },
      field("Project", project.element, projectHint),
      // Runs that continue a chat go by that chat's agent.
      isChat ? null : field("Agent", model.element),
    ),
    approvals.element,
    ...when.elements,
    apps.element,
    h("p", {}, here("If your Mac is asleep at run time, one due run starts when Tamsel resumes.")),
    h(
      "p",
      {},
      isChat
        ? "Each run continues the chat that made this schedule."
        : "This schedule keeps one chat in the project for every run. You get a notice when each run finishes.",
    ),
  );

  function modelItems(): MenuItem[] {
    return runnableChoices().map(({ id, label }) => ({
      label,
      checked: id === choiceId,
      act() {
        choiceId = id;
        refresh();
      },
    }));
  }

  function projectItems(): MenuItem[] {
    const item = (path: string, label: string, sub?: string): MenuAction => ({
      label,
      sub,
      checked: samePath(path, repoPath),
      act() {
        repoPath = path;
        void apps.follow(path);
        refresh();
      },
    });
    const first = defaultPath();
    const others = otherProjects().map(({ path }) => item(path, projectName(path)));
    if (!first) return others;
    const usual = item(first, "Default", "For chats outside a project");
    return others.length > 0 ? [usual, "-", ...others] : [usual];
  }

  function readForm(): ScheduleInput | null {
    const rule = when.read();
    if (!rule || !task.value.trim() || !repoPath || !choiceId || approvals.objection()) return null;
    const template = edited?.template ?? { mode: "build" };
    return {
      prompt: task.value.trim(),
      name: name.value.trim(),
      repoPath,
      when: rule,
      notify: edited?.notify ?? true,
      target: edited?.target ?? "new-chat",
      template: { ...template, coderChoiceId: choiceId, approvalLevel: approvals.level() },
      connectorConnectionIds: apps.chosen(),
    };
  }

  const written = (): FilledIn => ({
    prompt: task.value.trim(),
    name: name.value.trim(),
    repoPath,
    when: when.read() ?? undefined,
    choiceId,
    level: approvals.level(),
    apps: apps.chosenByUser(),
  });

  function refresh(): void {
    if (!edited) keepDraft(starter, written());
    project.showValue(repoPath ? projectName(repoPath) : "Select project");
    project.element.classList.toggle("is-placeholder", !repoPath);
    const isDefault = repoPath !== "" && repoPath === defaultPath();
    setText(projectHint, isDefault ? `Runs in ${tildePath(repoPath)}` : "");
    projectHint.title = isDefault ? repoPath : "";
    model.showValue(modelLabel(choiceId));
    approvals.draw();
    when.draw();
    if (saveButton) saveButton.disabled = readForm() === null;
  }

  async function save(button: HTMLElement): Promise<boolean> {
    const input = readForm();
    if (!input) return false;
    const answer = await busy(button, () =>
      callScheduler(edited ? { op: "update", id: edited.id, input } : { op: "create", input }),
    );
    if (edited) keepRefused(edited, answer?.ok ? undefined : written());
    if (!answer?.ok) {
      when.sayError(answer?.error || "The schedule was not saved. Try again.");
      return false;
    }
    if (!edited) {
      keepDraft(starter, null);
      Object.assign(scheduler, { tab: "schedules", detailId: "" });
    }
    tellSchedulesChanged();
    return true;
  }

  return {
    element,
    save,
    open(button: HTMLButtonElement, close: () => void): void {
      saveButton = button;
      closeSheet = close;
      refresh();
      if (refused) when.sayError("These changes are not saved yet.");
      void apps.follow(repoPath);
      // Also if there are models: one may have been added in a terminal since.
      const reading = loadModelCatalog();
      if (runnableChoices().length > 0) return;
      void reading.then(() => {
        choiceId ||= usualCoderId();
        refresh();
      });
    },
  };
}
