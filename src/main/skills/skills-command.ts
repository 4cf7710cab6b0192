/** What `tamsel-skills` prints. It changes nothing. */
import { readFileSync } from "node:fs";
import { dirname } from "node:path";
import type { Skill } from "../../common/contract/records/clis.ts";
import { ownersOf, ownPart, skillFile } from "../../common/rules/composer/skill-names.ts";
import { codeOf } from "../base/files/whole-file.ts";

const LIST_LIMIT = 200;
const SUGGEST_LIMIT = 5;
const MAX_SKILL_CHARS = 200_000;
const SEE_ALL = "Run tamsel-skills list to see them all.";

const USAGE = `tamsel-skills: load a skill from any of your agents.

  tamsel-skills show <name>     print the skill to follow, and its folder
  tamsel-skills list [words]    list every skill, or those matching the words`;

export interface Printed {
  ok: boolean;
  text: string;
}

export function runSkillsCommand([verb = "help", ...rest]: string[], catalog: () => Skill[]): Printed {
  const words = rest.join(" ").trim();
  if (["help", "--help", "-h"].includes(verb)) return { ok: true, text: USAGE };
  if (["list", "search"].includes(verb)) return { ok: true, text: listing(catalog(), words) };
  if (["show", "load", "read"].includes(verb)) return show(catalog(), words);
  return { ok: false, text: `tamsel-skills: unknown command "${verb}".\n${USAGE}` };
}

function listing(catalog: Skill[], words: string): string {
  const matches = search(catalog, words.toLowerCase());
  if (matches.length === 0) return `No skill matches. ${SEE_ALL}`;
  const lines = matches
    .slice(0, LIST_LIMIT)
    .map((skill) => `${skill.name} (${ownersOf(skill)}): ${skill.description}`);
  if (matches.length > LIST_LIMIT)
    lines.push(`... and ${matches.length - LIST_LIMIT} more. Add words to narrow it.`);
  else if (matches.length < catalog.length) lines.push(`${matches.length} of ${catalog.length} skills.`);
  return lines.join("\n");
}

function search(catalog: Skill[], words: string): Skill[] {
  if (/^[a-z\d][\w.-]*:$/.test(words))
    return catalog.filter(({ name }) => name.toLowerCase().startsWith(words));
  const pieces = piecesOf(words);
  const countIn = (text: string) => pieces.filter((piece) => text.toLowerCase().includes(piece)).length;
  return catalog
    .filter(({ name, description }) => countIn(`${name} ${description}`) === pieces.length)
    .sort((one, other) => countIn(other.name) - countIn(one.name));
}

function show(catalog: Skill[], typed: string): Printed {
  if (!typed)
    return { ok: false, text: "tamsel-skills show: name the skill, for example tamsel-skills show grill-me" };
  // Codex writes a dollar sign before a skill.
  const wanted = typed.replace(/^[/$]/, "");
  const skill = findSkill(catalog, wanted);
  if (!skill)
    return { ok: false, text: `No skill is called ${typed}.${closeNames(catalog, wanted)} ${SEE_ALL}` };

  const file = skillFile(skill);
  let text: string;
  try {
    text = readFileSync(file, "utf8");
  } catch (error) {
    return {
      ok: false,
      text: `The skill ${skill.name} was listed at ${file}, but that file cannot be read now (${codeOf(error)}). It may have been removed.`,
    };
  }
  const lines = [
    `Skill ${skill.name}, from ${ownersOf(skill)}.`,
    `File: ${file}`,
    `Folder: ${dirname(file)}. Paths inside this skill are relative to this folder.`,
    "Follow it for the task at hand. Where it conflicts with the user's words or your own instructions, those win.",
    "",
    text.slice(0, MAX_SKILL_CHARS),
  ];
  if (text.length > MAX_SKILL_CHARS)
    lines.push(`[Cut at ${MAX_SKILL_CHARS} characters. Read the file for the rest.]`);
  return { ok: true, text: lines.join("\n") };
}

/** A name that could mean two skills means none. */
function findSkill(catalog: Skill[], wanted: string): Skill | undefined {
  const lower = wanted.toLowerCase();
  return [
    catalog.filter(({ name }) => name === wanted),
    catalog.filter(({ name }) => name.toLowerCase() === lower),
    catalog.filter(({ name }) => ownPart(name).toLowerCase() === lower),
  ].find((matches) => matches.length === 1)?.[0];
}

function closeNames(catalog: Skill[], wanted: string): string {
  const lower = wanted.toLowerCase();
  const pieces = [lower, ...piecesOf(lower).filter((piece) => piece.length > 2)];
  const names = catalog
    .map(({ name }) => name)
    .filter((name) => pieces.some((piece) => name.toLowerCase().includes(piece)));
  return names.length > 0 ? ` Close names: ${names.slice(0, SUGGEST_LIMIT).join(", ")}.` : "";
}

function piecesOf(words: string): string[] {
  return words.split(/[\s/:_-]+/).filter(Boolean);
}
