/** Finds the skills and commands that lie on disk. Whatever can't be read is passed over. */
import { basename, join } from "node:path";
import type { SkillSource } from "../../common/contract/records/clis.ts";
import { ownPart, SKILL_NAME } from "../../common/rules/composer/skill-names.ts";
import { fieldsOf, parseJson, textOf } from "../../common/rules/loose-json.ts";
import { entriesIn } from "../base/files/folder-entries.ts";
import { readSmallFile } from "../base/files/small-file.ts";
import { parseFrontMatter, shortDescription } from "./skill-text.ts";

export const SKILL_FILE = "SKILL.md";
/** Where the build puts the app's own plugins, among its resources. */
export const OWN_PLUGINS_FOLDER = "agent-skills";

const OWN_PLUGINS = ["tamsel-formats"];

export interface FoundSkill {
  name: string;
  description: string;
  path: string;
}

export type FoundSkills = Record<SkillSource, FoundSkill[]>;

interface SkillPlaces {
  home: string;
  /** Empty when there is no project. */
  repoPath: string;
  resourcesPath: string;
}

export function findSkills({ home, repoPath, resourcesPath }: SkillPlaces): FoundSkills {
  const project = repoPath ? [repoPath] : [];
  const codexFolders = [join(home, ".codex"), ...[home, ...project].map((root) => join(root, ".agents"))];
  return {
    claude: [
      ...usersClaudeSkills(join(home, ".claude")),
      ...project.flatMap((root) => skillsAndCommands(join(root, ".claude"))),
    ],
    codex: codexFolders.flatMap((folder) => skillsIn(join(folder, "skills"))),
    tamsel: OWN_PLUGINS.flatMap((name) => pluginSkills(join(resourcesPath, OWN_PLUGINS_FOLDER, name))),
  };
}

function usersClaudeSkills(folder: string): FoundSkill[] {
  const installed = fieldsOf(readJson(join(folder, "plugins", "installed_plugins.json")).plugins);
  return [
    ...skillsIn(join(folder, "skills")).filter(({ name }) => name !== "synced"),
    ...commandsIn(join(folder, "commands")),
    ...foldersIn(join(folder, "skills", "synced")).flatMap((account) => skillsIn(account)),
    ...foldersIn(join(folder, "plugins", "synced"))
      .flatMap(foldersIn)
      .flatMap((plugin) => pluginSkills(plugin)),
    ...Object.entries(installed).flatMap(([id, records]) => {
      const path = textOf(fieldsOf([records].flat()[0]).installPath);
      return path ? pluginSkills(path, id.split("@")[0]) : [];
    }),
  ];
}

function pluginSkills(folder: string, fallbackName = basename(folder)): FoundSkill[] {
  const name = textOf(readJson(join(folder, ".claude-plugin", "plugin.json")).name).trim() || fallbackName;
  return skillsAndCommands(folder).map((skill) => ({ ...skill, name: `${name}:${skill.name}` }));
}

function skillsAndCommands(folder: string): FoundSkill[] {
  return [...skillsIn(join(folder, "skills")), ...commandsIn(join(folder, "commands"))];
}

function skillsIn(folder: string): FoundSkill[] {
  return [...foldersIn(join(folder, ".system")), ...foldersIn(folder)].flatMap((own) => {
    const skill = readSkill(join(own, SKILL_FILE), basename(own));
    return skill?.description ? { ...skill, name: ownPart(skill.name) } : [];
  });
}

/** A command is typed by its file's name, whatever the file calls itself. */
function commandsIn(folder: string): FoundSkill[] {
  return entriesIn(folder).flatMap(({ name: file }) => {
    const name = basename(file, ".md");
    const command = name !== file && SKILL_NAME.test(name) && readSkill(join(folder, file), name);
    return command ? { ...command, name } : [];
  });
}

function readSkill(path: string, fallbackName: string): FoundSkill | null {
  const text = readSmallFile(path);
  if (text === null) return null;
  const fields = parseFrontMatter(text);
  const name = (fields.get("name") || fallbackName).trim();
  return SKILL_NAME.test(name)
    ? { name, description: shortDescription(fields.get("description") ?? ""), path }
    : null;
}

function foldersIn(folder: string): string[] {
  return entriesIn(folder)
    .filter((entry) => !entry.name.startsWith(".") && (entry.isDirectory() || entry.isSymbolicLink()))
    .map(({ name }) => join(folder, name));
}

function readJson(path: string) {
  return fieldsOf(parseJson(readSmallFile(path) ?? ""));
}
