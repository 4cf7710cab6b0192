/** What a turn is told about skills: those that its CLI can't see, and those that the message names. */
import { basename, dirname, sep } from "node:path";
import type { AgentCli, Skill } from "../../common/contract/records/clis.ts";
import { isNative, ownerLabel, skillFile, withArticle } from "../../common/rules/composer/skill-names.ts";
import { SKILL_FILE } from "./skill-folders.ts";

export const MENU_HEADING = "=== SKILLS FROM YOUR OTHER AGENTS ===";

const MENU_MAX_CHARS = 12_000;
const MENU_GROUP_MIN = 3;
const MAX_NAMED = 5;

const MENU_HOW =
  "• Skills of your other agents or of Tamsel, one line each. They are not in any skill list or tool of yours: when a task matches one, run tamsel-skills show <name> first and follow what it prints (paths inside are relative to the folder it gives). The user's words and your own instructions win over a skill.";
/**
 * Names files and not the command. Told only of the command, Claude asks its own Skill tool and gives up, and
 * in Planner an agent without a shell can't run it.
 */
const MENU_HOW_BY_FILE =
  "• Skills of your other agents or of Tamsel, one line each with its file. They are not in any skill tool of yours: when a task matches one, read its file with your Read tool first and follow it (paths inside are relative to its folder). The user's words and your own instructions win over a skill.";

/**
 * How to load a skill, then the skills. Descriptions give way before any skill does. With `byFile` each comes with its
 * file, and otherwise with the command that prints it.
 */
export function menuLines(catalog: readonly Skill[], cli: AgentCli, byFile = cli === "claude"): string[] {
  const skills = menuSkills(catalog, cli);
  if (skills.length === 0) return [];
  const attempts = [cli === "claude" ? 400 : 120, 90, 0].map((length) =>
    skillLines(skills, length, byFile && cli),
  );
  const lines =
    attempts.find((each) => each.join("\n").length <= MENU_MAX_CHARS) ?? cutShort(attempts.at(-1)!);
  return [byFile ? MENU_HOW_BY_FILE : MENU_HOW, ...lines];
}

/** The folders that hold the menu's files. A folder of skills counts once. */
export function menuFolders(catalog: readonly Skill[], cli: AgentCli): string[] {
  const files = menuSkills(catalog, cli).map((skill) => skillFile(skill, cli));
  return [...new Set(files.map((file) => dirname(basename(file) === SKILL_FILE ? dirname(file) : file)))];
}

/** The text to put right before the user's words, and the folders of the files that it points at. */
export function skillInstructions(named: readonly Skill[], cli: AgentCli): { text: string; dirs: string[] } {
  const lines: string[] = [];
  const dirs = new Set<string>();
  for (const skill of named.slice(0, MAX_NAMED)) {
    const { name, sources } = skill;
    const file = skillFile(skill, cli);
    const isOwn = isNative(skill, cli);
    if (isOwn && cli === "claude")
      lines.push(
        `- /${name}: run it now with your Skill tool (skill "${name}"). The rest of the message is its input.`,
      );
    else if (file) {
      const origin = isOwn ? "your own" : withArticle(ownerLabel(sources[0]!));
      lines.push(
        `- /${name} (${origin} skill): read ${file} now and follow it for this message. Paths inside it are relative to ${dirname(file)}.`,
      );
      dirs.add(dirname(file));
    }
  }
  const lead = `The user picked ${lines.length > 1 ? "skills" : "a skill"} for this message by typing its name after a slash:`;
  return { text: lines.length > 0 ? `${lead}\n${lines.join("\n")}\n\n` : "", dirs: [...dirs] };
}

function menuSkills(catalog: readonly Skill[], cli: AgentCli): Skill[] {
  return catalog.filter((skill) => {
    const file = skillFile(skill, cli);
    // Codex's system skills are written for its own tools.
    const isCodexOnly = file === skill.paths.codex && file.includes(`${sep}skills${sep}.system${sep}`);
    return file && !isNative(skill, cli) && !isCodexOnly;
  });
}

function skillLines(skills: Skill[], descriptionLength: number, filesFor: AgentCli | false): string[] {
  const pluginOf = ({ name }: Skill) => (filesFor ? "" : name.slice(0, Math.max(name.indexOf(":"), 0)));
  const plugins = Map.groupBy(skills, pluginOf);
  return skills.flatMap((skill) => {
    const plugin = pluginOf(skill);
    const group = plugins.get(plugin)!;
    if (plugin && group.length >= MENU_GROUP_MIN) return group[0] === skill ? groupLine(plugin, group) : [];
    const description = descriptionLength > 0 ? clipped(skill.description, descriptionLength) : "";
    const file = filesFor ? ` File: ${skillFile(skill, filesFor)}` : "";
    return `• Skill ${skill.name}${description && `: ${description}`}${file}`;
  });
}

function groupLine(plugin: string, skills: Skill[]): string {
  const names = skills.map(({ name }) => name.slice(plugin.length + 1)).join(", ");
  return `• Skill group ${plugin} (${skills.length} skills): ${names}. tamsel-skills list ${plugin}: shows what each does; load one with tamsel-skills show ${plugin}:<name>.`;
}

function clipped(text: string, length: number): string {
  return text.length > length ? `${text.slice(0, length - 3).trimEnd()}...` : text;
}

function cutShort(lines: string[]): string[] {
  let used = 0;
  const kept = lines.filter((line) => {
    used += line.length + 1;
    return used <= MENU_MAX_CHARS;
  });
  const rest = lines.length - kept.length;
  return [...kept, `• ${rest} more skills are not listed here. tamsel-skills list shows them all.`];
}
