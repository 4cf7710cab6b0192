/** All of the domain that the start doesn't need. */

import type { Backend } from "../backend/index.ts";
import type { Host } from "../base/host.ts";
import type { Projects } from "../projects/index.ts";
import { type ChatMemoryNeeds, createChatMemory } from "./chat-memory.ts";
import { createProjectMemories } from "./project-memory.ts";
import { branchGoal, graduateBranch, readNotes, writeNotes } from "./shared-notes.ts";
import { type AgentSession, openSessionMemory } from "./terminal-memory.ts";

export interface MemoryNeeds extends ChatMemoryNeeds {
  projects: Pick<Projects, "git">;
  backend: Pick<Backend, "backendRequest">;
}

export type MemoryService = ReturnType<typeof createMemoryService>;

export function createMemoryService(host: Host, needs: MemoryNeeds) {
  const { turns, projects, backend } = needs;
  const { git } = projects;
  const memories = createProjectMemories(host, { git, request: backend.backendRequest });
  return {
    ...createChatMemory(host, needs, memories),
    readNotes,
    writeNotes,
    graduateBranch,
    branchGoal,
    reviewContext: memories.reviewContext,
    answerSearch: memories.answerSearch,
    openSession: (session: AgentSession) => openSessionMemory(host, { turns, git, memories }, session),
  };
}
