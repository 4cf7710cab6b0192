/** One short run of a CLI that picks among its own models. However it fails, the caller keeps the model it has. */

import type { ChatAddress } from "../../../common/contract/records/chat.ts";
import type { TurnModel } from "../../../common/contract/records/chat-message.ts";
import { cliOf } from "../../../common/rules/clis/agent-clis.ts";
import { within } from "../../base/clock.ts";
import {
  type AutoCandidate,
  type AutoDecision,
  deciderChoiceFor,
  readDecision,
} from "../../clis/catalog/index.ts";
import type { TurnServices } from "../turn-services.ts";
import { cheapPass } from "./cheap-pass.ts";

const DECIDE_TIMEOUT_MS = 20_000;
const UNAVAILABLE = "Auto is not available for this agent, so the last model ran.";
const FAILED = "Auto could not choose a model, so the last model ran.";

export interface AutoQuestion {
  role: "coder" | "reviewer";
  address: ChatAddress;
  /** The model that runs when no clean pick comes. */
  choiceId: string;
  contextTokens: number;
  prompt(candidates: readonly AutoCandidate[]): string;
  stop: AbortSignal;
}

export interface AutoPick {
  decision: AutoDecision | null;
  /** For the row that names the model. */
  told: Pick<TurnModel, "auto" | "autoReason" | "autoMs" | "autoKept">;
}

export async function autoPick(services: TurnServices, question: AutoQuestion): Promise<AutoPick> {
  const { analytics, models, clock, log } = services;
  const { role, address, choiceId, contextTokens, stop } = question;
  const startedAt = clock.now();
  const cli = cliOf(choiceId);
  const candidates = models.autoCandidates(cli, contextTokens);
  const decider = deciderChoiceFor(cli, candidates);
  const count = (decision: AutoDecision | null, duration_ms: number, reason?: string) =>
    analytics.track("agent_auto_model_decided", {
      cli,
      role,
      duration_ms,
      reason,
      success: decision !== null,
      model_id: (decision?.choiceId ?? choiceId).split(":").slice(1).join(":"),
      effort: decision?.effort || undefined,
      changed: decision !== null && decision.choiceId !== choiceId,
    });
  if (!decider) {
    count(null, 0, "unavailable");
    return { decision: null, told: { auto: true, autoKept: true, autoReason: UNAVAILABLE, autoMs: 0 } };
  }

  const reply = await decide(services, question, decider, question.prompt(candidates));
  const decision = reply === null ? null : readDecision(reply, candidates);
  const autoMs = clock.now() - startedAt;
  count(decision, autoMs, decision ? undefined : stop.aborted ? "stopped" : "failed");
  const outcome = decision
    ? `picked=${decision.choiceId} effort=${decision.effort || "-"}`
    : `kept=${choiceId} ok=${reply !== null}`;
  if (!stop.aborted) log(`[auto-model] chat=${address.chatId} role=${role} ${outcome} ms=${autoMs}`);
  return decision
    ? { decision, told: { auto: true, autoReason: decision.reason, autoMs } }
    : { decision, told: { auto: true, autoKept: true, autoReason: FAILED, autoMs } };
}

/** The run's last block of text. Null when it failed, was stopped or took too long; nobody waits for its end. */
async function decide(
  services: TurnServices,
  { role, address, stop }: AutoQuestion,
  choiceId: string,
  prompt: string,
): Promise<string | null> {
  const over = new AbortController();
  const run = cheapPass(services, {
    kind: role === "coder" ? "auto-model" : "auto-reviewer",
    on: address,
    choiceId,
    prompt,
    timeoutMs: DECIDE_TIMEOUT_MS,
    stop: AbortSignal.any([stop, over.signal]),
  });
  const result = await within(services.clock, DECIDE_TIMEOUT_MS, run, null).catch(() => null);
  over.abort();
  return result?.ok ? (result.texts.at(-1) ?? "") : null;
}
