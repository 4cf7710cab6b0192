/** What the user chose about models: each agent's default, what the picker leaves out, what a new chat starts with. */

import { fieldsOf, listOf, textOf } from "../loose-json.ts";
import { AGENT_CLIS, type AgentCli, cliOf, isAgentCli } from "./agent-clis.ts";
import type { EffortLevel } from "./effort-levels.ts";

export const MODEL_PREFS_KEY = "tamsel_agent_model_prefs";

/** Where a new chat goes when the model last used is not to be had. */
export const FALLBACK_CHOICE_ID = "claude:claude-opus-5[1m]";

export interface ModelPrefs {
  v: 1;
  defaults: Partial<Record<AgentCli, { choiceId: string; effort: string }>>;
  /** Choice ids the picker leaves out. */
  hidden: string[];
  disabledClis: AgentCli[];
  newAgent: "last" | "default";
  /** "last" is the reviewer model picked last; a CLI stands for its default. */
  newReviewer: "off" | "last" | AgentCli;
}

export interface DefaultPick {
  /** Empty when the CLI lists no models. */
  choiceId: string;
  effort: EffortLevel | "";
  auto: boolean;
  /** It is the saved default itself, not a stand-in. */
  explicit: boolean;
  /** The saved default, when that is no longer listed. */
  missing: string;
}

/** What these rules need to know of a model. */
export interface Choice {
  id: string;
  cli: string;
  auto?: boolean;
  available?: boolean;
  effortLevels?: readonly EffortLevel[];
  defaultEffort?: EffortLevel | "";
}

export interface TextStore {
  getItem(key: string): string | null;
  setItem(key: string, text: string): void;
}

/** Whether a choice id means Auto. Cursor has a model of its own by that name. */
export function isAutoId(choiceId: string): boolean {
  return /^[^:]+:auto$/.test(choiceId) && cliOf(choiceId) !== "cursor";
}

export function read(storage?: TextStore): ModelPrefs {
  try {
    return normalize(JSON.parse(storage?.getItem(MODEL_PREFS_KEY) ?? "null"));
  } catch {
    return normalize(null);
  }
}

function write(storage: TextStore | undefined, prefs: unknown): ModelPrefs {
  const clean = normalize(prefs);
  try {
    storage?.setItem(MODEL_PREFS_KEY, JSON.stringify(clean));
  } catch {
    // A full store keeps the older preferences.
  }
  return clean;
}

export function update(storage: TextStore | undefined, change: (prefs: ModelPrefs) => void): ModelPrefs {
  const prefs = read(storage);
  change(prefs);
  return write(storage, prefs);
}

/** Whatever was stored, with its bad parts dropped field by field. */
export function normalize(raw: unknown): ModelPrefs {
  const { defaults, hidden, disabledClis, newAgent, newReviewer } = fieldsOf(raw);
  return {
    v: 1,
    defaults: cleanDefaults(defaults),
    hidden: distinct(hidden).filter((id): id is string => isCleanId(id) && !isAutoId(id)),
    disabledClis: distinct(disabledClis).filter(isAgentCli),
    newAgent: newAgent === "default" || isAgentCli(newAgent) ? "default" : "last",
    newReviewer: newReviewer === "last" || isAgentCli(newReviewer) ? newReviewer : "off",
  };
}

export function isEnabled(prefs: ModelPrefs, cli: string): boolean {
  return !prefs.disabledClis.some((disabled) => disabled === cli);
}

/** The model and level an agent starts on. */
export function resolveDefault(choices: readonly Choice[], prefs: ModelPrefs, cli: string): DefaultPick {
  const saved = isAgentCli(cli) ? prefs.defaults[cli] : undefined;
  const own = choices.filter((choice) => choice.cli === cli);
  const models = own.filter((choice) => !choice.auto);
  const chosen = own.find((choice) => choice.id === saved?.choiceId);
  const shown = models.filter((model) => !prefs.hidden.includes(model.id));
  const pick = chosen ?? shown.find(({ id }) => id === FALLBACK_CHOICE_ID) ?? shown[0] ?? models[0];
  return {
    choiceId: pick?.id ?? "",
    effort: pick && !pick.auto ? startingLevel(pick, chosen && saved?.effort) : "",
    auto: Boolean(pick?.auto),
    explicit: Boolean(chosen),
    missing: saved && !chosen ? saved.choiceId : "",
  };
}

/** What the picker shows. An agent's default and the ids in `keep` show even when hidden. */
export function visibleChoices<Model extends Choice>(
  choices: readonly Model[],
  prefs: ModelPrefs,
  keep: readonly string[] = [],
): Model[] {
  const enabled = choices.filter((choice) => isEnabled(prefs, choice.cli));
  if (!prefs.hidden.length) return enabled;
  const kept = new Set([...keep, ...AGENT_CLIS.map((cli) => resolveDefault(enabled, prefs, cli).choiceId)]);
  return enabled.filter(({ id }) => kept.has(id) || !prefs.hidden.includes(id));
}

/** The model that a new chat starts with. Undefined when it takes the one that was used last. */
export function newChatCoder(
  choices: readonly Choice[],
  prefs: ModelPrefs,
  lastCoderId: string,
): DefaultPick | undefined {
  if (prefs.newAgent === "last" && isEnabled(prefs, cliOf(lastCoderId))) return undefined;
  const usable = usableChoices(choices, prefs);
  const agent =
    usable.find((choice) => choice.cli === cliOf(lastCoderId)) ??
    usable.find((choice) => choice.id === FALLBACK_CHOICE_ID) ??
    usable[0];
  return agent && listedDefault(usable, prefs, agent.cli);
}

/** The reviewer that a new chat starts with. Undefined for none. */
export function newChatReviewer(
  choices: readonly Choice[],
  prefs: ModelPrefs,
  lastReviewerId: string,
): DefaultPick | undefined {
  if (prefs.newReviewer === "off") return undefined;
  const usable = usableChoices(choices, prefs);
  if (prefs.newReviewer !== "last") return listedDefault(usable, prefs, prefs.newReviewer);
  const last = usable.find((choice) => choice.id === lastReviewerId);
  return last && { choiceId: last.id, effort: "", auto: Boolean(last.auto), explicit: false, missing: "" };
}

/** For a ladder that names no default: its third level, or its last when it is shorter. */
export function middleLevel(levels: readonly EffortLevel[]): EffortLevel | "" {
  return levels[2] ?? levels.at(-1) ?? "";
}

function startingLevel({ effortLevels = [], defaultEffort }: Choice, saved?: string): EffortLevel | "" {
  const onLadder = (wanted?: string) => effortLevels.find((level) => level === wanted);
  return onLadder(saved) ?? onLadder(defaultEffort) ?? middleLevel(effortLevels);
}

function usableChoices(choices: readonly Choice[], prefs: ModelPrefs): Choice[] {
  return choices.filter((choice) => choice.available !== false && isEnabled(prefs, choice.cli));
}

function listedDefault(choices: Choice[], prefs: ModelPrefs, cli: string): DefaultPick | undefined {
  const pick = resolveDefault(choices, prefs, cli);
  return pick.choiceId ? pick : undefined;
}

function cleanDefaults(stored: unknown): ModelPrefs["defaults"] {
  const defaults: ModelPrefs["defaults"] = {};
  for (const cli of AGENT_CLIS) {
    const entry = fieldsOf(fieldsOf(stored)[cli]);
    const choiceId = textOf(entry.choiceId);
    if (cliOf(choiceId) === cli)
      defaults[cli] = { choiceId, effort: typeof entry.effort === "string" ? entry.effort : "" };
  }
  return defaults;
}

function isCleanId(id: unknown): id is string {
  return typeof id === "string" && cliOf(id) !== "";
}

function distinct(list: unknown): unknown[] {
  return [...new Set(listOf(list))];
}
