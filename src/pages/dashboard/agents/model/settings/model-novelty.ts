/**
 * Which models get the New tag. Agents rename their models and change their ids, so a model is known by its name as
 * well: it is new only when neither its id nor its name has been listed on this computer before.
 */
import { cliOf } from "../../../../../common/rules/clis/agent-clis.ts";
import { fieldsOf, isFields, listOf } from "../../../../../common/rules/loose-json.ts";
import { readStored, readStoredJson, writeStored } from "../../../../shared/page-store.ts";
import type { ModelGroup } from "./model-list-rules.ts";

const SEEN_KEY = "tamsel_agent_model_seen";
const NEW_FOR_MS = 14 * 24 * 60 * 60 * 1000;

interface ModelSeenRecord {
  /** The tools that have listed models at least once. */
  tools: string[];
  /** When each choice id was first listed, or 0 if it was in its tool's first list. */
  models: Record<string, number>;
  /** Each choice id's provider and name. */
  identities?: Record<string, string>;
  /** When each identity was first listed. */
  firstSeen?: Record<string, number>;
}

interface Listed {
  tool: string;
  models: readonly { id: string; label: string }[];
}

/** Records what is listed now, and returns which of it is new. */
export function newModelIds(groups: readonly ModelGroup[]): Set<string> {
  const { record, fresh } = noteSeenModels(readStoredJson(SEEN_KEY), groups, Date.now());
  const text = JSON.stringify(record);
  if (text !== readStored(SEEN_KEY)) writeStored(SEEN_KEY, text);
  return fresh;
}

/** The agents that have listed models on this computer. */
export function seenModelTools(): unknown[] {
  return [...listOf(fieldsOf(readStoredJson(SEEN_KEY)).tools)];
}

export function noteSeenModels(
  seen: unknown,
  groups: readonly Listed[],
  now: number,
): { record: ModelSeenRecord; fresh: Set<string> } {
  const before = readRecord(seen);
  const { models, identities, firstSeen } = readRecord(seen);
  const fresh = new Set<string>();

  for (const group of groups) {
    // A tool's first list would otherwise be new from top to bottom.
    const undated = before.tools.includes(group.tool) ? now : 0;
    for (const { id, label } of group.models) {
      const identity = nameKey(label) && `${cliOf(id)}:${nameKey(label)}`;
      const dates = [firstSeen[identity], ...datesByName(before, identity), dateById(before, id, identity)];
      const known = dates.filter((date) => date !== undefined);
      const since = known.length ? Math.min(...known) : undated;
      models[id] = since;
      if (identity) {
        identities[id] = identity;
        firstSeen[identity] = since;
      }
      if (since > 0 && now - since < NEW_FOR_MS) fresh.add(id);
    }
  }

  const tools = [...new Set([...before.tools, ...groups.map(({ tool }) => tool)])];
  const named = Object.keys(identities).length > 0;
  return { record: named ? { tools, models, identities, firstSeen } : { tools, models }, fresh };
}

function datesByName(before: Required<ModelSeenRecord>, identity: string): number[] {
  if (!identity) return [];
  return Object.entries(before.models)
    .filter(([id]) => (before.identities[id] ?? identityFromId(id)) === identity)
    .map(([, date]) => date);
}

/** An id keeps its date unless its name moved to another version: an alias that now stands for a newer model. */
function dateById(before: Required<ModelSeenRecord>, id: string, identity: string): number | undefined {
  const earlier = before.identities[id];
  return !identity || !earlier || version(earlier) === version(identity) ? before.models[id] : undefined;
}

/** Older records hold no names, but a Claude id spells its model's out, apart from a date stamp. */
function identityFromId(id: string): string | undefined {
  const model = /^claude:claude-(.*)$/.exec(id)?.[1];
  return model && `claude:${nameKey(model.replace(/-\d{8}(?=(\[1m\])?$)/, ""))}`;
}

function nameKey(label: string): string {
  return label
    .toLowerCase()
    .replace(/(\[1m\]|\s*\(1m\)\s*)$/, "")
    .replaceAll(/[^a-z0-9]+/g, " ")
    .trim();
}

function version(identity: string): string {
  return identity.match(/\d+/g)?.join(".") ?? "";
}

function readRecord(seen: unknown): Required<ModelSeenRecord> {
  const stored = isFields(fieldsOf(seen).models) ? fieldsOf(seen) : {};
  return {
    tools: listOf(stored.tools).filter(isName),
    models: entriesOf(stored.models, isTime),
    identities: entriesOf(stored.identities, isName),
    firstSeen: entriesOf(stored.firstSeen, isTime),
  };
}

function entriesOf<Value>(stored: unknown, fits: (value: unknown) => value is Value): Record<string, Value> {
  const kept: Record<string, Value> = {};
  for (const [key, value] of Object.entries(fieldsOf(stored))) if (key && fits(value)) kept[key] = value;
  return kept;
}

function isName(value: unknown): value is string {
  return typeof value === "string" && value !== "";
}

function isTime(value: unknown): value is number {
  return typeof value === "number" && value >= 0;
}
