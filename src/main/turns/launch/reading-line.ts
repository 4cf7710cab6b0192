/**
 * What an agent that may only read can run: a few commands, of which only the words and options named here are taken.
 * The line is never run as it was written. It is put together anew from its words, each in quotes, so nothing in them
 * means anything to a shell, and no alias or function of the user's stands in for a command.
 */
import { resolve } from "node:path";
import {
  LOOKING_GIT,
  LOOKING_PROGRAMS,
  type LookingCommand,
} from "../../../common/rules/rights/looking-commands.ts";
import { shellCommands } from "../../../common/rules/rights/shell-commands.ts";
import { quoteLine } from "../../clis/launch/index.ts";
import { isInside } from "../../projects/index.ts";

/** A piece of the line that will run, or a call of git that its repository's settings must be kept out of. */
export type Piece = string | { folder: string; words: string[] };

/** The app's own. Their folder has only those that know what an agent that only reads may ask of them. */
const OWN_COMMAND = /^tamsel-[a-z]+$/;

/** Undefined when the line could do anything but read. `cwd` is where it begins. */
export function readingLine(line: string, cwd: string): Piece[] | undefined {
  const pieces: Piece[] = [];
  let folder = cwd;
  for (const { words, sign } of shellCommands(line) ?? [{ words: [], sign: "?" }]) {
    const isBreak = sign === "\n" || sign === ";" || sign === "";
    if (words.length === 0) {
      if (isBreak) continue;
      return undefined;
    }
    if (words[0] === "cd" && words.length === 2) {
      folder = resolve(folder, words[1]!);
      pieces.push(`builtin cd -- ${quoteLine([folder])}`);
    } else {
      const piece = commandOf(words, folder);
      if (!piece) return undefined;
      pieces.push(piece);
    }
    if (sign) pieces.push(isBreak ? ";" : sign);
  }
  return pieces;
}

/** Whether the line names nothing outside of `cwd`, as seen from `folder` in it, and none of the app's own commands. */
export function staysIn(cwd: string, line: string, folder: string): boolean {
  const words = (shellCommands(line) ?? []).flatMap((command) => command.words);
  return [folder, ...words].every((word) => isInside(resolve(folder, word), cwd) && !OWN_COMMAND.test(word));
}

function commandOf([command = "", ...words]: string[], folder: string): Piece | undefined {
  if (command === "git") return gitCall(words, folder);
  if (OWN_COMMAND.test(command)) return `"$TAMSEL_COMMANDS_DIR"/${quoteLine([command, ...words])}`;
  const reader = LOOKING_PROGRAMS.get(command);
  return reader && fits(words, reader) ? `command ${quoteLine([command, ...words])}` : undefined;
}

function gitCall(given: string[], from: string): Piece | undefined {
  const words = [...given];
  let folder = from;
  while (words[0]?.startsWith("-")) {
    const option = words.shift();
    if (option === "-C" && words[0]) folder = resolve(folder, words.shift()!);
    else if (option !== "--no-pager" && option !== "-P") return undefined;
  }
  const pair = words.slice(0, 2).join(" ");
  const name = LOOKING_GIT.has(pair) ? pair : (words[0] ?? "");
  words.splice(0, name.split(" ").length);
  const rules = LOOKING_GIT.get(name);
  // An option that misses its value takes "--" for it, and then options may follow.
  const named = words.filter((word) => word !== "--");
  if (!rules || !fits(named, rules)) return undefined;
  return { folder, words: [...name.split(" "), ...(rules.first ?? []), ...words] };
}

function fits(words: string[], { options, bare }: LookingCommand): boolean {
  const allowed = new RegExp(`^(?:${options})$`, "s");
  const end = words.indexOf("--");
  const free = end < 0 ? [] : words.slice(end);
  const checked = end < 0 ? words : words.slice(0, end);
  if (bare && free.length > 0) return false;
  return checked.every((word) => (word.startsWith("-") && word !== "-" ? allowed.test(word) : !bare));
}
