/** Reads the settings that Codex keeps for a login, and writes overrides that hold for one process. */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { type Fields, isFields, listOf } from "../../../common/rules/loose-json.ts";
import { codexHome } from "../../base/cli-logs/session-logs.ts";
import type { Environment } from "../../base/system.ts";

/** Undefined when they can't be read. */
export async function readCodexConfig(env: Environment, home: string): Promise<Fields | undefined> {
  const { parse } = await import("smol-toml");
  try {
    return parse(readFileSync(join(codexHome(env, home), "config.toml"), "utf8"));
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === "ENOENT" ? {} : undefined;
  }
}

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
