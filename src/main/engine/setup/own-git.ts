import type { Environment } from "../../base/system.ts";
import type { AgentSettings } from "../agent-options.ts";
import { accessOf } from "./turn-argv.ts";

/**
 * For the git that a CLI itself starts to learn about its folder. In a partial clone that fetches what it lacks, and a
 * copied folder may pose as one and name the program for it.
 */
export async function ownGitEnv(settings: AgentSettings): Promise<Environment> {
  const { planning, full } = accessOf(settings);
  if (full) return {};
  // With a yes an agent at Ask may fetch.
  const mayFetch = !planning && !(await settings.shellLooks?.fetchesItsOwnWay(settings.cwd));
  return mayFetch ? {} : { GIT_ALLOW_PROTOCOL: "" };
}
