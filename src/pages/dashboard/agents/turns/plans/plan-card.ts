/** The steps that the agent said it would take, where it is in them, and the tools that ran under each. */
import "./plan-card.css";
import type { OpenedChat } from "../../../../../common/contract/records/chat.ts";
import type { PlanView, ToolMessage } from "../../../../../common/contract/records/chat-message.ts";
import { formatDuration } from "../../../../../common/rules/chats/format-duration.ts";
import { endedPlan, planCountText } from "../../../../../common/rules/chats/plan-view.ts";
import { h } from "../../../../design/elements.ts";
import { iconElement } from "../../../../design/icons.ts";
import { spinnerElement } from "../../../../design/markup.ts";
import { announceToggle, fold, foldChevron, folds } from "../folds.ts";
import { toolRow } from "../rows/tool-row.ts";
import { planClock, planStepTime, planTotalTime } from "./plan-clocks.ts";
import { type TurnPlan, toolsOfStep } from "./plan-split.ts";

type Step = PlanView["steps"][number];

const PLAN_TOOLS_SHOWN = 3;
const PLAN_STATUS_WORDS = {
  done: "Done",
  active: "In progress",
  pending: "Not started yet",
  skipped: "Skipped",
  unfinished: "Not finished",
  "not-started": "Not started",
  dropped: "Dropped",
};

export function planCard(plan: TurnPlan, chat: OpenedChat, turnRuns = false): HTMLElement {
  const saved = plan.message.plan;
  // If the app ended during the turn, the saved plan is still marked as live.
  const view = saved.state === "live" && !turnRuns ? endedPlan(saved, "unfinished") : saved;
  const live = view.state === "live";
  const key = `${chat.id}:plan:${plan.message.id}`;
  const total = planTotalTime(view, live);
  const change = planChangeText(view.change);
  const card = h(
    "div",
    { class: "agent-plan", role: "group", "aria-label": "Plan", "data-state": view.state },
    h(
      "div",
      { class: "agent-plan-head" },
      h("span", { class: "agent-plan-name" }, "Plan"),
      h("span", { class: "agent-plan-count" }, planCountText(view)),
      total &&
        (total.base > 0 || total.since > 0) &&
        h("span", { "data-tip": "Time of all steps so far" }, planClock(total)),
    ),
    change && h("p", { class: "agent-plan-change" }, iconElement("info", 14), change),
    h(
      "ol",
      {},
      ...view.steps.map((step) =>
        stepNode(step, toolsOfStep(plan, step.id), { chat, key: `${key}:${step.id}`, live }),
      ),
      ...(view.dropped ?? []).map((title) =>
        h("li", { "data-status": "dropped" }, stepLine("dropped", title)),
      ),
    ),
  );
  if (view.state !== "done") return card;

  const words = ["Plan", planCountText(view), total?.base && formatDuration(total.base)].filter(Boolean);
  const summary = [iconElement("check", 14), words.join(" · ")];
  return fold({ key: `${key}:card`, className: "agent-plan-done", summary, body: () => card });
}

function stepNode(
  step: Step,
  tools: ToolMessage[],
  { chat, key, live }: { chat: OpenedChat; key: string; live: boolean },
): HTMLElement {
  const { status, title, note } = step;
  const isUnderWay = live && status === "active";
  const time = planStepTime(step, live);
  const count = `${tools.length} ${tools.length === 1 ? "tool" : "tools"}`;
  const toggle = h(
    "button",
    { type: "button", class: "agent-plan-toggle", click: () => choose(key, !isOpen()) },
    h("span", {}, count, time && " · ", time && planClock(time)),
    foldChevron(),
  );
  const list = h("div", { class: "agent-plan-tools" });
  const isOpen = () => folds.open.get(key) ?? isUnderWay;
  const aside = time?.since ? planClock(time) : status === "not-started" && "Not started";
  const node = h(
    "li",
    { "data-status": status },
    stepLine(
      status,
      title,
      step.isNew && h("span", { class: "t-badge t-badge--accent" }, "New"),
      status === "unfinished" &&
        h("span", { class: "t-badge t-badge--amber", "aria-hidden": "true" }, "Not finished"),
      tools.length > 0 ? toggle : aside && h("span", { class: "agent-plan-aside" }, aside),
    ),
    status === "skipped" && note && h("p", { class: "agent-plan-note" }, `Skipped: ${note}`),
    tools.length > 0 && list,
  );
  if (tools.length > 0) drawTools();
  return node;

  function choose(choice: string, open: boolean): void {
    folds.open.set(choice, open);
    drawTools();
    toggle.focus({ preventScroll: true });
    announceToggle(node);
  }

  function drawTools(): void {
    const open = isOpen();
    toggle.ariaExpanded = String(open);
    toggle.ariaDescription = `${open ? "Hide" : "Show"} the tools for this step`;
    const earlier = folds.open.get(`${key}:all`) ? 0 : Math.max(0, tools.length - PLAN_TOOLS_SHOWN);
    const rows = open ? tools.slice(earlier).map((tool) => toolRow(tool, chat)) : [];
    if (isUnderWay) rows.at(-1)?.classList.add("is-live");
    if (open && earlier > 0) rows.unshift(earlierButton(earlier, () => choose(`${key}:all`, true)));
    list.replaceChildren(...rows);
  }
}

function earlierButton(count: number, click: () => void): HTMLElement {
  const name = `Show ${count} earlier ${count === 1 ? "tool" : "tools"}`;
  return h(
    "button",
    { type: "button", class: "agent-plan-toggle", "aria-label": name, click },
    `${count} earlier`,
  );
}

function stepLine(
  status: keyof typeof PLAN_STATUS_WORDS,
  title: string,
  ...rest: (Node | false)[]
): HTMLElement {
  const icon =
    status === "done" ? iconElement("check", 14) : status === "unfinished" && iconElement("warning", 14);
  return h(
    "div",
    { class: "agent-plan-step" },
    h(
      "span",
      { class: "agent-plan-mark", role: "img", "aria-label": `${PLAN_STATUS_WORDS[status]}: ` },
      status === "active" ? spinnerElement("sm") : icon,
    ),
    h("span", { class: "agent-plan-title", "data-tip": title, dir: "auto" }, title),
    ...rest,
  );
}

function planChangeText(change: PlanView["change"]): string {
  if (!change || change.added.length + change.dropped.length === 0) return "";
  const named = (verb: string, titles: string[]) =>
    titles.length > 0 && `${verb} ${titles.map((title) => `"${title}"`).join(", ")}.`;
  const why = change.reason && `Why: ${change.reason}`;
  return ["Plan changed.", named("Added", change.added), named("Dropped", change.dropped), why]
    .filter(Boolean)
    .join(" ");
}
