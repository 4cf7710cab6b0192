/*
 * Checks which clocks a plan's row shows when it is stopped and when it is live, and which of them
 * `paintPlanClocks` moves on.
 */
import { assert, test } from "../../../../../test/pages/harness.ts";
import type { PlanView } from "../../../../contract/records/chat-message.ts";
import { paintPlanClocks } from "./plan-clocks.ts";
import { planRow } from "./plan-row.ts";

/**
 * The finished steps last 2.5 and 3.5 seconds, shown as 3s and 4s. The expected total is therefore
 * 7s, not the 6 seconds that the exact times add up to.
 */
const steps = [
  { title: "Read", status: "done", startedAt: 10_400, endedAt: 12_900 },
  { title: "Write", status: "done", startedAt: 12_900, endedAt: 16_400 },
  { title: "Test", status: "active", startedAt: Date.now() },
  { title: "Ship", status: "pending" },
];

function clocksOf(state: PlanView["state"]): HTMLElement[] {
  const row = document.body.appendChild(planRow({ state, steps } as PlanView));
  return [...row.querySelectorAll<HTMLElement>(".agent-plan-clock")];
}

test("a plan's time is the sum of the times beside its steps", () => {
  assert.deepEqual(
    clocksOf("stopped").map((clock) => clock.textContent),
    ["7s", "3s", "4s"],
  );
});

test("only the clocks of a step under way and of its plan move on", () => {
  const clocks = clocksOf("live");
  // Only clocks that already have a `since` are set back an hour; `&&=` leaves the finished steps'
  // clocks without one.
  for (const { dataset } of clocks) dataset.since &&= String(Date.now() - 3_600_000);
  paintPlanClocks();
  assert.deepEqual(
    clocks.map((clock) => clock.textContent.slice(0, 2)),
    ["1h", "3s", "4s", "1h"],
  );
});
