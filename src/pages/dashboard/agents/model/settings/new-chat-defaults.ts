/** The settings of a chat not made yet: what the preferences start it with, and what the user picks for it. */

import type { ComposerSettings } from "../../../../../common/contract/records/chat.ts";
import { cliOf } from "../../../../../common/rules/clis/agent-clis.ts";
import {
  FALLBACK_CHOICE_ID,
  isEnabled,
  type ModelPrefs,
  newChatCoder,
  newChatReviewer,
  resolveDefault,
} from "../../../../../common/rules/clis/agent-model-prefs.ts";
import { ownState } from "../own-state.ts";
import { readLastModels, saveLastModels } from "./last-models.ts";
import { modelPrefs, runnableChoices } from "./model-choices.ts";
import { readReviewerModel } from "./model-memory.ts";

type Speeds = Pick<ComposerSettings, "fast" | "reviewerFast" | "ultrafast" | "reviewerUltrafast">;

/** What was chosen for the chat that the next message makes. Its levels and mode are the ones last used. */
interface NewChatChoices extends Speeds {
  /** Empty until one is picked by hand. */
  coderChoiceId: string;
  reviewerChoiceId: string;
  /** The preferences whose defaults were applied, as text; null while they wait for a model list. */
  defaultsFrom: string | null;
}

const newChat = ownState(() => ({
  /** Null while a chat is on screen, so that each chat not made yet starts from the defaults. */
  choices: null as NewChatChoices | null,
}));

/** Made when they are first asked for. The composer may not have been drawn without a chat by then. */
export function newChatChoices(): NewChatChoices {
  newChat.choices ??= {
    coderChoiceId: "",
    reviewerChoiceId: "",
    // Speed costs extra, so it is never carried over.
    fast: false,
    reviewerFast: false,
    ultrafast: false,
    reviewerUltrafast: false,
    defaultsFrom: null,
  };
  const choices = newChat.choices;
  if (choices.defaultsFrom === null) applyNewChatDefaults(choices);
  return choices;
}

export function forgetNewChatChoices(): void {
  newChat.choices = null;
}

/** A model picked by hand stays picked when a newer list drops it. */
export function newChatCoderId(): string {
  const picked = newChatChoices().coderChoiceId;
  return picked && isEnabled(modelPrefs(), cliOf(picked)) ? picked : usualCoderId();
}

/** The model last used. If it can't be used now, or for a first chat, the default of Settings. */
export function usualCoderId(): string {
  const prefs = modelPrefs();
  const offered = runnableChoices().filter(({ cli }) => isEnabled(prefs, cli));
  const find = (wanted = "") => offered.find(({ id }) => id === wanted);
  const last = find(readLastModels().coderChoiceId);
  const agent = find(FALLBACK_CHOICE_ID) ?? offered[0];
  return last?.id ?? (agent ? resolveDefault(offered, prefs, agent.cli).choiceId : "");
}

/** Applies changed defaults to the next chat. If only hidden models have changed, the user's picks stay. */
export function followModelPrefs(): void {
  const choices = newChat.choices;
  if (choices && choices.defaultsFrom !== defaultsIn(modelPrefs())) choices.defaultsFrom = null;
}

function applyNewChatDefaults(choices: NewChatChoices): void {
  const prefs = modelPrefs();
  const runnable = runnableChoices();
  if (!runnable.length) return;

  const coder = newChatCoder(runnable, prefs, readLastModels().coderChoiceId ?? "");
  const reviewer = newChatReviewer(runnable, prefs, readReviewerModel());
  // A chat not made yet reads its model and levels from the ones last used.
  if (coder) saveLastModels({ coderChoiceId: coder.choiceId, ...(coder.effort && { effort: coder.effort }) });
  if (reviewer?.effort) saveLastModels({ reviewerEffort: reviewer.effort });
  choices.coderChoiceId = "";
  choices.reviewerChoiceId = reviewer?.choiceId ?? "";
  choices.defaultsFrom = defaultsIn(prefs);
}

function defaultsIn({ defaults, newAgent, newReviewer, disabledClis }: ModelPrefs): string {
  return JSON.stringify([defaults, newAgent, newReviewer, disabledClis]);
}
