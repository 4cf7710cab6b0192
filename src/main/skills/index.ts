/** The skills and instruction files of all the user's agents, made known to whichever agent a chat has. */

import { zpAgent } from "../../common/contract/agents.ts";
import { textOf } from "../../common/rules/loose-json.ts";
import type { Domain } from "../base/domain.ts";
import type { Host } from "../base/host.ts";
import type { Environment } from "../base/system.ts";
import type { AgentCommand } from "../tools/index.ts";
import type { TurnParticipant } from "../turns/index.ts";
import { createCatalog } from "./catalog.ts";
import { fetchClaudeCommands } from "./claude-list.ts";
import { type GuidePlace, type InstructionText, instructionTexts } from "./instruction-files.ts";
import { guides, namedSkills, type SkillsNeeds } from "./participants.ts";
import { findSkills } from "./skill-folders.ts";

export type { InstructionText };

export interface Skills extends Domain {
  /** The rules that an agent in the folder has to follow, for a run of that CLI which doesn't load them. */
  instructionTexts(place: Pick<GuidePlace, "cli" | "cwd"> & { login: Environment }): InstructionText[];
  readonly command: AgentCommand;
  readonly participants: Record<"guides" | "namedSkills", TurnParticipant>;
}

export function createSkills(host: Host, needs: SkillsNeeds): Skills {
  const { clis, turns } = needs;
  const { home, clock, desktop } = host;
  const quitting = new AbortController();
  const catalog = createCatalog({
    clock,
    readFolders: (repoPath) => findSkills({ home, repoPath, resourcesPath: desktop.app.resourcesPath }),
    mayAskClaude: (repoPath) => !repoPath || turns.mayAskClaude(repoPath),
    askClaude: (repoPath) => fetchClaudeCommands(clis.shell, repoPath || home, quitting.signal),
  });

  return {
    instructionTexts: ({ login, ...place }) =>
      instructionTexts({ ...place, home, env: { ...host.env, ...login } }),
    command: {
      name: "tamsel-skills",
      reads: () => true,
      wrapperComment: [
        "Written by Tamsel. Lets an agent load a skill from any of the user's",
        "agents. Read-only.",
      ],
    },
    participants: { guides: guides(host, needs, catalog), namedSkills: namedSkills(host, needs, catalog) },
    operations: (registry) =>
      registry.handle(zpAgent.members.skillsList, (_, { repoPath }) => ({
        ok: true,
        skills: catalog.list(textOf(repoPath)),
      })),
    quitSteps: { release: { "Claude's list": () => quitting.abort() } },
  };
}
