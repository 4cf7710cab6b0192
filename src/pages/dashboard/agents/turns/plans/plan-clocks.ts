import type { PlanView } from "../../../../../common/contract/records/chat-message.ts";
import { formatDuration } from "../../../../../common/rules/chats/format-duration.ts";
import { h } from "../../../../design/elements.ts";

/** Time spent already, and when the stretch that still runs began; 0 when none does. */
interface PlanClock {
  base: number;
  since: number;
}

/** None for a step that never began, or that its turn left unfinished. */
export function planStepTime(step: PlanView["steps"][number], live: boolean): PlanClock | null {
  const { startedAt, endedAt } = step;
  if (!startedAt) return null;
  // In whole seconds, so that the plan's total is the sum of the times beside its steps.
  if (endedAt) return { base: Math.max(0, Math.round((endedAt - startedAt) / 1000)) * 1000, since: 0 };
  return live && step.status === "active" ? { base: 0, since: startedAt } : null;
}

export function planTotalTime(view: PlanView, live: boolean): PlanClock | null {
  const clocks = view.steps.flatMap((step) => planStepTime(step, live) ?? []);
  if (!clocks.length) return null;
  const base = clocks.reduce((sum, clock) => sum + clock.base, 0);
  return { base, since: clocks.findLast(({ since }) => since)?.since ?? 0 };
}

export function planClock(clock: PlanClock): HTMLElement {
  const props = { class: "agent-plan-clock", "data-base": clock.base, "data-since": clock.since || null };
  return h("span", props, reading(clock));
}

export function paintPlanClocks(): void {
  for (const clock of document.querySelectorAll<HTMLElement>(".agent-plan-clock[data-since]")) {
    clock.textContent = reading({ base: Number(clock.dataset.base), since: Number(clock.dataset.since) });
  }
}

function reading({ base, since }: PlanClock): string {
  return formatDuration(base + (since && Math.max(0, Date.now() - since)));
}
