/** A schedule's own page: what it does, how it is set, and its runs. */
import type { Schedule } from "../../../common/contract/schedules.ts";
import { h } from "../../design/elements.ts";
import { iconElement } from "../../design/icons.ts";
import { here } from "../../shared/platform-words.ts";
import { asItReads, wholeText } from "../../shared/read-first.ts";
import { runHistory } from "./lists.ts";
import { appsText, levelLabel, modelLabel, projectName } from "./names.ts";
import { actionButton, actionIcon, actionSwitch, section, whenIcon } from "./pieces.ts";
import { onceRead } from "./schedules.ts";
import { momentIn, whenText } from "./words.ts";

const TELL = "Tell me when it finishes";

export function schedulePage(schedule: Schedule): HTMLElement[] {
  const { name, enabled, awaitingOk, notify, target, connectorConnectionIds: apps } = schedule;
  const isOwnChat = target === "new-chat";
  const run = actionButton("run", "Run now", { schedule, icon: "play", size: "" });
  const toggle = actionSwitch("toggle", "Schedule on", enabled, schedule);
  return [
    h(
      "div",
      { class: "scheduler-crumb" },
      actionButton("back", "Scheduler", { icon: "chevron-left", kind: "plain" }),
    ),
    h(
      "header",
      { class: "scheduler-head" },
      h("h2", { class: "t-page-title", tabindex: "-1" }, name),
      run,
      actionButton("edit", "Edit", { schedule, icon: "pencil", size: "" }),
      actionIcon("more", "more", "More", { schedule }),
    ),
    h(
      "div",
      { class: "scheduler-when" },
      iconElement(whenIcon(schedule)),
      h("span", {}, whenText(schedule) + stateSentence(schedule)),
      ...(schedule.nextAt === null ? [] : [enabled ? "On" : "Off", toggle]),
    ),
    instruction(schedule, awaitingOk ? [run, toggle] : []),
    section(
      "Settings",
      "",
      setting("Project", "", projectName(schedule.repoPath)),
      setting("Agent", "", modelLabel(schedule.template.coderChoiceId)),
      setting(
        "Approvals",
        isOwnChat
          ? "What runs may do while nobody watches. Edit to change it."
          : "Runs go by the level that their chat is set to.",
        levelLabel(schedule) || "As in its chat",
      ),
      setting(
        "Connected apps",
        apps.length > 0
          ? "At run time the agent can read and act in these accounts on its own."
          : "Edit to let runs use your connected apps.",
        appsText(schedule),
      ),
      setting(
        "Where results go",
        isOwnChat
          ? "Every run continues the same chat in this project."
          : "Each run continues the chat that made this schedule.",
        isOwnChat ? "One chat for this schedule" : "Continues the chat it came from",
      ),
      setting(
        here("If my Mac was asleep at run time"),
        "One due run starts when Tamsel resumes.",
        "Run when I am back",
      ),
      setting(
        TELL,
        "A Tamsel notice, which you can open to read the answer.",
        actionSwitch("notify", TELL, notify, schedule),
      ),
    ),
    h(
      "div",
      { class: "scheduler-runs" },
      h("h2", {}, "Runs"),
      ...runHistory([schedule], { isOwnPage: true }),
    ),
  ];
}

function instruction(schedule: Schedule, held: HTMLButtonElement[]): HTMLElement {
  const { prompt, createdBy } = schedule;
  const text = h("p", { class: held.length > 0 ? "is-proposed" : "" }, ...wholeText(prompt, asItReads));
  return h(
    "section",
    { class: "t-card scheduler-prompt" },
    h("h2", {}, "What the agent does"),
    text,
    held.length > 0 && onceRead(schedule, text, held),
    h("footer", {}, createdBy.startsWith("agent:") ? "Made by an agent from a chat" : "Made on this page"),
  );
}

function stateSentence({ enabled, waitingSince, nextAt, awaitingOk, when }: Schedule): string {
  if (enabled && waitingSince) return ". Waiting for this chat to finish. The run starts when it is free.";
  if (enabled && nextAt) return `. Next run: ${momentIn(nextAt, when.timezone)}`;
  if (awaitingOk) return ". Waiting for your OK: it runs only after you turn it on.";
  return nextAt === null ? ". It has run." : ". Paused.";
}

function setting(label: string, explanation: string, value: string | HTMLElement): HTMLElement {
  return h(
    "div",
    { class: "t-set-row" },
    h(
      "div",
      { class: "t-set-row__text" },
      label,
      explanation && h("div", { class: "t-set-row__sub" }, explanation),
    ),
    typeof value === "string" ? h("span", { class: "scheduler-value" }, value) : value,
  );
}
