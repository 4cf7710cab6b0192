/** How a turn follows its chat's plan: by a look at the file when the agent has done something, and with no timer. */
import { statSync } from "node:fs";
import type { ChatMessage, PlanView } from "../../common/contract/records/chat-message.ts";
import { isReport, opensTurn } from "../../common/rules/chats/turns.ts";
import type { Chats } from "../chats/index.ts";
import type { Turn, TurnHooks } from "../turns/index.ts";
import { type ChatPlan, isFinished, progress } from "./plan.ts";
import { isPlanCall, startedStep } from "./plan-calls.ts";
import { clearPlan, readPlan } from "./plan-file.ts";
import { carryLine, endView, liveView } from "./plan-texts.ts";

export function planTurn(turn: Turn, file: string, chats: Chats): TurnHooks {
  const setCarry = (planCarry: string) => chats.updateChat(turn.address, { planCarry }, { quiet: true });
  /** An earlier turn's plan becomes this turn's only when the agent changes it. */
  let plan: ChatPlan | undefined;
  let lastSeen = "";
  /** Undefined until the turn has begun to follow the file. */
  let stamp: string | undefined;
  let cardId: string | undefined;
  /** The plan is dropped, but only when the message is sent: one that couldn't be saved is sent again. */
  let isAbandoned = false;
  const isReportTurn = turn.trigger === "background_continuation";

  /** An unfinished plan is passed on to one of the user's messages. After that it would only mix with other work. */
  function carry(): string {
    const left = readPlan(file);
    const { planCarry, messages } = turn.chat;
    if (!left || isFinished(left)) return "";
    const card = cardOf(left.id, messages);
    // If the app ended in the middle of a turn, `planCarry` was not set, and the card still looks live.
    const wasCutOff =
      card?.state === "live" && !messages.slice(messages.findLastIndex(isPlanRow)).some(isUsersOwn);
    if (card && (planCarry === left.id || wasCutOff)) return carryLine(card);
    isAbandoned = !planCarry;
    return "";
  }

  function look(): void {
    if (stamp === undefined || stamp === stampOf(file)) return;
    stamp = stampOf(file);
    const found = readPlan(file);
    if (!found || keyOf(found) === lastSeen) return;
    plan = found;
    lastSeen = keyOf(found);
    show(liveView(found));
  }

  function show(view: PlanView): void {
    const fields = { text: view.text, plan: view };
    if (cardId) turn.rows.patch(cardId, fields);
    else cardId = turn.rows.add({ role: "assistant", kind: "plan", ...fields })?.id;
  }

  return {
    /** What was done on the plan since its card was last drawn belongs to the turn that reports on it. */
    prepare() {
      const found = readPlan(file);
      const card = found && cardOf(found.id, turn.chat.messages);
      stamp = isReportTurn ? "" : stampOf(file);
      lastSeen = isReportTurn ? keyOf(card && { id: card.planId, rev: card.rev }) : keyOf(found);
    },
    brief: () => (isReportTurn ? "" : carry()),
    beforeSend() {
      if (isAbandoned) clearPlan(file);
      return undefined;
    },
    /** The agent has read what `carry` says, and the next message doesn't say it again. */
    told() {
      if (!isReportTurn && turn.chat.planCarry) setCarry("");
      return undefined;
    },
    onEvent(event) {
      if (
        event.kind === "tool" ||
        event.kind === "tool-result" ||
        event.kind === "tool-ended" ||
        (event.kind === "agent-delta" && event.tool)
      )
        look();
    },
    rowFields(row) {
      if (row.kind !== "tool") return undefined;
      const { active = 0, next = 0 } = plan ? progress(plan) : {};
      const step = plan?.steps[startedStep(row.text) - 1] ?? plan?.steps[(active || next) - 1];
      return { planStep: step?.id, planCall: isPlanCall(row.text) || undefined };
    },
    beforeClosingRow({ outcome }) {
      const stopped = outcome === "stopped";
      look();
      stamp = undefined;
      if (!plan) return;
      show(endView(plan, stopped));
      setCarry(isFinished(plan) ? "" : plan.id);
    },
  };
}

export function cardOf(planId: string, messages: readonly ChatMessage[]): PlanView | undefined {
  return messages.filter(isPlanRow).findLast(({ plan }) => plan?.planId === planId)?.plan;
}

const isPlanRow = (row: ChatMessage) => row.kind === "plan";
const isUsersOwn = (row: ChatMessage) => opensTurn(row) && !isReport(row);
const keyOf = (plan: Pick<ChatPlan, "id" | "rev"> | null | undefined) =>
  plan ? `${plan.id}:${plan.rev}` : "";

function stampOf(file: string): string {
  const facts = statSync(file, { throwIfNoEntry: false });
  return facts ? `${facts.ino}:${facts.mtimeMs}:${facts.size}` : "";
}
