/** The models last chosen, from which a new chat starts. Fast mode costs extra, so it is never among them. */
import type { ComposerSettings } from "../../../../../common/contract/records/chat.ts";
import { readStoredJson, writeStoredJson } from "../../../../shared/page-store.ts";
import { textsByKey } from "../stored-values.ts";

type LastModels = Partial<
  Pick<ComposerSettings, "coderChoiceId" | "reviewerChoiceId" | "effort" | "reviewerEffort" | "mode">
>;

const LAST_MODELS_KEY = "tamsel_agent_last_models";

export function readLastModels(): LastModels {
  return textsByKey(readStoredJson(LAST_MODELS_KEY));
}

/** What is not given keeps its stored value. */
export function saveLastModels(chosen: LastModels): void {
  const stored = readLastModels();
  const latest = (field: keyof LastModels) => chosen[field] ?? stored[field] ?? "";
  writeStoredJson(LAST_MODELS_KEY, {
    coderChoiceId: latest("coderChoiceId"),
    reviewerChoiceId: latest("reviewerChoiceId"),
    effort: latest("effort"),
    reviewerEffort: latest("reviewerEffort"),
    mode: latest("mode") || window.zpAgent.defaultMode,
    // Older releases read this.
    fullPermissions: true,
  });
}
