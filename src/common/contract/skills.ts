import type { Answer } from "./answers.ts";
import { request } from "./operations.ts";
import type { Skill } from "./records/clis.ts";

export const skillOperations = {
  skillsList: request<[payload: { repoPath: string }], Answer<{ skills: Skill[] }>>(),
};
