import { type AgentShell, quoteLine, shellQuote } from "../../clis/launch/index.ts";
import { isReadOnly } from "../../clis/modes/index.ts";
import type { ShellLooks } from "../../engine/index.ts";
import type { Git } from "../../projects/index.ts";
import { inOwnFolders, type Look, lineOf, readingLine, staysIn } from "./reading-line.ts";

/** What has to be known of a repository before git may look at it. */
export type LookingGit = Pick<
  Git,
  "agentsLook" | "namesPrograms" | "leadsElsewhere" | "fetchesItsOwnWay" | "lendsPrograms"
>;

/**
 * For a chat that works in `cwd`. Unasked, an agent reads only there and in the chat's further folders. In Planner every line
 * begins there, whatever folder an earlier one has gone to. At Ask all else is as in any shell.
 */
export function shellLooks(
  git: LookingGit,
  shell: Pick<AgentShell, "isChosenByFolder">,
  cwd: string,
  mode: string,
  extraDirs: readonly string[] = [],
): ShellLooks {
  const planning = isReadOnly(mode);
  const tops = [cwd, ...extraDirs];
  return {
    async lineFor(line, from, agentsShell) {
      const read = readingLine(line, planning ? cwd : from, tops);
      if (!read || read.looks.some(({ words }) => shell.isChosenByFolder(words[0]!))) return undefined;
      const { to = planning ? cwd : undefined, looks } = read;
      const folders = looks.flatMap((look) => (look.git ? look.folder : []));
      if (!staysIn(tops, read, planning) || (await isAny(folders, git.leadsElsewhere))) return undefined;
      if (!planning && read.isFixed) {
        const startsSome = async (folder: string) =>
          (await git.lendsPrograms(folder)) || git.namesPrograms(folder);
        if (!(await isAny(folders, startsSome)))
          return agentsShell?.hasStartFiles ? inOwnFolders(line) : line;
      }
      const pieces = await Promise.all(looks.map(pieceFor));
      if (pieces.includes(undefined)) return undefined;
      const start = to ? [`builtin cd -- ${quoteLine([to])}`] : [];
      const whole = [...start, ...(pieces.length > 0 ? [pieces.join(" ")] : [])].join(" && ");
      return planning ? `(${whole})` : whole;
    },
    namesPrograms: git.namesPrograms,
    fetchesItsOwnWay: git.fetchesItsOwnWay,
  };

  async function pieceFor(look: Look): Promise<string | undefined> {
    const sign = look.sign === "\n" ? ";" : look.sign;
    // At Ask the shell's functions count as ever. By one of them Claude brings its own `rg`.
    if (!look.git)
      return `${planning ? lineOf(look) : lineOf(look).replace(/^command /, "")} ${sign}`.trimEnd();
    // A repository's own settings and hooks name programs, and may have come with a clone.
    const variables = await git.agentsLook(look.folder);
    if (!variables) return undefined;
    const settings = Object.entries(variables).map(([name, value]) => `${name}=${shellQuote(value ?? "")}`);
    const call = ["git", "-C", look.folder, "--no-pager", "--no-optional-locks", ...look.git];
    return `${settings.join(" ")} command ${quoteLine(call)} ${sign}`.trimEnd();
  }
}

async function isAny(folders: readonly string[], is: (folder: string) => Promise<boolean>): Promise<boolean> {
  return (await Promise.all([...new Set(folders)].map(is))).includes(true);
}
