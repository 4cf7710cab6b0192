/** For the git that a CLI itself starts to learn about its folder, which may have been copied with its settings. */
import type { Environment } from "../../base/system.ts";
import type { AgentSettings } from "../agent-options.ts";
import { accessOf } from "./turn-argv.ts";
import type { TurnSetup } from "./turn-setup.ts";

/** A partial clone fetches what it lacks, and may name the program for it. */
export async function ownGitEnv(settings: AgentSettings): Promise<Environment> {
  const { planning, full } = accessOf(settings);
  if (full) return {};
  // With a yes an agent at Ask may fetch.
  const mayFetch = !planning && !(await settings.shellLooks?.fetchesItsOwnWay(settings.cwd));
  return mayFetch ? {} : { GIT_ALLOW_PROTOCOL: "" };
}

/**
 * That git then starts no filter or hook either. Only for a CLI that can take this back for its agent's commands: with a
 * commit that the user has allowed, the hooks shall run.
 */
export async function quietGitEnv({ settings, services }: TurnSetup): Promise<Environment> {
  if (accessOf(settings).full) return {};
  const variables = await services.quietGit(settings.cwd);
  // Where nobody can tell what would start, git ends at once, since this is no number.
  if (!variables) return { GIT_CONFIG_COUNT: "none" };
  const { GIT_ALLOW_PROTOCOL: _, ...quiet } = variables;
  return quiet;
}
