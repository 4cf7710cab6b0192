import { quoteLine } from "../../clis/launch/index.ts";
import type { Git } from "../../projects/index.ts";
import { readingLine } from "./reading-line.ts";

/** What runs in the place of an agent's line, when that does nothing but read. */
export type ReadingCommand = (line: string) => Promise<string | undefined>;

/** Every line begins in `cwd`, whatever folder an earlier one has gone to. */
export function readingCommands(git: Pick<Git, "agentsLook">, cwd: string): ReadingCommand {
  return async (line) => {
    const pieces = await Promise.all(
      (readingLine(line, cwd) ?? [undefined]).map(async (piece) => {
        if (typeof piece !== "object") return piece;
        // A repository's own settings and hooks name programs, and may have come with a clone.
        const variables = await git.agentsLook(piece.folder);
        if (!variables) return undefined;
        const settings = Object.entries(variables).map(([name, value]) => `${name}=${value}`);
        const call = ["git", "-C", piece.folder, "--no-pager", "--no-optional-locks", ...piece.words];
        return `command env ${quoteLine([...settings, ...call])}`;
      }),
    );
    if (pieces.includes(undefined)) return undefined;
    return `(builtin cd -- ${quoteLine([cwd])} && ${pieces.join(" ")})`;
  };
}
