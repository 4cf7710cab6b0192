/** What this computer remembers of the models that were picked: which ones lately, and how often. */
import { fieldsOf, listOf } from "../../../../../common/rules/loose-json.ts";
import { readStored, readStoredJson, writeStored, writeStoredJson } from "../../../../shared/page-store.ts";
import { RECENT_MODELS_MAX } from "./model-list-rules.ts";

const RECENT_KEY = "tamsel_agent_recent_models";
const PICKS_KEY = "tamsel_agent_model_picks";
const REVIEWER_KEY = "tamsel_agent_reviewer_model";

/** Newest first. */
export function readRecentModels(): string[] {
  return listOf(readStoredJson(RECENT_KEY)).filter((id): id is string => typeof id === "string" && id !== "");
}

/** Twice as many are kept as are shown, so a model that is away for a while doesn't leave the list short. */
export function rememberRecentModel(choiceId: string): void {
  if (!choiceId) return;
  const recent = [...new Set([choiceId, ...readRecentModels()])];
  writeStoredJson(RECENT_KEY, recent.slice(0, 2 * RECENT_MODELS_MAX));
}

export function readModelPicks(): Map<string, number> {
  const picks = new Map<string, number>();
  for (const [id, count] of Object.entries(fieldsOf(readStoredJson(PICKS_KEY))))
    if (id && typeof count === "number" && count > 0) picks.set(id, Math.floor(count));
  return picks;
}

export function rememberModelPick(choiceId: string): void {
  const picks = readModelPicks();
  picks.set(choiceId, (picks.get(choiceId) ?? 0) + 1);
  writeStoredJson(PICKS_KEY, Object.fromEntries(picks));
}

/** The model that last reviewed. Whether review was on is not remembered. */
export function readReviewerModel(): string {
  return readStored(REVIEWER_KEY) ?? "";
}

export function rememberReviewerModel(choiceId: string): void {
  if (choiceId) writeStored(REVIEWER_KEY, choiceId);
}
