/** How skills are named in a message, and who has them. */
import type { AgentCli, Skill } from "../../contract/records/clis.ts";
import { CLI_FACTS, isAgentCli } from "../clis/agent-clis.ts";

/** A command is called as its file is, which may be in any script. */
const NAME = String.raw`[\p{L}\p{N}][\p{L}\p{M}\p{N}_.:-]*`;
export const SKILL_NAME = new RegExp(`^${NAME}$`, "u");
const SLASH_NAME = new RegExp(String.raw`(?<!\S)\/(${NAME})(?!\S)`, "gu");

export interface NamedSpan {
  /** The slash. */
  start: number;
  end: number;
  name: string;
}

/** Every "/name" that stands as a word of its own, in text order. */
export function slashNames(text: string): NamedSpan[] {
  return [...text.matchAll(SLASH_NAME)].map((found) => ({
    start: found.index,
    end: found.index + found[0].length,
    name: found[1]!,
  }));
}

/** Each once, in the order of its first mention. */
export function skillsInMessage(text: string, catalog: readonly Skill[]): Skill[] {
  const names = new Set(slashNames(text).map(({ name }) => name));
  return [...names].flatMap((name) => catalog.find((skill) => skill.name === name) ?? []);
}

/** The file of a skill, from the agent's own copy if it has one. Empty for one that is built into its CLI. */
export function skillFile({ paths }: Skill, cli: AgentCli | "" = ""): string {
  return (cli === "codex" && paths.codex) || paths.claude || paths.codex || paths.tamsel || "";
}

export function isNative({ native }: Skill, cli: AgentCli | ""): boolean {
  return cli !== "" && native.includes(cli);
}

export function usableBy(skill: Skill, cli: AgentCli | ""): boolean {
  return isNative(skill, cli) || skillFile(skill) !== "";
}

export function ownerLabel(id: string): string {
  return isAgentCli(id) ? CLI_FACTS[id].label : "Tamsel";
}

export function ownersOf({ sources }: Skill): string {
  return sources.map(ownerLabel).join(", ");
}

export function withArticle(label: string): string {
  return `${/^[aeiou]/i.test(label) ? "an" : "a"} ${label}`;
}

/** A plugin's skill without the plugin's name. */
export function ownPart(name: string): string {
  return name.slice(name.lastIndexOf(":") + 1);
}
