/** Picks the model for a message in a chat that is on Auto. However the choice fails, the chat's last model runs. */
import { within } from "../../../base/clock.ts";
import type { TurnModel } from "../../../contract/records/chat-message.ts";
import { isAgentText } from "../../../rules/chats/turn-answer.ts";
import {
  type AutoDecision,
  coderPrompt,
  deciderChoiceFor,
  readDecision,
  supportsAuto,
} from "../../catalog/index.ts";
import { chatRunEnv, passFolder } from "../launch/run-env.ts";
import type { TurnParticipant } from "../participant.ts";
import type { Turn } from "../turn.ts";
import type { TurnServices } from "../turn-services.ts";

/**
 * Used twice in `decide`: as the run's own limit and as the limit on waiting for it.
 */
const DECIDE_TIMEOUT_MS = 20_000;
const UNAVAILABLE = "Auto is not available for this agent, so the last model ran.";
const FAILED = "Auto could not choose a model, so the last model ran.";

/**
 * A null `decision` means that the chat's last model runs. `told` is filled in either way, so the
 * closing row can say why.
 */
interface AutoPick {
  decision: AutoDecision | null;
  /** For the closing row. */
  told: Pick<TurnModel, "auto" | "autoReason" | "autoMs" | "autoKept">;
}

/**
 * `chooseModel` makes the pick and stores it under its turn; `rowFields` later reads it from
 * there. The map is weak, so a pick doesn't outlive its turn.
 */
export function autoChoice(services: TurnServices): TurnParticipant {
  /** A turn that is begun again on a new thread keeps its pick. */
  const picks = new WeakMap<Turn, AutoPick>();

  return {
    name: "auto-model",
    begin(turn) {
      // Without hooks the turn runs on the model it already has.
      if (!turn.chat.coderAuto || !supportsAuto(turn.cli) || turn.trigger === "background_continuation")
        return;
      return {
        async chooseModel() {
          // A failed pick is kept too, so a turn that begins again doesn't ask, and wait, a second
          // time.
          const pick = picks.get(turn) ?? (await pickAutoModel(services, turn));
          picks.set(turn, pick);
          return pick.decision
            ? { coderChoiceId: pick.decision.choiceId, effort: pick.decision.effort }
            : undefined;
        },
        rowFields(draft) {
          // Only a "meta" row that names a model is changed. With no pick stored, its model fields
          // stay as they were.
          if (draft.kind !== "meta" || !draft.model) return;
          return { model: { ...draft.model, ...picks.get(turn)?.told } };
        },
      };
    },
  };
}

/**
 * Asks a decider model to choose among the candidates, then saves the choice to the chat if that
 * still fits. No decider, no reply and an unreadable reply all come back as a null decision.
 */
async function pickAutoModel(services: TurnServices, turn: Turn): Promise<AutoPick> {
  const { chats, models, clock, log } = services;
  const { address, chat, cli, rows } = turn;
  const startedAt = clock.now();
  // The prompt and `readDecision` get this same list, so the reply is read against what was
  // offered.
  const candidates = models.autoCandidates(cli, chat.contextTokens);
  const decider = deciderChoiceFor(cli, candidates);
  if (!decider)
    return { decision: null, told: { auto: true, autoKept: true, autoReason: UNAVAILABLE, autoMs: 0 } };

  rows.tell({ kind: "working", text: "Thinking" });
  const lastAnswer = chat.messages.findLast(isAgentText)?.text ?? "";
  const prompt = coderPrompt(turn.redact(turn.message.shown || turn.message.text), lastAnswer, candidates);
  const reply = await decide(services, turn, decider, prompt);
  // Null means that the run gave no reply. An empty reply is still read, and if it yields no
  // decision the log shows ok=true.
  const decision = reply === null ? null : readDecision(reply, candidates);
  const ms = clock.now() - startedAt;
  // After a stop, neither the cleared working text nor the log line is sent.
  if (!turn.stopped.aborted) {
    rows.tell({ kind: "working", text: "" });
    const outcome = decision
      ? `picked=${decision.choiceId} effort=${decision.effort || "-"}`
      : `kept=${chat.coderChoiceId} ok=${reply !== null}`;
    log(`[auto-model] chat=${chat.id} role=coder ${outcome} ms=${ms}`);
  }
  if (!decision) return { decision, told: { auto: true, autoKept: true, autoReason: FAILED, autoMs: ms } };

  // The user may have picked a model by hand meanwhile, for the next message.
  const now = chats.readChat(address);
  const isSame = now?.coderChoiceId === decision.choiceId && now.effort === decision.effort;
  // Saved only while the chat is still on Auto with the model it began with. If it began on A, the
  // pick is B and the user chose C meanwhile, C stays in the chat and this turn still runs B.
  if (now?.coderAuto && now.coderChoiceId === chat.coderChoiceId && !isSame)
    chats.setModels(address, { coderChoiceId: decision.choiceId, effort: decision.effort });
  return { decision, told: { auto: true, autoReason: decision.reason, autoMs: ms } };
}

/** The run's last block of text. Null when it failed, was stopped or took too long; the message doesn't wait for its end. */
async function decide(
  services: TurnServices,
  turn: Turn,
  choiceId: string,
  prompt: string,
): Promise<string | null> {
  const { chat, address } = turn;
  // Ends this run alone, while `turn.stopped` ends it together with the turn.
  const over = new AbortController();
  const run = services.passes.run(
    { chatId: chat.id, kind: "auto", stop: AbortSignal.any([turn.stopped, over.signal]) },
    {
      choiceId,
      effort: "low",
      lean: true,
      cwd: passFolder(services, address.repoPath, chat),
      env: chatRunEnv(services, address.repoPath, chat),
      timeoutMs: DECIDE_TIMEOUT_MS,
    },
    prompt,
  );
  const result = await within(services.clock, DECIDE_TIMEOUT_MS, run, null).catch(() => null);
  // Reached on every outcome, since a rejection became null above. A run that outlasted the wait
  // is stopped here instead of going on unread.
  over.abort();
  // A run that went through without writing text gives "", which the caller keeps apart from null.
  return result?.ok ? (result.texts.at(-1) ?? "") : null;
}
