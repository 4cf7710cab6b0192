import { shellCommands } from "../../../common/rules/rights/shell-commands.ts";
import { type AgentShell, quoteLine, shellQuote } from "../../clis/launch/index.ts";
import { isReadOnly } from "../../clis/modes/index.ts";
import type { ShellLooks } from "../../engine/index.ts";
import type { Git } from "../../projects/index.ts";
import { guardedLine, type Piece, readingLine, staysIn } from "./reading-line.ts";

/**
 * For a chat that works in `cwd`. In Planner every line begins there, whatever folder an earlier one has gone to, and may
 * read anywhere. At Ask the user is asked before an agent reads anywhere but there and in the chat's further folders, and all
 * else is as in any shell.
 */
export function shellLooks(
  git: Pick<Git, "agentsLook" | "namesPrograms" | "fetchesItsOwnWay" | "placesNamedIn">,
  shell: Pick<AgentShell, "isChosenByFolder">,
  cwd: string,
  mode: string,
  extraDirs: readonly string[] = [],
): ShellLooks {
  const planning = isReadOnly(mode);
  const tops = [cwd, ...extraDirs];
  return {
    async lineFor(line, from) {
      const commands = shellCommands(line) ?? [];
      if (commands.some(({ words }) => shell.isChosenByFolder(words[0] ?? ""))) return undefined;
      if (!planning && !staysIn(tops, line, from)) return undefined;
      const read = readingLine(line, planning ? cwd : from, tops);
      if (!read) return undefined;
      // By the time that a shell looks up what `*` stands for, there may be a file whose name is an option.
      const isFixed = !commands.some(({ expands }) => expands);
      if (!planning && isFixed && !(await startsPrograms(read))) return line;
      const pieces = await Promise.all(
        read.map(async (piece) => {
          // At Ask the shell's functions count as ever. By one of them Claude brings its own `rg`.
          if (typeof piece !== "object") return planning ? piece : piece.replace(/^command /, "");
          // A repository's own settings and hooks name programs, and may have come with a clone.
          const variables = await git.agentsLook(piece.folder);
          if (!variables) return undefined;
          const settings = Object.entries(variables).map(
            ([name, value]) => `${name}=${shellQuote(value ?? "")}`,
          );
          const call = ["git", "-C", piece.folder, "--no-pager", "--no-optional-locks", ...piece.words];
          return `${settings.join(" ")} command ${quoteLine(call)}`;
        }),
      );
      if (pieces.includes(undefined)) return undefined;
      return planning ? `(builtin cd -- ${quoteLine([cwd])} && ${pieces.join(" ")})` : pieces.join(" ");
    },
    guardedLine,
    namesPrograms: git.namesPrograms,
    fetchesItsOwnWay: git.fetchesItsOwnWay,
    placesNamedIn: git.placesNamedIn,
  };

  async function startsPrograms(read: Piece[]): Promise<boolean> {
    const folders = new Set(read.flatMap((piece) => (typeof piece === "object" ? piece.folder : [])));
    return (await Promise.all([...folders].map(git.namesPrograms))).includes(true);
  }
}
