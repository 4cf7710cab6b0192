/** Sets, pauses, runs or removes the repeat of one message. While a request is out, the dialog stays as it is. */
import "./sheet.css";
import type { ChatAddress } from "../../../common/contract/records/chat.ts";
import type { Repeat, RepeatRule } from "../../../common/contract/records/chat-work.ts";
import type { RepeatCommand } from "../../../common/contract/schedules.ts";
import { DAY_NAMES } from "../../../common/rules/schedules/day-names.ts";
import { busy } from "../../design/busy.ts";
import { type DialogApi, dialog } from "../../design/dialog.ts";
import { h, setText } from "../../design/elements.ts";
import { here } from "../../shared/platform-words.ts";
import { type ChatRepeats, callRepeat, readRepeats, repeatStatus } from "./repeats.ts";
import { ownZone } from "./words.ts";

const STOP_NOTE = "Pause stops future runs. Use Stop in the chat to stop this run.";

export function openRepeatDialog(address: ChatAddress, messageId: string): void {
  if (dialog.isOpen()) return;
  const frequency = choices({ daily: "Every day", weekdays: "Weekdays", weekly: "Every week" });
  const time = h("input", { type: "time", class: "t-field", required: true });
  const monday = [1, 2, 3, 4, 5, 6, 0].map((day) => [`d${day}`, DAY_NAMES[day]!]);
  const day = choices(Object.fromEntries(monday));
  const zones = h("datalist", { id: "repeatZones" });
  const timezone = h("input", { class: "t-field", required: true, maxlength: 100, list: "repeatZones" });
  const missed = choices({
    "": "Choose what happens",
    "catch-up": "Run once when available",
    skip: "Skip to next time",
  });
  missed.required = true;
  const status = h("p", { role: "status" }, "Loading repeat settings...");
  const accounts = h("p", { title: "Saving captures these accounts. Save again to change them." });
  const problem = h("p", { class: "t-field-msg is-error", role: "alert" });
  const manage = h("div", { class: "repeat-manage", hidden: true });
  const dayField = field("Day", day);
  const fields = h(
    "fieldset",
    { disabled: true, change: showDay },
    h("div", { class: "schedule-pair" }, field("Frequency", frequency), field("Time", time)),
    dayField,
    h("div", { class: "schedule-pair" }, field("Timezone", timezone, zones), field("Missed run", missed)),
  );
  const form = h(
    "form",
    { class: "schedule-sheet", submit: (event: Event) => event.preventDefault() },
    status,
    fields,
    accounts,
    h(
      "p",
      { title: "Uses this chat's current model. The window can be closed." },
      here("Keep your Mac awake and Tamsel running."),
    ),
    manage,
    problem,
  );
  let shown: ChatRepeats = { repeats: [], accounts: [] };
  let isBusy = false;
  let api: DialogApi;

  const current = () => shown.repeats.find((repeat) => repeat.messageId === messageId);
  const isRunning = () => current()?.lastRun?.status === "running";

  function showDay(): void {
    dayField.hidden = frequency.value !== "weekly";
  }

  function fill(answer: ChatRepeats): void {
    shown = answer;
    const repeat = current();
    const usual = { frequency: "daily", time: "08:00", timezone: ownZone(), missed: "catch-up", weekday: 1 };
    const rule = repeat ?? usual;
    frequency.value = rule.frequency;
    time.value = rule.time;
    timezone.value = rule.timezone;
    missed.value = rule.missed;
    day.value = `d${rule.frequency === "weekly" ? rule.weekday : 1}`;
    showDay();
    setText(status, repeat ? statusText(repeat) : "");
    const labels = shown.accounts.map(({ label }) => label).join(", ");
    setText(
      accounts,
      labels ? `Accounts: ${labels}` : "For Telegram delivery, select its account in this chat first.",
    );
    manage.hidden = !repeat;
    if (repeat) manage.replaceChildren(...manageButtons(repeat));
    settle();
  }

  function settle(): void {
    const [cancel, save] = api.buttons;
    fields.disabled = isBusy || isRunning();
    cancel!.disabled = isBusy;
    save!.disabled = isBusy || isRunning();
    setText(save!.querySelector(".t-btn__label"), current() ? "Save and enable" : "Save repeat");
    for (const button of manage.querySelectorAll("button"))
      button.disabled = isBusy || (isRunning() && button.dataset.action === "run");
  }

  /** Sends a command. Answers null if it failed, after showing why. */
  async function ask(command: RepeatCommand, button: HTMLElement): Promise<ChatRepeats | null> {
    setText(problem, "");
    isBusy = true;
    settle();
    try {
      return (await busy(button, callRepeat(address, command))) ?? null;
    } catch (error) {
      setText(problem, (error as Error).message);
      return null;
    } finally {
      isBusy = false;
      settle();
    }
  }

  async function save(button: HTMLElement): Promise<boolean> {
    if (isBusy || !form.reportValidity()) return false;
    const rule = {
      frequency: frequency.value,
      time: time.value,
      timezone: timezone.value.trim(),
      missed: missed.value,
      weekday: Number(day.value.slice(1)),
    } as RepeatRule;
    const expectedConnectorConnectionIds = shown.accounts.map(({ id }) => id);
    return (
      (await ask({ action: "save", messageId, expectedConnectorConnectionIds, ...rule }, button)) !== null
    );
  }

  function manageButtons({ id, enabled }: Repeat): HTMLElement[] {
    const button = (label: string, action: "pause" | "resume" | "run" | "remove") => {
      const element: HTMLElement = h(
        "button",
        {
          type: "button",
          class: `t-btn t-btn--sm${action === "remove" ? " t-btn--destructive" : ""}`,
          "data-action": action,
          async click() {
            const answer = await ask({ action, id }, element);
            if (answer && action === "remove") api.close();
            else if (answer) fill(answer);
          },
        },
        h("span", { class: "t-btn__label" }, label),
      );
      return element;
    };
    return [
      enabled ? button("Pause", "pause") : button("Resume", "resume"),
      button("Run now", "run"),
      button("Remove repeat", "remove"),
    ];
  }

  api = dialog.open({
    title: "Repeat message",
    body: form,
    buttons: [
      { label: "Cancel", cancel: true, act: () => !isBusy },
      { label: "Save repeat", primary: true, default: true, disabled: true, act: save },
    ],
  });
  zones.append(...Intl.supportedValuesOf("timeZone").map((zone) => h("option", { value: zone })));
  readRepeats(address, { fresh: true }).then(
    (answer) => {
      if (!form.isConnected) return;
      fill(answer);
      frequency.focus();
    },
    (error: Error) => {
      setText(status, "Repeat settings could not be loaded.");
      setText(problem, error.message);
    },
  );
}

function statusText(repeat: Repeat): string {
  const status = repeatStatus(repeat);
  return repeat.lastRun?.status === "running" ? `${status}. ${STOP_NOTE}` : status;
}

function choices(options: Record<string, string>): HTMLSelectElement {
  return h(
    "select",
    { class: "t-field" },
    ...Object.entries(options).map(([value, label]) => h("option", { value }, label)),
  );
}

function field(label: string, ...controls: HTMLElement[]): HTMLElement {
  return h("label", {}, h("span", { class: "t-label" }, label), ...controls);
}
