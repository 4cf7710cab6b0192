import type { Answer } from "./answers.ts";
import { request } from "./operations.ts";
import type { AgentUsageSummary, LoginUsage, SignedInLogin, UsageLogin } from "./records/usage.ts";

export const usageOperations = {
  /** Without a login: everyone's. */
  usageSummary: request<
    [payload: { repoPaths: string[]; login?: UsageLogin | null }],
    Answer<{ summary: AgentUsageSummary; logins: SignedInLogin[] }>
  >(),
  usageWindows: request<[payload: { force?: boolean }], Answer<{ accounts: LoginUsage[]; at: number }>>(),
};
