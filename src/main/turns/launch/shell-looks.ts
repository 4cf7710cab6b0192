import { type AgentShell, quoteLine } from "../../clis/launch/index.ts";
import { isReadOnly } from "../../clis/modes/index.ts";
import type { ShellLooks } from "../../engine/index.ts";
import type { Git } from "../../projects/index.ts";
import { type Look, lineOf, lookingLine, staysIn } from "./looking-line.ts";

/**
 * Judges the commands of a chat that works in `cwd`. Unasked, an agent reads only there and in the chat's
 * further folders. In Planner every line begins in `cwd`, whatever folder an earlier one has gone to. At Ask
 * all else is as in any shell.
 */
export function shellLooks(
  { namesPrograms }: Pick<Git, "namesPrograms">,
  shell: Pick<AgentShell, "isChosenByFolder">,
  cwd: string,
  mode: string,
  extraDirs: readonly string[] = [],
): ShellLooks {
  const planning = isReadOnly(mode);
  const tops = [cwd, ...extraDirs];
  return {
    async lineFor(line, from) {
      const read = lookingLine(line, planning ? cwd : from, tops);
      if (!read || read.looks.some(({ words }) => shell.isChosenByFolder(words[0]!))) return undefined;
      const { to = planning ? cwd : undefined, looks } = read;
      if (!staysIn(tops, read, planning)) return undefined;
      const folders = new Set(looks.flatMap((look) => (look.git ? look.folder : [])));
      if ((await Promise.all([...folders].map(namesPrograms))).includes(true)) return undefined;
      if (!planning && read.isFixed) return line;
      const start = to ? [`builtin cd -- ${quoteLine([to])}`] : [];
      const pieces = looks.map(pieceFor);
      const whole = [...start, ...(pieces.length > 0 ? [pieces.join(" ")] : [])].join(" && ");
      return planning ? `(${whole})` : whole;
    },
  };

  function pieceFor(look: Look): string {
    const sign = look.sign === "\n" ? ";" : look.sign;
    const git = look.git && ["git", "-C", look.folder, "--no-pager", "--no-optional-locks", ...look.git];
    // At Ask, a function of the shell may stand in for a command. Claude brings its own `rg` as one.
    const plain = planning ? lineOf(look) : lineOf(look).replace(/^command /, "");
    return `${git ? `command ${quoteLine(git)}` : plain} ${sign}`.trimEnd();
  }
}
