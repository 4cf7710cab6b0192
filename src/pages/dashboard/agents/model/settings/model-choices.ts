/** What the view's copy of the model catalogue says. */

import type { ComposerSettings } from "../../../../../common/contract/records/chat.ts";
import type { EffortLadder, ListedModel, ModelCatalog } from "../../../../../common/contract/records/clis.ts";
import { capitalised } from "../../../../../common/rules/capitalised.ts";
import { AGENT_CLIS, type AgentCli, CLI_FACTS, cliOf } from "../../../../../common/rules/clis/agent-clis.ts";
import { type ModelPrefs, read, visibleChoices } from "../../../../../common/rules/clis/agent-model-prefs.ts";
import { readStored, writeStored } from "../../../../shared/page-store.ts";
import { ownState } from "../own-state.ts";
import type { ChatRow } from "../state.ts";

export type Role = "agent" | "reviewer";

const NO_LADDER: EffortLadder = { effortLevels: [], defaultEffort: "", topEffort: "" };
const LONG_CONTEXT = /\s*\(1M\)\s*$/i;
/** Model ids that are plain words, for a chat whose model the catalogue doesn't list. */
const NAMED_MODELS = ["opus", "sonnet", "fable", "haiku", "auto"];

/** How the last Refresh of one agent's models went. */
export type ModelRefresh =
  { phase: "checking" | "failed" | "missing" } | { phase: "read"; added: number; isFirstList: boolean };

export const catalog = ownState(() => ({
  choices: [] as ListedModel[],
  loading: false,
  error: "",
  /** The ladders of every model listed since the page loaded, by choice id. */
  effortLadders: new Map<string, EffortLadder>(),
  effortByCli: {} as Partial<ModelCatalog["effortByCli"]>,
  installed: {} as ModelCatalog["installed"],
  checks: {} as ModelCatalog["checks"],
  refreshes: new Map<AgentCli, ModelRefresh>(),
  /** The read that is under way. */
  request: null as Promise<void> | null,
  /** Ends when the saved list has brought a model that can run a chat, or the read under way is over. */
  firstList: null as Promise<void> | null,
  readAt: null as number | null,
  /** The repeated questions to `silentAgents`, until none is left. */
  asking: null as Promise<void> | null,
}));

export function choiceFor(choiceId: string): ListedModel | undefined {
  return catalog.choices.find((choice) => choice.id === choiceId);
}

export function modelPrefs(): ModelPrefs {
  return read({ getItem: readStored, setItem: writeStored });
}

/** The models that a chat can run on, on this computer. */
export function runnableChoices(): ListedModel[] {
  return catalog.choices.filter(({ available }) => available);
}

/** What the model list shows. A hidden model stays while it is the one in use. */
export function listedChoices(keepId = ""): ListedModel[] {
  return visibleChoices(runnableChoices(), modelPrefs(), [keepId]);
}

/** The agents that are worth installing, as words: "one, two or three". */
export function supportedAgents(): string {
  const names = AGENT_CLIS.map((cli) => CLI_FACTS[cli].label);
  const last = names.pop();
  return `${names.join(", ")} or ${last}`;
}

/**
 * Whether no agent can run a chat. False as long as that isn't known, or users would be told to install
 * agents that they have.
 */
export function noAgentInstalled(): boolean {
  return catalog.choices.length > 0 && runnableChoices().length === 0 && !awaitsFirstModels();
}

/** The installed agents that have never said which models they have. Nobody else can tell, so they can't be chosen. */
export function silentAgents(): AgentCli[] {
  return AGENT_CLIS.filter(
    (cli) => catalog.installed[cli] && !catalog.choices.some((choice) => choice.cli === cli),
  );
}

/** Whether no chat can run until one of the silent agents has listed its models. */
export function awaitsFirstModels(): boolean {
  return runnableChoices().length === 0 && silentAgents().length > 0;
}

/** A model that left the catalogue keeps its CLI's ladder, because its runs still receive a level. */
export function effortInfo(choiceId: string): EffortLadder {
  const cli = cliOf(choiceId);
  return catalog.effortLadders.get(choiceId) ?? (cli ? catalog.effortByCli[cli] : undefined) ?? NO_LADDER;
}

/**
 * The choice id that the picker shows. With Auto on, that is Auto's own: the saved model is only Auto's
 * latest choice, and would count as picked by hand if it were sent back.
 */
export function pickerIdOf(chat: ComposerSettings, role: Role): string {
  const [saved, auto] =
    role === "agent" ? [chat.coderChoiceId, chat.coderAuto] : [chat.reviewerChoiceId, chat.reviewerAuto];
  return saved && auto ? `${cliOf(saved)}:auto` : saved;
}

export function shortModelLabel(choice: ListedModel | undefined, choiceId: string): string {
  const label = choice?.selectedLabel || choice?.label || unlistedLabel(choiceId);
  return label.replace(LONG_CONTEXT, "").trim() || label;
}

/** The note after a model's name in the list. */
export function modelVendor(choice: ListedModel): string {
  if (choice.auto) return "Tamsel picks for you";
  return LONG_CONTEXT.test(choice.label) ? "1M context" : "";
}

function unlistedLabel(choiceId: string): string {
  const model = choiceId.slice(choiceId.indexOf(":") + 1);
  return NAMED_MODELS.includes(model) ? capitalised(model) : model;
}

/** The model that a chat runs on, and its branch. */
export function chatSubtitle({ coderChoiceId, branchSlug }: ChatRow): string {
  return [choiceFor(coderChoiceId)?.label, branchSlug].filter(Boolean).join("  ") || "chat";
}
