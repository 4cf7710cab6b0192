/** Writes settings for Codex that hold for one process. */
import { type Fields, isFields, listOf } from "../../../common/rules/loose-json.ts";

/** Words for one table of the settings, laid over the user's. A name that stands in a table may hold dots. */
export function overrideOf(table: string, entries: Fields): string[] {
  return Object.keys(entries).length > 0 ? ["-c", `${table}=${tomlOf(entries)}`] : [];
}

/** On one line. JSON's escapes are those of a TOML string. */
function tomlOf(value: unknown): string {
  if (Array.isArray(value)) return `[${listOf(value).map(tomlOf).join(",")}]`;
  if (!isFields(value)) return JSON.stringify(value);
  const entries = Object.entries(value).map(([name, entry]) => `${JSON.stringify(name)}=${tomlOf(entry)}`);
  return `{${entries.join(",")}}`;
}
