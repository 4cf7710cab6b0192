import { quoteLine, shellQuote } from "../../clis/launch/index.ts";
import { isReadOnly } from "../../clis/modes/index.ts";
import type { ShellLooks } from "../../engine/index.ts";
import type { Git } from "../../projects/index.ts";
import { readingLine, staysIn } from "./reading-line.ts";

/** What a shell would put something else in the place of. */
const EXPANDS = /[*?[]|(^|\s)~|\{[^}]*(,|\.\.)/;

/**
 * For a chat that works in `cwd`. In Planner every line begins there, whatever folder an earlier one has gone to, and may
 * read anywhere. At Ask the user is asked before an agent reads elsewhere, and all else is as in any shell.
 */
export function shellLooks(
  git: Pick<Git, "agentsLook" | "namesPrograms">,
  cwd: string,
  mode: string,
): ShellLooks {
  const planning = isReadOnly(mode);
  return {
    async lineFor(line, from) {
      if (!planning && (EXPANDS.test(line) || !staysIn(cwd, line, from))) return undefined;
      const pieces = await Promise.all(
        (readingLine(line, planning ? cwd : from) ?? [undefined]).map(async (piece) => {
          if (typeof piece !== "object") return piece;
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
    namesPrograms: git.namesPrograms,
  };
}
