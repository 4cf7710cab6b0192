import { dirname, relative, sep } from "node:path";
import { holdsPath } from "../../../common/rules/projects/folder-path.ts";
import { upwardsInCheckout } from "../../base/files/folders-above.ts";
import { realPathIfMade } from "../../base/files/links.ts";
import type { AgentSettings } from "../agent-options.ts";

/**
 * Whether a file of instructions really lies in the project. In a cloned repository it may be a link to any
 * file of the user's, whose text would then go to the model. Git's own folder doesn't count, since it may
 * hold a password.
 */
export function isOfProject(
  path: string,
  { cwd, modePaths }: Pick<AgentSettings, "cwd" | "modePaths">,
): boolean {
  const real = realPathIfMade(path);
  // A worktree of several repositories has links to the files that lie beside them in the project.
  const tops = [upwardsInCheckout(cwd).at(-1)!, ...(modePaths ? [dirname(modePaths.stateDir)] : [])];
  return tops
    .map(realPathIfMade)
    .some((top) => holdsPath(top, real) && !relative(top, real).split(sep).includes(".git"));
}
