/*
 * Draws a plan as a heading line with its total time above an ordered list of its steps. Whether
 * the plan is live is passed on to the functions that work out both kinds of time, and where they
 * give none, no clock is drawn.
 */
import type { PlanView } from "../../../../contract/records/chat-message.ts";
import { h } from "../../../../design/elements.ts";
import { planClock, planStepTime, planTotalTime } from "./plan-clocks.ts";

const PLAN_STATUS_WORDS = {
  done: "Done",
  active: "In progress",
  pending: "Not started yet",
  skipped: "Skipped",
  unfinished: "Not finished",
  "not-started": "Not started",
};

/** A plan as the list of its steps. */
export function planRow(plan: PlanView): HTMLElement {
  const live = plan.state === "live";
  const total = planTotalTime(plan, live);
  const steps = plan.steps.map((step) => {
    const time = planStepTime(step, live);
    // The status is written out as words too, so it can be read without any styling that hangs on
    // `data-status`.
    return h(
      "li",
      { class: "t-step", "data-status": step.status },
      h("span", { class: "agent-plan-title" }, step.title),
      PLAN_STATUS_WORDS[step.status],
      time && planClock(time),
    );
  });
  return h(
    "div",
    { class: "agent-msg-plan" },
    h(
      "div",
      { class: "t-step" },
      h("span", { class: "agent-plan-title" }, "Plan"),
      total && planClock(total),
    ),
    h("ol", { class: "t-steps" }, ...steps),
  );
}
