import type { PlanView } from "../../contract/records/chat-message.ts";

/** The plan of a turn that is over, in which nothing claims that work is still going. */
export function endedPlan(view: PlanView, state: Exclude<PlanView["state"], "live">): PlanView {
  const steps = view.steps.map((step): PlanView["steps"][number] => {
    if (step.status === "active") return { ...step, status: "unfinished" };
    return step.status === "pending" ? { ...step, status: "not-started" } : step;
  });
  return { ...view, state, steps };
}

export function planCountText({ state, current, total, done, skipped }: PlanView): string {
  if (state === "live") return `Step ${current} of ${total}`;
  if (state === "stopped") return `Stopped at step ${current} of ${total}`;
  if (state === "unfinished") return `${done} of ${total} done, not finished`;
  return `${done} of ${total} done${skipped ? `, ${skipped} skipped` : ""}`;
}
