/** A plan as its card shows it, and as the agent reads it back. */
import type { PlanView } from "../../common/contract/records/chat-message.ts";
import { endedPlan, planCountText } from "../../common/rules/chats/plan-view.ts";
import { type ChatPlan, isFinished, isFinishedStep, progress } from "./plan.ts";

const MARKS = { pending: "[ ]", active: "[>]", done: "[x]", skipped: "[-]" };

export function liveView(plan: ChatPlan): PlanView {
  const { total, done, skipped, active, current } = progress(plan);
  const { change } = plan;
  const steps = plan.steps.map(({ id, title, status, note = "", addedRev, startedAt, endedAt }) => ({
    id,
    title,
    status,
    note,
    isNew: addedRev === change?.rev,
    ...(startedAt && { startedAt }),
    ...(endedAt && { endedAt }),
  }));
  return {
    planId: plan.id,
    rev: plan.rev,
    state: "live",
    total,
    done,
    skipped,
    current,
    steps,
    change,
    dropped: change?.dropped ?? [],
    text: `Plan: step ${current} of ${total}${active ? `, ${steps[active - 1]!.title}` : ""}`,
  };
}

/** The card after a turn's end. The file keeps the agent's own statuses, for the next turn. */
export function endView(plan: ChatPlan, stopped: boolean): PlanView {
  const view = endedPlan(liveView(plan), isFinished(plan) ? "done" : stopped ? "stopped" : "unfinished");
  return { ...view, text: `Plan: ${planCountText(view).replace("Stopped", "stopped")}` };
}

export function formatPlan(plan: ChatPlan | null): string {
  if (!plan) return "No plan yet.";
  const { total, done, skipped } = progress(plan);
  const lines = plan.steps.map(
    ({ status, title, note }, at) => `${MARKS[status]} ${at + 1}. ${title}${note ? `  (${note})` : ""}`,
  );
  return `${lines.join("\n")}\n\n${done} of ${total} done${skipped ? `, ${skipped} skipped` : ""}.`;
}

/** Made of the card and not of the file, so that the agent is told only what the user can see. */
export function carryLine({ steps, done, total }: PlanView): string {
  const next = steps.findIndex((step) => !isFinishedStep(step));
  if (next < 0) return "";
  return `Your plan from the last turn is not finished: ${done} of ${total} steps done, next is step ${next + 1} "${steps[next]!.title}". If this message continues that work, carry on with it (tamsel-plan show prints it), change it with tamsel-plan set --reason "why", or skip steps that no longer apply. If this message is about something else, leave that plan alone.\n\n`;
}
