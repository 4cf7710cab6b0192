/**
 * What an agent that may only read can run: a few commands, of which only the words and options named here are taken.
 * The line is never run as it was written. It is put together anew from its words, each in quotes, so nothing in them
 * means anything to a shell, and no alias or function of the user's stands in for a command.
 */
import { globSync } from "node:fs";
import { dirname, resolve } from "node:path";
import { holdsPath } from "../../../common/rules/projects/folder-path.ts";
import { gitLook, onlyLooks, placesIn } from "../../../common/rules/rights/looking-commands.ts";
import { type ShellCommand, shellCommands } from "../../../common/rules/rights/shell-commands.ts";
import { quoteLine } from "../../clis/launch/index.ts";
import { staysInside } from "../../engine/index.ts";
import { isFolder } from "../../projects/index.ts";

/** A piece of the line that will run, or a call of git that its repository's settings must be kept out of. */
export type Piece = string | { folder: string; words: string[] };

/** The app's own. Their folder has only those that know what an agent that only reads may ask of them. */
const OWN_COMMAND = /^tamsel-[a-z]+$/;
const MOST_FOLDERS = 20;
const MOST_FILES = 500;
const MOST_PATTERNS = 10;
/** With several stars in one name, each long name of a file is gone through again and again. */
const SLOW_PATTERN = /\*[^/*]*\*[^/*]*\*|([*?][^*?]*){7}/;

/**
 * Undefined when the line could do anything but read. `cwd` is where it begins, and in `tops` a `*` may stand for files.
 */
export function readingLine(line: string, cwd: string, tops: readonly string[] = [cwd]): Piece[] | undefined {
  const commands = shellCommands(line);
  if (!commands || hasManyPatterns(commands)) return undefined;
  const pieces: Piece[] = [];
  let folder = cwd;
  for (const command of commands) {
    const { sign } = command;
    const words = wordsIn(command, folder, tops);
    if (!words) return undefined;
    const isBreak = sign === "\n" || sign === ";";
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

/**
 * Whether the line means to a shell what its words say, and names nothing outside of `tops`, as seen from `folder`, and
 * none of the app's own commands.
 */
export function staysIn(tops: readonly string[], line: string, folder: string): boolean {
  const commands = shellCommands(line);
  if (!commands) return false;
  const folders = new Set([folder]);
  // One may fail, and then the next command runs where the line was before.
  for (const [program, to = ""] of commands.map((command) => command.words))
    if (program === "cd")
      for (const each of [...folders].slice(0, MOST_FOLDERS)) folders.add(resolve(each, to));
  if (folders.size > MOST_FOLDERS || hasManyPatterns(commands)) return false;
  return commands.every((command) =>
    [...folders].every((each) => {
      const words = wordsIn(command, each, tops);
      if (!words || words.some((word) => OWN_COMMAND.test(word))) return false;
      const places = placesIn(words);
      // Of two folders it shows what their links lead to.
      if (words[0] === "diff" && places.some((place) => isFolder(resolve(each, place)))) return false;
      // Also a command that opens no file would tell what names there are.
      const found = words.filter((word) => !command.words.includes(word));
      return staysInside(tops, [...places, ...found], [each]);
    }),
  );
}

function hasManyPatterns(commands: readonly ShellCommand[]): boolean {
  return commands.flatMap(({ patterns = [] }) => patterns).length > MOST_PATTERNS;
}

/** With the names of files in the place of `*.js`, as a shell gives them to the program. */
function wordsIn(
  { words, expands, patterns }: ShellCommand,
  folder: string,
  tops: readonly string[],
): string[] | undefined {
  if (!expands) return words;
  // Nothing is looked up for a program that does more than look, nor on a drive elsewhere, which may not answer.
  const isNear = (at: number) => tops.some((top) => holdsPath(top, resolve(folder, words[at]!)));
  if (!patterns?.every(isNear) || !commandOf(words, folder)) return undefined;
  const given: string[] = [];
  for (const [at, word] of words.entries()) {
    const files = patterns.includes(at) ? filesLike(word, folder) : [];
    if (!files) return undefined;
    given.push(...(files.length > 0 ? files : [word]));
  }
  return given.length > MOST_FILES ? undefined : given;
}

/**
 * Undefined where many folders would have to be looked through, since the whole app waits for that, and where quotes have
 * kept signs from the shell that mean more here.
 */
function filesLike(pattern: string, cwd: string): string[] | undefined {
  if (/\*\*|[[\]{}()\\]/.test(pattern) || SLOW_PATTERN.test(pattern)) return undefined;
  const above = dirname(pattern);
  const folders = /[*?]/.test(above) ? filesLike(above, cwd) : [above];
  return folders && folders.length <= MOST_FOLDERS ? globSync(pattern, { cwd }).sort() : undefined;
}

/**
 * What to run instead of a line that does more than look. Git's looks in it stay out of the repositories inside, which the
 * rest of the line may just have brought in. And `cd api` would also find a folder of that name elsewhere, by the user's
 * own `CDPATH`.
 */
export function guardedLine(line: string): string {
  let guarded = "";
  let at = 0;
  for (const { words, expands, from, to } of shellCommands(line) ?? []) {
    const first = words.findIndex((word, at) => at > 0 && !word.startsWith("-") && words[at - 1] !== "-C");
    const look = words[0] === "git" && !expands && gitLook(words.slice(first));
    const isName = words[0] === "cd" && words.length === 2 && !expands && /^[^./\\-][^:]*$/.test(words[1]!);
    if (!look && !isName) continue;
    guarded +=
      line.slice(at, from) + quoteLine(look ? [...words.slice(0, first), ...look] : ["cd", `./${words[1]}`]);
    at = to;
  }
  return guarded + line.slice(at);
}

function commandOf([command = "", ...words]: string[], folder: string): Piece | undefined {
  if (command === "git") return gitCall(words, folder);
  if (OWN_COMMAND.test(command)) return `"$TAMSEL_COMMANDS_DIR"/${quoteLine([command, ...words])}`;
  if (!onlyLooks([command, ...words])) return undefined;
  const line = `command ${quoteLine([command, ...words])}`;
  // Outside of the quotes, it is how the last command ended.
  return command === "echo" ? line.replaceAll("$?", "'$?'") : line;
}

function gitCall(given: string[], from: string): Piece | undefined {
  const words = [...given];
  let folder = from;
  while (words[0]?.startsWith("-")) {
    const option = words.shift();
    if (option === "-C" && words[0]) folder = resolve(folder, words.shift()!);
    else if (option !== "--no-pager" && option !== "-P") return undefined;
  }
  const look = gitLook(words);
  return look && { folder, words: look };
}
