/** One row for each name, however many agents have a skill of that name. */
import { sep } from "node:path";
import type { Skill, SkillSource } from "../../common/contract/records/clis.ts";
import { CLAUDE_BUILTINS } from "../../common/rules/clis/claude-commands.ts";
import type { FoundSkill, FoundSkills } from "./skill-folders.ts";
import { shortDescription } from "./skill-text.ts";

export type ClaudeCommand = Pick<Skill, "name" | "description">;

/** Typing one of these runs the app's own command, so a skill of that name could never be reached. */
const APP_COMMANDS = new Set(
  "build planner model models theme concise research gojo ubuntu tamsel context".split(" "),
);

/** Claude's own list, when there is one, decides which of its skills exist: a plugin that is off still has files. */
export function buildCatalog(found: FoundSkills, claudeList: ClaudeCommand[] | null = null): Skill[] {
  const rows = new Map<string, Skill>();
  function add(source: SkillSource, { name, description, path }: FoundSkill): void {
    if (!name || APP_COMMANDS.has(name.toLowerCase())) return;
    const row = rows.get(name) ?? { name, description, sources: [], paths: {}, native: [] };
    rows.set(name, row);
    row.description ||= description;
    if (path) row.paths[source] ??= path;
    if (row.sources.includes(source)) return;
    row.sources.push(source);
    if (source !== "tamsel") row.native.push(source);
  }

  for (const skill of claudeList ? listedSkills(claudeList, found.claude) : found.claude)
    add("claude", skill);
  for (const skill of found.codex) add("codex", skill);
  for (const { sources, paths, native } of rows.values())
    if (sources.includes("claude") || paths.codex?.includes(`${sep}.agents${sep}skills${sep}`))
      native.push("grok");
  for (const skill of found.tamsel) add("tamsel", skill);
  return [...rows.values()].sort((one, other) => one.name.localeCompare(other.name));
}

function listedSkills(list: ClaudeCommand[], files: FoundSkill[]): FoundSkill[] {
  const paths = new Map(files.map(({ name, path }) => [name, path]));
  return list
    .filter(({ name }) => !CLAUDE_BUILTINS.has(name) && !name.startsWith("_"))
    .map(({ name, description }) => ({
      name,
      description: shortDescription(description),
      path: paths.get(name) ?? "",
    }));
}
