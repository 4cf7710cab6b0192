/** The models of the next message, picked as in the model menu. */
import type { Answer } from "../../../../common/contract/answers.ts";
import { isEnabled } from "../../../../common/rules/clis/agent-model-prefs.ts";
import { activeRole } from "../model/settings/composer-settings.ts";
import {
  choiceFor,
  listedChoices,
  modelPrefs,
  type Role,
  shortModelLabel,
} from "../model/settings/model-choices.ts";
import { rememberRecentModel } from "../model/settings/model-memory.ts";
import { pickModel, setReview } from "../model/settings/settings-changes.ts";

export interface ModelsInUse {
  agent: string;
  reviewer: string;
}

/** `agent` is the program that a model runs in, since two programs may offer the same one. */
export function models(): ModelsInUse & { choices: { id: string; name: string; agent: string }[] } {
  const choices = listedChoices().map(({ id, label, cliLabel }) => ({ id, name: label, agent: cliLabel }));
  return { ...modelsInUse(), choices };
}

/** Without a choice, the review is off. */
export function setModel(role: Role, choiceId: string): Answer<ModelsInUse> {
  const choice = choiceFor(choiceId);
  if (choiceId && !choice?.available) return { ok: false, error: "That model is not installed." };
  if (choice && !isEnabled(modelPrefs(), choice.cli))
    return { ok: false, error: "That agent type is disabled in Settings > Models." };
  if (role === "reviewer") {
    rememberRecentModel(choiceId);
    setReview(choiceId);
  } else if (choice) pickModel("agent", choice);
  return { ok: true, ...modelsInUse() };
}

function modelsInUse(): ModelsInUse {
  const labelOf = ({ choice, choiceId }: ReturnType<typeof activeRole>) =>
    choiceId && shortModelLabel(choice, choiceId);
  const reviewer = activeRole("reviewer");
  return { agent: labelOf(activeRole("agent")), reviewer: reviewer.on ? labelOf(reviewer) : "review off" };
}
