import assert from "node:assert/strict";
import { test } from "node:test";
import { turnedClock } from "../../../../test/clock.ts";
import { acpDecisionSent, fromAcp } from "../../../common/rules/approvals/approval-acp.ts";
import type { AgentEvent } from "../agent-events.ts";
import { TurnApprovals } from "./turn-approvals.ts";

test("a card closes with what the CLI was really told, and a yes that went out as a no is said", () => {
  const cases = [
    { offered: "allow_once", decision: "session", told: ["allow"] },
    { offered: "allow_always", decision: "allow", told: ["note", "deny"] },
    { offered: "allow_once", decision: "deny", told: ["deny"] },
  ];
  for (const { offered, decision, told } of cases) {
    const events: AgentEvent[] = [];
    const approvals = new TurnApprovals(turnedClock(), (event) => events.push(event));
    const request = { options: [{ optionId: "only", kind: offered }] };
    const card = { ...fromAcp(request, "kimi"), cli: "kimi" } as const;
    const id = approvals.openApproval(card, (chosen) => acpDecisionSent(request, chosen));
    approvals.answerApproval(id, decision, "");
    assert.deepEqual(
      events.slice(1).map((event) => (event.kind === "approval-closed" ? event.outcome : event.kind)),
      told,
    );
  }
});
