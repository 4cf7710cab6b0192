import { quoteLine, shellQuote } from "../../clis/launch/index.ts";
import { isReadOnly } from "../../clis/modes/index.ts";
import type { ShellLooks } from "../../engine/index.ts";
import type { Git } from "../../projects/index.ts";
import { readingLine, staysIn } from "./reading-line.ts";

/**
 * For a chat that works in `cwd`. In Planner every line begins there, whatever folder an earlier one has gone to, and may
 * read anywhere. At Ask the user is asked before an agent reads elsewhere.
 */
export function shellLooks(
  git: Pick<Git, "agentsLook" | "namesPrograms">,
  cwd: string,
  mode: string,
): ShellLooks {
  const planning = isReadOnly(mode);
  return {
    async lineFor(line, from) {
      if (!planning && !staysIn(cwd, line, from)) return undefined;
      const begin = planning ? cwd : from;
      const pieces = await Promise.all(
        (readingLine(line, begin) ?? [undefined]).map(async (piece) => {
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
      // Git is told its folder, so alone it does without a shell of its own.
      if (pieces.length === 1 && pieces[0]?.startsWith("GIT_")) return pieces[0];
      return `(builtin cd -- ${quoteLine([begin])} && ${pieces.join(" ")})`;
    },
    namesPrograms: git.namesPrograms,
  };
}
