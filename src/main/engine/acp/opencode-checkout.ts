/** OpenCode goes by git: it reads all of a checkout without a question, and looks in it for plugins. */
import { existsSync } from "node:fs";
import { join } from "node:path";
import { holdsPath } from "../../../common/rules/projects/folder-path.ts";
import { upwardsFrom } from "../../base/files/folders-above.ts";
import { realPathIfMade } from "../../base/files/links.ts";
import { runProgram } from "../../base/programs/run-program.ts";
import type { Environment } from "../../base/system.ts";

const GIT_TIMEOUT_MS = 15_000;

interface SeenCheckout {
  /** The folder, and those above it in which OpenCode looks too. */
  folders: string[];
  /** What it would read that isn't the project's. Empty for nearly every project. */
  beyond: string;
}

/** As git tells it to OpenCode, so with OpenCode's variables. */
export async function checkoutSeenFrom(cwd: string, home: string, env: Environment): Promise<SeenCheckout> {
  const here = realPathIfMade(cwd);
  const folders = upwardsFrom(here);
  const depth = folders.findIndex((folder) => existsSync(join(folder, ".git")));
  const marked = folders[depth];
  if (!marked) return { folders, beyond: "" };
  const ask = { command: "git", args: ["rev-parse", "--git-dir", "--show-toplevel"], cwd: marked, env };
  // The second answer is missing where the repository says that it has no files.
  const [gitFolder, top = ""] = (await runProgram(ask, { timeoutMs: GIT_TIMEOUT_MS })).stdout.split(/\r?\n/);
  // Without a repository it looks on, to the top of the disk, and reads only the folder unasked.
  if (!gitFolder) return { folders, beyond: "" };
  const read = top ? realPathIfMade(top) : marked;
  // A copied repository can name any folder. And some keep their settings in one that is the whole home folder.
  const isBeyond = read !== marked || (read !== here && holdsPath(read, realPathIfMade(home)));
  return { folders: folders.slice(0, depth + 1), beyond: isBeyond ? read : "" };
}
