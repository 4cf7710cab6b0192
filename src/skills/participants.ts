import { createHash } from "node:crypto";
import type { Agents, TurnParticipant } from "../agents/index.ts";
import { isReadOnly } from "../agents/index.ts";
import type { Host } from "../base/host.ts";
import type { Skill } from "../contract/records/agents.ts";
import { cliOf } from "../rules/agents/agent-clis.ts";
import { skillsInMessage, slashNames } from "../rules/composer/skill-names.ts";
import { holdsPath } from "../rules/projects/folder-path.ts";
import type { Catalog } from "./catalog.ts";
import { GUIDES_HEADING, guideLines } from "./instruction-files.ts";
import { MENU_HEADING, menuFolders, menuLines, skillInstructions } from "./skill-menu.ts";

/** Tells a thread of the instruction files and skills that its CLI does not see, each line once. */
export function guides({ env, home }: Host, agents: Agents, catalog: Catalog): TurnParticipant {
  return {
    name: "guides",
    begin({ address, chat, cli, settings }) {
      if (!cli) return undefined;
      const heard = new Set(agents.chats.carriedContext(chat)?.memory);
      const told: string[] = [];

      function block(heading: string, lines: string[]): string {
        const unheard = lines.filter((line) => !heard.has(digestOf(line)));
        told.push(...unheard.map(digestOf));
        if (unheard.length === 0) return "";
        return `${[...(unheard.length === lines.length ? [heading] : []), ...unheard].join("\n")}\n\n`;
      }

      return {
        context() {
          const cwd = agents.folderOf(address.repoPath, chat);
          const login = agents.loginVariables(cli, settings.loginId);
          return (
            block(MENU_HEADING, menuLines(catalog.fromFolders(address.repoPath), cli)) +
            block(GUIDES_HEADING, guideLines({ cli, cwd, home, env: { ...env, ...login } }))
          );
        },
        told: () => ({ memory: told }),
      };
    },
  };
}

/** Spells out the skills that a message names with a slash. */
export function namedSkills(catalog: Catalog): TurnParticipant {
  // Most messages hold no such word, and need not have Claude asked for its list.
  const namedIn = (text: string, repoPath: string): Skill[] =>
    slashNames(text).length > 0 ? skillsInMessage(text, catalog.list(repoPath)) : [];

  return {
    name: "named-skills",
    begin: ({ address, message, cli }) => ({
      context: () => cli && skillInstructions(namedIn(message.text, address.repoPath), cli).text,
    }),
    launch({ address: { repoPath }, settings, text }) {
      // A read-only Claude is refused every file outside its folders.
      if (cliOf(settings.choiceId) !== "claude" || !isReadOnly(settings.mode)) return undefined;
      const offered = menuFolders(catalog.fromFolders(repoPath), "claude");
      const named = skillInstructions(namedIn(text, repoPath), "claude").dirs;
      // A further folder would cost the chat its kept process.
      const further = named.filter((folder) => !offered.some((held) => holdsPath(held, folder)));
      return { extraDirs: [...offered, ...further] };
    },
    refusesJoin: ({ repoPath }, { text }) => (namedIn(text, repoPath).length > 0 ? "skill" : undefined),
  };
}

function digestOf(line: string): string {
  return createHash("sha256").update(line).digest("hex").slice(0, 16);
}
