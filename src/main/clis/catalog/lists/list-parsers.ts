/** Each CLI publishes its models in a form of its own. What makes no sense gives no rows, and nothing here throws. */
import { stripVTControlCharacters } from "node:util";
import { type EffortLevel, effortRank, isEffortLevel } from "../../../../common/rules/clis/effort-levels.ts";
import {
  type Fields,
  fieldsOf,
  jsonAfterBanner,
  listOf,
  numberOf,
  parseJson,
  recordsOf,
  textOf,
} from "../../../../common/rules/loose-json.ts";
import { BUILT_IN_MODELS, type ModelRow } from "../built-in-models.ts";
import { FULL_LADDERS } from "../effort-ladders.ts";
import { codexFast } from "../fast-mode.ts";
import { isModelId, labelOr, MAX_ROWS, trimmed } from "./list-rules.ts";

const MAX_OPENCODE_ROWS = 200;
const KIMI_WINDOW = 256_000;

/**
 * Codex lists only its maker's models. Someone who has set up another provider, such as their own computer, can often
 * use no model there but the one that their settings name.
 */
export function parseCodexCatalog(text: string, settings: Fields = {}): ModelRow[] {
  const listed = recordsOf(jsonAfterBanner(text)?.models).filter(({ visibility }) => visibility !== "hide");
  const { model_provider: provider = "openai", model } = settings;
  const own = provider !== "openai" && textOf(model);
  if (own && listed.length > 0 && !listed.some(({ slug }) => slug === own)) listed.unshift({ slug: own });
  return codexRows(
    listed.map((entry) => ({
      isOwn: entry.slug === own,
      model: entry.slug,
      label: entry.display_name,
      description: entry.description,
      effortLevels: recordsOf(entry.supported_reasoning_levels).map(({ effort }) => effort),
      defaultEffort: entry.default_reasoning_level,
      ...codexFast(entry),
    })),
  );
}

/** Also reads the saved list. */
export function codexRows(entries: unknown): ModelRow[] {
  const isLevel = (word: unknown): word is EffortLevel => FULL_LADDERS.codex.some((level) => level === word);
  return withIds(entries).map(({ model, label, entry }) => ({
    model,
    label,
    description: trimmed(entry.description).slice(0, 300),
    effortLevels: listOf(entry.effortLevels).filter(isLevel),
    defaultEffort: isLevel(entry.defaultEffort) ? entry.defaultEffort : "",
    fast: entry.fast === true,
    fastNote: trimmed(entry.fastNote).slice(0, 80),
    ultrafast: entry.ultrafast === true,
    ultrafastNote: trimmed(entry.ultrafastNote).slice(0, 160),
    isOwn: entry.isOwn === true,
  }));
}

export function parseAgyCatalog(text: string): ModelRow[] {
  const lines = text.split("\n").map((line) => line.split("\t"));
  return agyRows(lines.flatMap(([model, label]) => (label === undefined ? [] : { model, label })));
}

/** Also reads the saved list. */
export function agyRows(entries: unknown): ModelRow[] {
  return withIds(entries).map(({ model, label }) => ({ model, label }));
}

/**
 * OpenCode lists the free models of its own service first, and a first chat begins with the first model. So the user's own
 * come before them, in the order in which `opencode run` chooses: the one in their settings, the one last picked in a
 * terminal, and those that they have set up. `files` are OpenCode's settings and what it remembers.
 */
export function parseOpencodeCatalog(text: string, files: readonly Fields[] = []): ModelRow[] {
  const picked = files.flatMap(({ recent }) => recordsOf(recent).slice(0, 1));
  const providers = files.flatMap(({ provider }) => Object.entries(fieldsOf(provider)));
  const own = [
    ...files.map(({ model }) => textOf(model)),
    ...picked.map(({ providerID, modelID }) => `${textOf(providerID)}/${textOf(modelID)}`),
    ...providers.flatMap(([id, entry]) =>
      Object.keys(fieldsOf(fieldsOf(entry).models)).map((name) => `${id}/${name}`),
    ),
  ];
  const listed = text.split("\n").map(trimmed);
  const ids = [...own.filter((id) => listed.includes(id)), ...listed];
  return opencodeRows(ids.map((model) => ({ model })));
}

/** Also reads the saved list. */
export function opencodeRows(entries: unknown): ModelRow[] {
  const ids = new Set(recordsOf(entries).map(({ model }) => trimmed(model)));
  const listed = [...ids].filter((id) => isModelId(id) && id.includes("/"));
  // All makers get their rows in turn, so that one with hundreds of models hides no other.
  const byMaker = Object.values(Object.groupBy(listed, (id) => id.split("/", 1)[0]!));
  const places = new Map(byMaker.flatMap((own = []) => own.map((id, place) => [id, place] as const)));
  const inTurn = listed.toSorted((one, other) => places.get(one)! - places.get(other)!);
  const kept = new Set(inTurn.slice(0, MAX_OPENCODE_ROWS));
  return listed.filter((id) => kept.has(id)).map((model) => ({ model }));
}

export function parseCursorCatalog(text: string): ModelRow[] {
  const rows = new Map<string, ModelRow>();
  for (const line of stripVTControlCharacters(text).split("\n")) {
    const [, model, label = ""] = /^(\S+) +- +(.+)$/.exec(line.trim()) ?? [];
    const name = label.replace(/( *\((current|default)(, *(current|default))?\))+$/, "");
    if (isModelId(model) && !rows.has(model)) rows.set(model, { model, label: name });
  }
  return [...rows.values()];
}

/** Only each entry's `info` is looked at. Beside it stand the model's API keys. */
export function parseGrokCatalog(text: string): ModelRow[] {
  const entries = Object.entries(fieldsOf(fieldsOf(parseJson(text)).models)).slice(0, MAX_ROWS);
  return entries.flatMap(([key, entry]) => {
    const info = fieldsOf(fieldsOf(entry).info);
    const model = trimmed(info.model) || trimmed(info.id) || key.trim();
    if (!isModelId(model) || info.hidden === true) return [];
    const efforts = recordsOf(info.reasoning_efforts);
    const named = Array.isArray(info.reasoning_efforts)
      ? efforts.map(({ value, id }) => value ?? id)
      : undefined;
    const effortLevels = info.supports_reasoning_effort === false ? [] : named && ladderFrom(named);
    const marked = efforts.find((effort) => effort.default === true);
    const start = marked?.value ?? marked?.id ?? info.reasoning_effort;
    return {
      model,
      label: labelOr(info.name, model),
      description: trimmed(info.description).slice(0, 300),
      effortLevels,
      defaultEffort: effortLevels?.find((level) => level === start) ?? "",
      contextWindow: numberOf(info.context_window),
    };
  });
}

/** Muse keeps a file for each provider, and runs on the one of its own maker. */
export function parseMuseCatalog(text: string): ModelRow[] {
  const catalog = fieldsOf(parseJson(text));
  const rows: ModelRow[] = [];
  for (const entry of catalog.provider_id === "meta" ? recordsOf(catalog.rows).slice(0, MAX_ROWS) : []) {
    const model = trimmed(entry.model_id);
    if (entry.visibility !== "visible" || !isModelId(model)) continue;
    const inWords = model.replaceAll(/-+/g, " ").replaceAll(/(?<=^| )[a-z]/g, (first) => first.toUpperCase());
    rows[entry.is_default === true ? "unshift" : "push"]({
      model,
      label: labelOr(entry.display_label, inWords),
      effortLevels: ladderFrom(recordsOf(entry.reasoning_effort_variants).map(({ tier }) => tier)),
      contextWindow: numberOf(entry.context_limit),
    });
  }
  return rows;
}

/** Reads only the lines of Kimi's configuration that name models, because it holds keys too. */
export function parseKimiCatalog(text: string): ModelRow[] {
  const sections: { alias: string; model?: string; window?: number }[] = [];
  let open: (typeof sections)[number] | undefined;
  let defaultAlias = "";
  for (const line of text.split("\n").map(trimmed)) {
    const [, name, quoted, digits] = /^(\w+) *= *(?:"([^"]*)"|(\d+))/.exec(line) ?? [];
    if (line.startsWith("[")) {
      const header = /^\[ *models\.(?:"([^"]+)"|([\w-]+)) *\]/.exec(line);
      open = header ? { alias: trimmed(header[1] ?? header[2]) } : undefined;
      if (open) sections.push(open);
    } else if (!open && name === "default_model") defaultAlias = trimmed(quoted);
    else if (open && name === "model") open.model = trimmed(quoted);
    else if (open && name === "max_context_size") open.window = Number(digits);
  }

  const rows = sections.flatMap(({ alias, model: named, window }) => {
    const model = (named || alias).split("/").at(-1);
    if (!isModelId(model)) return [];
    const known = BUILT_IN_MODELS.kimi.find((row) => row.model === model);
    const effortLevels = known?.effortLevels?.length ? known.effortLevels : undefined;
    return { ...known, model, alias, effortLevels, contextWindow: window || KIMI_WINDOW };
  });
  const isDefault = ({ alias }: ModelRow) => Number(alias === defaultAlias);
  return rows.sort((one, other) => isDefault(other) - isDefault(one)).slice(0, MAX_ROWS);
}

function withIds(entries: unknown) {
  return recordsOf(entries)
    .slice(0, MAX_ROWS)
    .flatMap((entry) => {
      const model = trimmed(entry.model);
      return isModelId(model) ? { model, label: labelOr(entry.label, model), entry } : [];
    });
}

function ladderFrom(words: unknown[]): EffortLevel[] {
  return words.filter(isEffortLevel).sort((one, other) => effortRank(one) - effortRank(other));
}
