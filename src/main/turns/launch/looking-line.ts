/**
 * What an agent may run without a yes. A free line has one of a few plain forms, and any other gets a card:
 *
 * - It may begin with one `cd` to an existing folder, followed by `&&`. So it's known where the rest runs.
 * - The other commands only look, with the words and options that `looking-commands.ts` names.
 * - `sleep` stands alone: what was checked for a command after it could have changed by then.
 *
 * Where a shell might read such a line in another way, the app builds it anew from its words, each in quotes.
 * So nothing in them means anything to a shell, and no alias of the user's stands in for a command. In
 * Planner no function does either.
 */
import { accessSync, constants, globSync } from "node:fs";
import { dirname, resolve } from "node:path";
import { holdsPath } from "../../../common/rules/projects/folder-path.ts";
import { familyOf } from "../../../common/rules/rights/command-families.ts";
import { gitLook, onlyLooks } from "../../../common/rules/rights/looking-commands.ts";
import { type ShellCommand, shellCommands } from "../../../common/rules/rights/shell-commands.ts";
import { realPathIfMade } from "../../base/files/links.ts";
import { attempt } from "../../base/thrown.ts";
import { quoteLine } from "../../clis/launch/index.ts";
import { goesBackUp, isFreeLook, staysInside } from "../../engine/index.ts";
import { isFolder } from "../../projects/index.ts";

interface Call {
  /** The command, without git's options for where it works. */
  words: string[];
  /** Where the command runs, by its real path. */
  folder: string;
  /** What follows git's name, with the words that keep it to looking. */
  git?: string[];
}

export interface Look extends Call, Pick<ShellCommand, "sign"> {
  /** The files that its patterns stand for. They are among its words. */
  found: string[];
}

export interface LookingLine {
  /** The folder to which the line goes first. */
  to?: string;
  looks: Look[];
  /** The line may run as it was written: every shell reads it as the app has, even a moment later. */
  isFixed: boolean;
}

/** The app's own commands. An agent that only reads has only those that know what it may ask of them. */
const OWN_COMMAND = /^tamsel-[a-z]+$/;
/** A word that any shell takes for a folder's name. It is no option, and not the `-` of `cd -`. */
const FOLDER_NAME = /^([a-z]:)?[\p{L}\p{N}_./\\]/iu;
const MOST_FOLDERS = 20;
const MOST_FILES = 500;
const MOST_PATTERNS = 10;
/** With several stars in one name, each long name of a file is gone through again and again. */
const SLOW_PATTERN = /\*[^/*]*\*[^/*]*\*|([*?][^*?]*){7}/;

/** Undefined when the line could do anything but read. `from` is where it begins, and in `tops` a `*` may stand for files. */
export function lookingLine(
  line: string,
  from: string,
  tops: readonly string[] = [from],
): LookingLine | undefined {
  const commands = shellCommands(line) ?? [];
  const patterns = commands.flatMap((command) => command.patterns ?? []);
  const waits = commands.length > 1 && commands.some(({ words }) => words[0] === "sleep");
  const { to, goesUp, folder, others } = begun(commands, from) ?? {};
  if (!folder || !others || waits || patterns.length > MOST_PATTERNS) return undefined;
  const looks: Look[] = [];
  for (const command of others) {
    const look = lookIn(folder, command, tops);
    if (!look) return undefined;
    looks.push(look);
  }
  // By the time that a shell looks up what `*` stands for, there may be a file whose name is an option.
  const isFixed = !goesUp && !others.some(({ expands }) => expands);
  return to || looks.length > 0 ? { to, looks, isFixed } : undefined;
}

/** Whether the line shows nothing from outside of `tops`. In Planner all of the app's own commands that are there only look. */
export function staysIn(tops: readonly string[], { to, looks }: LookingLine, planning: boolean): boolean {
  const isFree = ({ words, folder, found }: Look) => {
    const isOwn = OWN_COMMAND.test(words[0]!);
    if (isOwn && planning) return true;
    // Agents are told to ask each of the app's commands for its help first.
    const asksHelp = words.length === 2 && words[1] === "help";
    const looksThere = isOwn ? asksHelp || familyOf(words)?.isFree : isFreeLook(tops, words, folder);
    // Even a command that opens none of these files would tell their names.
    return Boolean(looksThere) && staysInside(tops, found, [folder]);
  };
  return staysInside(tops, [], to ? [to] : []) && looks.every(isFree);
}

/** Reads a `cd` at the line's beginning: where it goes, and the commands that run there. */
function begun(commands: readonly ShellCommand[], from: string) {
  const folder = realPathIfMade(from);
  const [first, ...others] = commands;
  if (first?.words[0] !== "cd") return { folder, others: commands };
  const { words, expands, sign } = first;
  const [, name = "", ...more] = words;
  const goal = folderNamed(name, folder);
  const isPlain = !expands && more.length === 0 && (sign === "&&" || others.length === 0);
  // A shell goes up from a link's name, and the system from where the link leads.
  return goal && isPlain ? { to: goal, goesUp: name.includes(".."), folder: goal, others } : undefined;
}

/** The real path of the folder that a word names. Undefined where a shell or git might go elsewhere. */
function folderNamed(name: string, from: string): string | undefined {
  if (!FOLDER_NAME.test(name) || goesBackUp(name)) return undefined;
  const folder = realPathIfMade(resolve(from, name));
  // `cd` fails if the folder may not be entered. What follows a `;` would then run in the one before.
  const isOpen = attempt(() => accessSync(folder, constants.X_OK) === undefined);
  return isOpen && isFolder(folder) ? folder : undefined;
}

/** The command as a look. Undefined when it does more. */
function lookIn(folder: string, command: ShellCommand, tops: readonly string[]): Look | undefined {
  const { words, expands, patterns, sign } = command;
  const call = callIn(folder, words);
  if (!call || !expands) return call && { ...call, sign, found: [] };
  // Nothing is looked up on a drive elsewhere, which may not answer.
  const isNear = (at: number) => tops.some((top) => holdsPath(top, resolve(folder, words[at]!)));
  if (!patterns?.every(isNear) || call.folder !== folder) return undefined;
  const given: string[] = [];
  const found: string[] = [];
  for (const [at, word] of words.entries()) {
    const files = patterns.includes(at) ? filesLike(word, folder) : [];
    if (!files) return undefined;
    found.push(...files);
    given.push(...(files.length > 0 ? files : [word]));
  }
  const whole = given.length > MOST_FILES ? undefined : callIn(folder, given);
  return whole && { ...whole, sign, found };
}

function callIn(from: string, words: string[]): Call | undefined {
  const [program = "", ...given] = words;
  if (program !== "git")
    return OWN_COMMAND.test(program) || onlyLooks(words) ? { words, folder: from } : undefined;
  let folder: string | undefined = from;
  while (folder && given[0]?.startsWith("-")) {
    const option = given.shift();
    if (option === "-C") folder = folderNamed(given.shift() ?? "", folder);
    else if (option !== "--no-pager" && option !== "-P") return undefined;
  }
  const git = gitLook(given);
  return folder && git ? { words: [program, ...given], folder, git } : undefined;
}

/**
 * The files that a pattern stands for. Undefined where many folders would have to be searched, since the
 * whole app waits for that. Undefined also for a sign such as `{` that stood in quotes: to the shell it is
 * plain text, but here it would mean more.
 */
function filesLike(pattern: string, cwd: string): string[] | undefined {
  if (/\*\*|[[\]{}()\\]/.test(pattern) || SLOW_PATTERN.test(pattern)) return undefined;
  const above = dirname(pattern);
  const folders = /[*?]/.test(above) ? filesLike(above, cwd) : [above];
  return folders && folders.length <= MOST_FOLDERS ? globSync(pattern, { cwd }).sort() : undefined;
}

/** What a shell is to run for this look. Lines for git are made in `shell-looks.ts`. */
export function lineOf({ words }: Look): string {
  const line = quoteLine(words);
  if (OWN_COMMAND.test(words[0]!)) return `"$TAMSEL_COMMANDS_DIR"/${line}`;
  // `$?` stays outside of the quotes, where it tells how the last command ended.
  return `command ${words[0] === "echo" ? line.replaceAll("$?", "'$?'") : line}`;
}
