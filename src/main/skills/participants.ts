import { createHash } from "node:crypto";
import { join } from "node:path";
import type { AgentCli, Skill } from "../../common/contract/records/clis.ts";
import { cliOf, plansWithShell } from "../../common/rules/clis/agent-clis.ts";
import { skillsInMessage, slashNames } from "../../common/rules/composer/skill-names.ts";
import { holdsPath } from "../../common/rules/projects/folder-path.ts";
import type { Host } from "../base/host.ts";
import type { Environment } from "../base/system.ts";
import type { Chats } from "../chats/index.ts";
import { type Clis, isReadOnly } from "../clis/index.ts";
import type { Turn, TurnParticipant, Turns } from "../turns/index.ts";
import type { Catalog } from "./catalog.ts";
import { GUIDES_HEADING, guideLines } from "./instruction-files.ts";
import { MENU_HEADING, menuFolders, menuLines, skillInstructions } from "./skill-menu.ts";

/** An added login has a folder of its own, so its CLI sees none of the skills in the user's. */
function skillsOnLogin(skills: Skill[], cli: AgentCli, login: Environment, home: string): Skill[] {
  if (Object.keys(login).length === 0) return skills;
  const usersFolder = join(home, `.${cli}`);
  return skills.map((skill) => {
    const path = cli === "claude" || cli === "codex" ? skill.paths[cli] : undefined;
    if (!path || !holdsPath(usersFolder, path)) return skill;
    return { ...skill, native: skill.native.filter((each) => each !== cli) };
  });
}

/** Where Claude and Codex are started without the project's own settings, they have none of the skills beside them. */
function skillsWithin(
  { withoutProject }: Turn["settings"],
  skills: Skill[],
  cli: AgentCli,
  repoPath: string,
): Skill[] {
  if (!withoutProject || (cli !== "claude" && cli !== "codex")) return skills;
  return skills.map((skill) =>
    skill.paths[cli] && holdsPath(repoPath, skill.paths[cli])
      ? { ...skill, native: skill.native.filter((each) => each !== cli) }
      : skill,
  );
}

export interface SkillsNeeds {
  chats: Chats;
  clis: Clis;
  turns: Turns;
}

/** Tells a thread of the instruction files and skills that its CLI does not see, each line once. */
export function guides({ env, home }: Host, { clis, turns }: SkillsNeeds, catalog: Catalog): TurnParticipant {
  return {
    name: "guides",
    begin({ address, chat, cli, settings, knows }) {
      if (!cli) return undefined;
      const heard = new Set(knows.told.guides);
      const told: string[] = [];

      function block(heading: string, lines: string[]): string {
        const unheard = lines.filter((line) => !heard.has(digestOf(line)));
        told.push(...unheard.map(digestOf));
        if (unheard.length === 0) return "";
        return `${[...(unheard.length === lines.length ? [heading] : []), ...unheard].join("\n")}\n\n`;
      }

      return {
        brief() {
          const cwd = turns.folderOf(address.repoPath, chat);
          const login = clis.logins.envFor(cli, settings.loginId);
          const { repoPath } = address;
          const seen = skillsOnLogin(catalog.fromFolders(repoPath), cli, login, home);
          const skills = skillsWithin(settings, seen, cli, repoPath);
          const byFile = cli === "claude" || (isReadOnly(settings.mode) && !plansWithShell(cli));
          return (
            block(MENU_HEADING, menuLines(skills, cli, byFile)) +
            block(GUIDES_HEADING, guideLines({ cli, cwd, home, env: { ...env, ...login } }))
          );
        },
        told: () => [...heard, ...told],
      };
    },
  };
}

/** Spells out the skills that a message names with a slash. */
export function namedSkills({ home }: Host, { clis, turns }: SkillsNeeds, catalog: Catalog): TurnParticipant {
  // Most messages hold no such word, and need not have Claude asked for its list.
  const namedIn = (text: string, repoPath: string): Skill[] =>
    slashNames(text).length > 0 ? skillsInMessage(text, catalog.list(repoPath)) : [];

  return {
    name: "named-skills",
    begin: ({ address, message, cli, settings }) => ({
      brief() {
        const named = cli ? namedIn(message.text, address.repoPath) : [];
        if (!cli || named.length === 0) return undefined;
        const login = clis.logins.envFor(cli, settings.loginId);
        const seen = skillsOnLogin(named, cli, login, home);
        return skillInstructions(skillsWithin(settings, seen, cli, address.repoPath), cli).text;
      },
    }),
    launch({ address: { repoPath }, chat, settings, text }) {
      const cli = cliOf(settings.choiceId);
      // A Planner of OpenCode's is refused files outside its folders, so it is opened what a message points at.
      if (cli !== "opencode" || !isReadOnly(settings.mode)) return undefined;
      const login = clis.logins.envFor(cli, settings.loginId);
      const seen = (skills: Skill[]) => skillsOnLogin(skills, cli, login, home);
      const offered = menuFolders(seen(catalog.fromFolders(repoPath)), cli);
      const named = skillInstructions(seen(namedIn(text, repoPath)), cli).dirs;
      // A further folder would cost the chat its kept process.
      const open = [turns.folderOf(repoPath, chat), ...offered];
      const further = named.filter((folder) => !open.some((held) => holdsPath(held, folder)));
      return { extraDirs: [...offered, ...further] };
    },
    refusesJoin: ({ repoPath }, { text }) => (namedIn(text, repoPath).length > 0 ? "skill" : undefined),
  };
}

function digestOf(line: string): string {
  return createHash("sha256").update(line).digest("hex").slice(0, 16);
}
