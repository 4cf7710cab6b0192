/** Reading what a request sends. A value of the wrong form is refused with a list of what is wrong. */
import { isFields } from "../../../../common/rules/loose-json.ts";
import { HttpError, type ValueError } from "./http-error.ts";

/** How a field of a body is read. An optional one may be null, and one with a default may be left out. */
export interface FieldRule {
  /**
   * For "list" only the array itself is checked, not what is in it.
   */
  type: "text" | "bool" | "list";
  required?: boolean;
  optional?: boolean;
  default?: unknown;
}

/**
 * Compared in lower case and trimmed, so a JSON `true`, the number 1 and " Yes " all count as
 * true.
 */
const TRUE = ["1", "on", "t", "true", "y", "yes"];
const FALSE = ["0", "off", "f", "false", "n", "no"];

const refusal = (type: string, loc: string[], msg: string) => new HttpError(422, [{ type, loc, msg }]);

/**
 * Reads only the fields that `rules` names and drops others. The result has a value for each rule.
 */
export function readBody(body: unknown, rules: Record<string, FieldRule>): Record<string, unknown> {
  if (body === undefined || body === null) throw refusal("missing", ["body"], "Field required");
  if (!isFields(body)) {
    const msg = "Input should be a valid dictionary or object to extract fields from";
    throw refusal("model_attributes_type", ["body"], msg);
  }
  const errors: ValueError[] = [];
  const values = Object.entries(rules).map(([name, rule]) => {
    // Errors are gathered rather than thrown at once, so a body that lacks two required fields is
    // answered with both.
    try {
      return [name, readField(body[name], rule, ["body", name])];
    } catch (error) {
      if (!(error instanceof HttpError) || typeof error.detail === "string") throw error;
      errors.push(...error.detail);
      // Only fills the place: with an error noted, the values are never returned.
      return [name, null];
    }
  });
  if (errors.length > 0) throw new HttpError(422, errors);
  return Object.fromEntries(values);
}

function readField(value: unknown, rule: FieldRule, loc: string[]): unknown {
  // Only a field that is left out gets the default. A null is a sent value, and is refused unless
  // the rule is optional.
  if (value === undefined) {
    if (rule.required) throw refusal("missing", loc, "Field required");
    return rule.default ?? null;
  }
  if (value === null && rule.optional) return null;
  if (rule.type === "bool") return toBool(value, loc);
  if (rule.type === "text" && typeof value !== "string")
    throw refusal("string_type", loc, "Input should be a valid string");
  if (rule.type === "list" && !Array.isArray(value))
    throw refusal("list_type", loc, "Input should be a valid list");
  return value;
}

function toBool(value: unknown, loc: string[]): boolean {
  // Null, lists and objects become "", which is in neither list and so is refused.
  const word = ["string", "number", "boolean"].includes(typeof value)
    ? String(value).trim().toLowerCase()
    : "";
  if (TRUE.includes(word)) return true;
  if (FALSE.includes(word)) return false;
  throw refusal("bool_parsing", loc, "Input should be a valid boolean, unable to interpret input");
}

export function toInt(value: string, loc: string[]): number {
  // Takes " 12 " and "+5", but neither "1.5" nor "1e3" nor an empty value.
  if (/^[+-]?\d+$/.test(value.trim())) return Number(value);
  throw refusal("int_parsing", loc, "Input should be a valid integer, unable to parse string as an integer");
}

/** A query's value. When its name comes twice, the last counts. */
export function queryValue(query: URLSearchParams, name: string): string | undefined {
  return query.getAll(name).at(-1);
}

/**
 * The fallback is for a missing name only: "?days=" sends an empty value and is refused.
 */
export function queryInt(query: URLSearchParams, name: string, fallback: number): number {
  const value = queryValue(query, name);
  return value === undefined ? fallback : toInt(value, ["query", name]);
}

/**
 * A missing name means false, while an empty value is refused.
 */
export function queryBool(query: URLSearchParams, name: string): boolean {
  const value = queryValue(query, name);
  return value !== undefined && toBool(value, ["query", name]);
}
