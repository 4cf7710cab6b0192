import { createHash } from "node:crypto";
import { join } from "node:path";
import type { Skill } from "../../common/contract/records/clis.ts";
import { cliOf, plansWithShell } from "../../common/rules/clis/agent-clis.ts";
import { skillsInMessage, slashNames } from "../../common/rules/composer/skill-names.ts";
import { holdsPath } from "../../common/rules/projects/folder-path.ts";
import type { Host } from "../base/host.ts";
import { type Clis, isReadOnly } from "../clis/index.ts";
import type { Turn, TurnParticipant, Turns } from "../turns/index.ts";
import type { Catalog } from "./catalog.ts";
import { GUIDES_HEADING, guideLines } from "./instruction-files.ts";
import { MENU_HEADING, menuFolders, menuLines, skillInstructions } from "./skill-menu.ts";

/** The skills, with `native` only where the turn's CLI really has them by itself. */
function skillsSeen(skills: Skill[], { cli, address, settings }: Turn, clis: Clis, home: string): Skill[] {
  if (cli !== "claude" && cli !== "codex") return skills;
  const isAddedLogin = Object.keys(clis.logins.envFor(cli, settings.loginId)).length > 0;
  const unseen = [
    // An added login has a folder of its own.
    ...(isAddedLogin ? [join(home, `.${cli}`)] : []),
    // An agent that starts without the project's own settings has none of the skills beside them.
    ...(settings.withoutProject ? [address.repoPath] : []),
  ];
  return skills.map((skill) => {
    const path = skill.paths[cli];
    const isSeen = !path || !unseen.some((folder) => holdsPath(folder, path));
    return isSeen ? skill : { ...skill, native: skill.native.filter((each) => each !== cli) };
  });
}

export interface SkillsNeeds {
  clis: Clis;
  turns: Turns;
}

/** Tells a thread of the instruction files and skills that its CLI does not see, each line once. */
export function guides({ env, home }: Host, { clis, turns }: SkillsNeeds, catalog: Catalog): TurnParticipant {
  return {
    name: "guides",
    begin(turn) {
      const { address, chat, cli, settings, knows } = turn;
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
          const skills = skillsSeen(catalog.fromFolders(address.repoPath), turn, clis, home);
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
  // Most messages have no word with a slash, and then Claude isn't asked for its list.
  const namedIn = (text: string, repoPath: string): Skill[] =>
    slashNames(text).length > 0 ? skillsInMessage(text, catalog.list(repoPath)) : [];

  return {
    name: "named-skills",
    begin: (turn) => ({
      explain() {
        const { address, message, cli } = turn;
        const named = cli ? namedIn(message.text, address.repoPath) : [];
        if (!cli || named.length === 0) return undefined;
        return skillInstructions(skillsSeen(named, turn, clis, home), cli).text;
      },
    }),
    launch({ address: { repoPath }, chat, settings, text }) {
      const cli = cliOf(settings.choiceId);
      // In Planner, OpenCode reads only in folders that it is given. So those of skills are added.
      if (cli !== "opencode" || !isReadOnly(settings.mode)) return undefined;
      const offered = menuFolders(catalog.fromFolders(repoPath), cli);
      const named = skillInstructions(namedIn(text, repoPath), cli).dirs;
      // Only folders that aren't open already are added, since a new one costs the chat its kept process.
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
