/**
 * A chat stores only a choice id. What that model is called, how hard it can think and how fast it can run is looked
 * up here each time, from the catalogue as it stands.
 */

import type { ComposerSettings } from "../../../common/contract/records/chat.ts";
import type { EffortLadder, ModelCatalog, ModelChoice } from "../../../common/contract/records/clis.ts";
import { type AgentCli, cliOf, perCli, splitChoiceId } from "../../../common/rules/clis/agent-clis.ts";
import { isAutoId } from "../../../common/rules/clis/agent-model-prefs.ts";
import { type EffortLevel, nearestEffort } from "../../../common/rules/clis/effort-levels.ts";
import { type Clock, systemClock } from "../../base/clock.ts";
import { agyLevelsOf, agySlugAmong } from "./agy-slugs.ts";
import { type AutoCandidate, candidatesFor, normalizeSettings } from "./auto-model.ts";
import { backupModelOf, CHEAP_MODEL } from "./built-in-models.ts";
import { bareChoice } from "./choice-builders.ts";
import { nameFromId } from "./claude/claude-rows.ts";
import { ladderOf } from "./effort-ladders.ts";
import { type ServiceTier, serviceTierOf, speedArgs } from "./fast-mode.ts";
import { createModelLists, type ModelLists } from "./model-lists.ts";

export interface AgentModels extends ModelLists {
  /** A model's name, also when the catalogue doesn't list it. */
  labelFor(choiceId: string): string;
  /** What a chat stores of the settings that were sent: in place of an Auto row, a real model and a flag. */
  autoSettings<Sent extends Partial<ComposerSettings>>(chat: ComposerSettings | null, sent: Sent): Sent;
  /** The id for a command line: for an Auto row, that of its CLI's first model. Any other id stays. */
  realChoiceId(choiceId: string): string;
  /** The models that Auto may pick for a conversation of this size. */
  autoCandidates(cli: AgentCli | "", contextTokens: number): AutoCandidate[];
  /** The model of a choice's CLI for the app's own short passes. */
  cheapChoiceFor(choiceId: string): string;
  /** The model that Claude may fall back to; empty for none. */
  claudeFallbackFor(choiceId: string): string;

  /** Lowest first; empty for a model without an effort setting. */
  effortLevelsFor(choiceId: string): EffortLevel[];
  /** The effort level that a run really uses for a stored or requested one. */
  effortFor(choiceId: string, wanted?: string): EffortLevel | "";
  /** The one slug that runs this agy model at this effort. */
  agySlugFor(model: string, effort?: string): string;

  /** The command-line words for a run's speed. */
  fastArgs(choiceId: string, fast: boolean, ultrafast?: boolean): string[];
  codexServiceTier(choiceId: string, fast: boolean, ultrafast?: boolean): ServiceTier;

  /** What the model menu is drawn from. */
  pickerCatalog(installed: ModelCatalog["installed"]): ModelCatalog;
}

/** The effort levels that are assumed when a choice id names no model at all. */
const UNKNOWN_LADDER: EffortLadder = {
  effortLevels: ["low", "medium", "high"],
  defaultEffort: "high",
  topEffort: "",
};

export function createAgentModels({ clock = systemClock }: { clock?: Clock } = {}): AgentModels {
  const lists = createModelLists(clock);
  const { findChoice } = lists;
  const choicesOf = (cli: AgentCli | "") => lists.listChoices().filter((choice) => choice.cli === cli);
  const firstModelFor = (cli: AgentCli | "") => choicesOf(cli)[0]?.id ?? "";

  function ladderFor(choice: ModelChoice): EffortLadder {
    const slugs = choice.cli === "agy" && !choice.effortLevels ? lists.liveAgySlugs(choice.model) : [];
    return ladderOf(slugs.length > 0 ? { ...choice, effortLevels: agyLevelsOf(slugs) } : choice);
  }

  function findLadder(choiceId: string): EffortLadder | null {
    const choice = findChoice(choiceId);
    return choice && ladderFor(choice);
  }

  return {
    ...lists,

    labelFor(choiceId) {
      const { cli, model = choiceId } = splitChoiceId(choiceId) ?? {};
      const listed = lists.listChoices().find(({ id }) => id === choiceId);
      return listed?.label ?? (cli === "claude" ? nameFromId(model) : model);
    },
    autoSettings: (chat, sent) => normalizeSettings(chat, sent, firstModelFor),
    realChoiceId: (choiceId) => (isAutoId(choiceId) ? firstModelFor(cliOf(choiceId)) : choiceId),
    autoCandidates(cli, contextTokens) {
      const choices = choicesOf(cli).map((choice) => ({ ...choice, ...ladderFor(choice) }));
      return candidatesFor(choices, contextTokens);
    },

    cheapChoiceFor(choiceId) {
      const { cli, isOwn } = findChoice(choiceId) ?? {};
      return cli && !isOwn && CHEAP_MODEL[cli] ? `${cli}:${CHEAP_MODEL[cli]}` : choiceId;
    },
    claudeFallbackFor(choiceId) {
      const choice = findChoice(choiceId);
      return choice?.cli === "claude" ? backupModelOf(choice.model) : "";
    },

    effortLevelsFor: (choiceId) => findLadder(choiceId)?.effortLevels ?? [],
    effortFor(choiceId, wanted = "") {
      const { effortLevels, defaultEffort } = findLadder(choiceId) ?? UNKNOWN_LADDER;
      const level = wanted.trim().toLowerCase();
      return level ? nearestEffort(level, effortLevels) : defaultEffort;
    },
    agySlugFor: (model, effort = "") => agySlugAmong(lists.liveAgySlugs(model), model, effort),

    fastArgs: (choiceId, fast, ultrafast = false) => speedArgs(findChoice(choiceId), { fast, ultrafast }),
    codexServiceTier: (choiceId, fast, ultrafast = false) =>
      serviceTierOf(findChoice(choiceId), { fast, ultrafast }),

    pickerCatalog: (installed) => ({
      choices: lists.listChoices().map((choice) => ({
        ...choice,
        ...ladderFor(choice),
        available: Boolean(installed[choice.cli]),
      })),
      effortByCli: perCli((cli) => ladderOf(bareChoice(cli, { model: "(unlisted)" }))),
      installed,
      checks: lists.cliCheckStatus(),
    }),
  };
}
