/** Picks the model for a message in a chat that is on Auto. However the choice fails, the chat's last model runs. */
import { isAgentText } from "../../../common/rules/chats/turn-answer.ts";
import { coderPrompt, supportsAuto } from "../../clis/catalog/index.ts";
import type { TurnParticipant } from "../participant.ts";
import { type AutoPick, autoPick } from "../running/auto-pick.ts";
import type { Turn } from "../turn.ts";
import type { TurnServices } from "../turn-services.ts";

export function autoChoice(services: TurnServices): TurnParticipant {
  /** A turn that is begun again on a new thread keeps its pick. */
  const picks = new WeakMap<Turn, AutoPick>();

  return {
    name: "auto-model",
    begin(turn) {
      if (!turn.chat.coderAuto || !supportsAuto(turn.cli) || turn.trigger === "background_continuation")
        return;
      return {
        async chooseModel() {
          const pick = picks.get(turn) ?? (await pickAutoModel(services, turn));
          picks.set(turn, pick);
          return pick.decision
            ? { coderChoiceId: pick.decision.choiceId, effort: pick.decision.effort }
            : undefined;
        },
        rowFields(draft) {
          if (draft.kind !== "meta" || !draft.model) return;
          return { model: { ...draft.model, ...picks.get(turn)?.told } };
        },
      };
    },
  };
}

async function pickAutoModel(services: TurnServices, turn: Turn): Promise<AutoPick> {
  const { chats } = services;
  const { address, chat, rows } = turn;
  const lastAnswer = chat.messages.findLast(isAgentText)?.text ?? "";
  const pick = await autoPick(services, {
    role: "coder",
    address,
    choiceId: chat.coderChoiceId,
    contextTokens: chat.contextTokens,
    prompt(candidates) {
      rows.tell({ kind: "working", text: "Thinking" });
      return coderPrompt(turn.redact(turn.message.shown || turn.message.text), lastAnswer, candidates);
    },
    stop: turn.stopped,
  });
  if (!turn.stopped.aborted) rows.tell({ kind: "working", text: "" });

  // The user may have picked a model by hand meanwhile, for the next message.
  const { decision } = pick;
  const now = chats.readChat(address);
  const isSame = now?.coderChoiceId === decision?.choiceId && now?.effort === decision?.effort;
  if (decision && now?.coderAuto && now.coderChoiceId === chat.coderChoiceId && !isSame)
    chats.setModels(address, { coderChoiceId: decision.choiceId, effort: decision.effort });
  return pick;
}
