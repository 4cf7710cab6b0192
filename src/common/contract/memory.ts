import type { Answer } from "./answers.ts";
import { request } from "./operations.ts";
import type { ProjectMemory } from "./records/project.ts";

/** What a project's agents share. */
export const memoryOperations = {
  readMemory: request<[payload: { repoPath: string }], Answer<ProjectMemory>>(),
  /** Without a branch the project's own notes are changed. A list's lines are added; only those in `removed` go. */
  writeMemory: request<
    [payload: { repoPath: string; branchSlug?: string; updates: MemoryUpdates; removed?: MemoryUpdates }],
    Answer<ProjectMemory>
  >(),
  graduateMemory: request<[payload: { repoPath: string; branchSlug: string }], Answer<ProjectMemory>>(),
};

export interface MemoryUpdates {
  rules?: string[];
  conventions?: string[];
  traps?: string[];
  goal?: string;
  deadEnds?: string[];
}
