/** The rows of a helper's history. One that would come out the same stays, with its focus and selection. */
import type { HelperMessage, HelperStep } from "../../../../common/contract/records/chat-message.ts";
import type { HelperLog, MailboxMessage } from "../../../../common/contract/records/chat-work.ts";
import { formatDuration } from "../../../../common/rules/chats/format-duration.ts";
import { type HelperEntry, helperDelivery } from "../../../../common/rules/helpers/helper-history.ts";
import { h, setText } from "../../../design/elements.ts";
import { onPress } from "../../../design/icon-button.ts";
import { type IconName, iconElement } from "../../../design/icons.ts";
import { spinnerElement } from "../../../design/markup.ts";
import { flashNote } from "../model/notes.ts";
import { fold } from "../turns/folds.ts";
import { type KeptRows, placeRows } from "../turns/kept-rows.ts";
import { renderMarkdown } from "../turns/markdown/blocks.ts";
import { agentToolPhrase } from "../turns/rows/tool-phrases.ts";

type Act = (note: MailboxMessage, action: "retry" | "dismiss", confirm: boolean) => Promise<void>;

interface EntryDrawing {
  rows: KeptRows;
  helper: HelperMessage;
  log: HelperLog;
  /** The folder of its chat. */
  cwd: string;
  /** The helper works, and this is its newest run of steps. */
  isLive: boolean;
  act: Act;
}

const STEPS: Record<string, { verb?: string; icon: IconName }> = {
  Read: { verb: "Reading", icon: "file" },
  Write: { verb: "Writing", icon: "file" },
  Edit: { verb: "Editing", icon: "pencil" },
  MultiEdit: { verb: "Editing", icon: "pencil" },
  NotebookEdit: { verb: "Editing", icon: "pencil" },
  Grep: { verb: "Searching for", icon: "search" },
  Glob: { verb: "Finding", icon: "search" },
  LS: { verb: "Listing", icon: "folder" },
  Bash: { verb: "Running", icon: "terminal" },
  BashOutput: { verb: "Checking", icon: "terminal" },
  WebFetch: { verb: "Reading", icon: "globe" },
  WebSearch: { verb: "Searching the web for", icon: "globe" },
  Agent: { verb: "Starting", icon: "agents" },
  Task: { verb: "Starting", icon: "agents" },
  TodoWrite: { verb: "Updating its plan", icon: "planner" },
  Skill: { verb: "Using the skill", icon: "hammer" },
  ToolSearch: { verb: "Loading tools", icon: "hammer" },
};

const DELIVERY_ICONS: Partial<Record<MailboxMessage["status"], IconName>> = {
  delivered: "check",
  uncertain: "warning",
  failed: "warning",
};

export function entryRow(entry: HelperEntry, drawing: EntryDrawing): HTMLElement {
  const { rows, helper, log, cwd } = drawing;
  switch (entry.kind) {
    case "asked":
      return rows.keep(entry.key, [entry.text], () =>
        h("section", { class: "agent-helper-asked" }, h("h3", {}, "Asked to"), h("p", {}, entry.text)),
      );
    case "steps":
      return stepsRow(entry, drawing);
    case "sent":
      return rows.keep(entry.key, [JSON.stringify(entry.note)], () => sentRow(entry.note, drawing));
    case "reply": {
      const text = helper.done ? helper.text : log.note;
      const empty = helper.stranded ? "It stopped before it answered." : "It sent no report.";
      return rows.keep(entry.key, [helper.done, text, helper.stranded], () =>
        h(
          "section",
          { class: helper.done ? "agent-helper-reply is-report" : "agent-helper-reply" },
          h("h3", {}, helper.done ? "Report" : "Latest note"),
          text
            ? h("div", { class: "agent-msg-text" }, renderMarkdown(text, cwd))
            : h("p", { class: "agent-helper-none" }, helper.done ? empty : "Nothing said yet."),
        ),
      );
    }
  }
}

function stepsRow({ key, steps, hidden }: Extract<HelperEntry, { kind: "steps" }>, drawing: EntryDrawing) {
  const { rows, helper, isLive } = drawing;
  if (steps.length === 0) {
    const words = noStepsText(helper);
    return rows.keep(`${key}:none`, [words], () => h("p", { class: "agent-helper-none" }, words));
  }
  const all = steps.length + hidden;
  const list = rows.keep(`${key}:list`, [], () => h("ol", { class: "agent-helper-steps" }));
  placeRows(
    list,
    steps.map((step, index) =>
      stepRow(step, steps[index + 1], isLive && index === steps.length - 1, drawing),
    ),
  );
  const row = rows.keep(key, [helper.id, hidden > 0], () =>
    fold({
      key: `${helper.id}:${key}`,
      className: "agent-helper-run",
      openAtFirst: isLive,
      summary: [h("span"), h("span", { class: "agent-helper-now" })],
      body: () => h("div", {}, hidden > 0 && h("p", { class: "agent-helper-none agent-helper-kept" }), list),
    }),
  );
  const [count, now] = row.querySelectorAll("summary > span");
  setText(count!, `Steps (${all})`);
  setText(now!, isLive ? `· now ${stepText(steps.at(-1)!)}` : "");
  setText(row.querySelector(".agent-helper-kept"), `Showing the last ${steps.length} of ${all} steps.`);
  return row;
}

function stepRow(step: HelperStep, next: HelperStep | undefined, isNow: boolean, { rows }: EntryDrawing) {
  const { tool, detail, at } = step;
  const time = isNow ? "now" : next ? formatDuration(Math.max(0, next.at - at)) : "";
  const { verb, icon = "hammer" } = STEPS[tool] ?? {};
  return rows.keep(`step:${at}|${tool}|${detail}`, [isNow, time], () =>
    h(
      "li",
      { class: isNow ? "is-now" : null },
      isNow ? spinnerElement("sm") : iconElement(icon, 14),
      h(
        "span",
        { class: "agent-helper-step", "data-tip": stepText(step) },
        ...(verb && detail ? [`${verb} `, h("code", {}, detail)] : [stepText(step)]),
      ),
      h("span", { class: "agent-helper-time" }, time),
    ),
  );
}

function stepText({ tool, detail }: HelperStep): string {
  const verb = STEPS[tool]?.verb;
  if (verb) return detail ? `${verb} ${detail}` : agentToolPhrase(tool);
  return [agentToolPhrase(tool), detail].filter(Boolean).join(" ");
}

function noStepsText({ done, steps, tools = 0 }: HelperMessage): string {
  if (!done) return "No steps yet.";
  return !steps && tools > 0 ? "Steps were not kept for this helper." : "It used no tools.";
}

function sentRow(note: MailboxMessage, { act }: EntryDrawing): HTMLElement {
  const { status, text, origin } = note;
  const { label, tone, why } = helperDelivery(note);
  const isMain = origin === "main";
  const row = h("div", { class: "agent-helper-sent", "data-status": status, "data-tone": tone });
  const actions = h("div", { class: "agent-helper-actions" });
  const button = (words: string, run: () => unknown) => {
    const made = h("button", { type: "button", class: "t-btn t-btn--sm t-btn--plain" }, words);
    onPress(made, run);
    return made;
  };
  const tell = (action: "retry" | "dismiss", confirm = false) =>
    act(note, action, confirm).catch((error: Error) => flashNote(error.message, "error"));
  const ask = () =>
    actions.replaceChildren(
      h("span", {}, "It may already have arrived. Send it again?"),
      button("Send again", () => tell("retry", true)),
      button("Keep waiting", showActions),
    );
  function showActions(): void {
    const mayRetry = !isMain && (status === "failed" || status === "uncertain");
    const mayDismiss = ["waiting", "failed", "uncertain"].includes(status);
    actions.replaceChildren(
      ...(mayRetry && status === "failed" ? [button("Try again", () => tell("retry"))] : []),
      ...(mayRetry && status === "uncertain" ? [button("Try again…", ask)] : []),
      ...(mayDismiss ? [button("Dismiss", () => tell("dismiss"))] : []),
    );
  }
  row.append(
    h("p", { class: "agent-helper-bubble" }, text),
    h(
      "div",
      { class: "agent-helper-delivery" },
      isMain && "From main chat ·",
      status === "sending" ? spinnerElement("sm") : iconElement(DELIVERY_ICONS[status] ?? "clock", 12),
      label,
    ),
    ...(why ? [h("p", { class: "agent-helper-why" }, why)] : []),
    actions,
  );
  showActions();
  return row;
}
