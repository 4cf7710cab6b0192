/** Reading what another program wrote, where any field may be missing or of another type. None of these throws. */

export type Fields = Readonly<Record<string, unknown>>;

export function isFields(value: unknown): value is Fields {
  return typeof value === "object" && value !== null && !Array.isArray(value);
}

export function fieldsOf(value: unknown): Fields {
  return isFields(value) ? value : {};
}

export function listOf(value: unknown): readonly unknown[] {
  return Array.isArray(value) ? value : [];
}

/** The entries of a list that are records. */
export function recordsOf(value: unknown): Fields[] {
  return listOf(value).filter(isFields);
}

/** Empty for a missing value; a record or a list reads as its JSON. */
export function textOf(value: unknown): string {
  if (value === undefined || value === null) return "";
  return typeof value === "object" ? jsonOf(value) : String(value);
}

/** 0 for anything but a finite number. */
export function numberOf(value: unknown): number {
  return typeof value === "number" && Number.isFinite(value) ? value : 0;
}

/** Empty for a value that can't be written. */
export function jsonOf(value: unknown, indent?: number): string {
  try {
    return JSON.stringify(value, null, indent) ?? "";
  } catch {
    return "";
  }
}

/** Undefined for a text that is no JSON. */
export function parseJson(text: string): unknown {
  try {
    return parseJsonFile(text);
  } catch {
    return undefined;
  }
}

/** Throws for a text that is no JSON. Some editors put a byte order mark before it, which `JSON.parse` refuses. */
export function parseJsonFile(text: string): unknown {
  return JSON.parse(text.startsWith("\uFEFF") ? text.slice(1) : text);
}

/** A program's answer, before which the user's shell may have printed anything, with or without a line's end. */
export function jsonAfterBanner(output: string): Fields | undefined {
  for (const { index } of output.matchAll(/\{.*/g)) {
    const answer = parseJson(output.slice(index));
    if (isFields(answer)) return answer;
  }
  return undefined;
}

const MAX_DEPTH = 100;

/**
 * JSON is read at any depth, but writing it or handing it to a page recurses, and fails at some thousand levels.
 * Returns the value itself, or a copy with null in the place of what lies deeper than any real data does.
 */
export function withinDepth<Value>(value: Value): Value {
  return isDeeperThan(MAX_DEPTH, value) ? (cutAt(MAX_DEPTH, value) as Value) : value;
}

function isDeeperThan(levels: number, value: unknown): boolean {
  if (typeof value !== "object" || value === null) return false;
  if (levels === 0) return true;
  if (Array.isArray(value)) return value.some((entry) => isDeeperThan(levels - 1, entry));
  for (const name in value) if (isDeeperThan(levels - 1, (value as Fields)[name])) return true;
  return false;
}

function cutAt(levels: number, value: unknown): unknown {
  if (typeof value !== "object" || value === null) return value;
  if (levels === 0) return null;
  if (Array.isArray(value)) return value.map((entry) => cutAt(levels - 1, entry));
  return Object.fromEntries(Object.entries(value).map(([name, entry]) => [name, cutAt(levels - 1, entry)]));
}
