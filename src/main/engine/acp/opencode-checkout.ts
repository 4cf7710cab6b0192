/** OpenCode goes by git: it reads all of a checkout without a question, and looks in it for plugins. */
import { existsSync, statSync } from "node:fs";
import { dirname, join } from "node:path";
import { holdsPath } from "../../../common/rules/projects/folder-path.ts";
import { upwardsFrom } from "../../base/files/folders-above.ts";
import { realPathIfMade } from "../../base/files/links.ts";
import { runProgram } from "../../base/programs/run-program.ts";
import type { Environment } from "../../base/system.ts";

const GIT_TIMEOUT_MS = 15_000;
/** Enough for some hundred thousand files. */
const MAX_LIST_BYTES = 64 * 1024 * 1024;

interface SeenCheckout {
  /** The folder, and those above it in which OpenCode looks too. */
  folders: string[];
  /** The folder from which OpenCode's rules on reading name files. */
  top: string;
  /** A folder that OpenCode would read, though it isn't the project's. Empty for nearly every project. */
  beyond: string;
  /** The links that git tracks, which may have come with a clone. Their paths begin at `top`. */
  links: string[];
}

/** The checkout as OpenCode sees it. OpenCode asks git, so git is asked here with OpenCode's variables. */
export async function checkoutSeenFrom(cwd: string, home: string, env: Environment): Promise<SeenCheckout> {
  const here = realPathIfMade(cwd);
  const folders = upwardsFrom(here);
  const depth = folders.findIndex((folder) => existsSync(join(folder, ".git")));
  const marked = folders[depth];
  const alone = { folders, top: folders.at(-1)!, beyond: "", links: [] };
  if (!marked) return alone;
  // Keeps git from starting what a copied repository may name: a program that fetches missing objects, and
  // one that watches its files.
  const ask = async (...args: string[]) => {
    const limits = { timeoutMs: GIT_TIMEOUT_MS, maxBytes: MAX_LIST_BYTES };
    const program = { command: "git", args, cwd: marked, env: { ...env, GIT_ALLOW_PROTOCOL: "" } };
    return (await runProgram(program, limits)).stdout;
  };
  const [told, listed] = await Promise.all([
    ask("rev-parse", "--git-dir", "--show-toplevel"),
    ask("-c", "core.fsmonitor=false", "ls-files", "--stage", "-z"),
  ]);
  // `top` is missing where the repository says that it has no files of its own.
  const [gitFolder, top = ""] = told.split(/\r?\n/);
  // Without a repository, OpenCode looks for settings up to the disk's top, and reads only this folder
  // unasked.
  if (!gitFolder) return alone;
  const read = top ? realPathIfMade(top) : marked;
  // A copied repository can name any folder as its own. And some users keep their settings in a repository
  // that is the whole home folder.
  const isBeyond = read !== marked || (read !== here && holdsPath(read, realPathIfMade(home)));
  const links = [...listed.matchAll(/(?<![^\0])120000 \w+ \d\t([^\0]+)/g)].map(([, name]) => name!);
  return { folders: folders.slice(0, depth + 1), top: read, beyond: isBeyond ? read : "", links };
}

/**
 * The link by which OpenCode would come to one of these places. Its rules know a link only by its own name, a search goes
 * through all that lies beside the link's target, and instructions in a subfolder are read whatever the rules say.
 */
export function linkTo(
  places: readonly string[],
  { top, links }: Pick<SeenCheckout, "top" | "links">,
): string | undefined {
  return links.find((name) => {
    const target = realPathIfMade(join(top, name));
    if (holdsPath(top, target)) return false;
    const seen = statSync(target, { throwIfNoEntry: false })?.isDirectory() ? target : dirname(target);
    return places.some((place) => holdsPath(seen, place) || holdsPath(place, seen));
  });
}
