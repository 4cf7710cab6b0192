import { existsSync, readdirSync, statSync } from "node:fs";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import type { ApprovalCard } from "../../../common/contract/records/chat-message.ts";
import { holdsPath } from "../../../common/rules/projects/folder-path.ts";
import { familyOf } from "../../../common/rules/rights/command-families.ts";
import { gitLook, onlyLooks } from "../../../common/rules/rights/looking-commands.ts";
import {
  lineForShell,
  type ShellCommand,
  shellCommands,
} from "../../../common/rules/rights/shell-commands.ts";
import { mayHook } from "../../../common/rules/rights/steering-files.ts";
import { upwardsFrom } from "../../base/files/folders-above.ts";
import { realPathIfMade } from "../../base/files/links.ts";
import { attempt } from "../../base/thrown.ts";
import type { StandingRule } from "./allowed-for-chat.ts";
import { linkedPlace } from "./behind-links.ts";
import { checkedOut } from "./checked-out.ts";
import { isFreeLook } from "./free-look.ts";
import { namedFiles, namesIn } from "./named-files.ts";
import { goesBackUp, isUsualIn, steersByName } from "./steered-paths.ts";
import type { WorkPlace } from "./work-place.ts";

/** A command, and where it runs. */
interface Placed extends ShellCommand {
  folder: string;
}

const HOOK_FOLDERS = ["", ".config", ".git/hooks", ".husky", ".githooks"];
const PROJECT_EDITS: StandingRule = { covers: ["edit"], words: "edits in this project" };
/** Such a word can only be a name. Another may be a pattern, or a script for a further program. */
const PLAIN = /^[\p{L}\p{M}\p{N}_./:@=+,-]+$/u;
/** What follows it is a text, though a few programs run that. It has no signs from which a shell could put a name together. */
const TEXT_OPTION = /^(-[mtkg]|--(title|body|message|grep))$/;
const PLAIN_TEXT = /^[\p{L}\p{M}\p{N}_./:@=+,()!# -]+$/u;
/** A `cd` home, or back to a folder that nobody has named; a module, whose name isn't its file's; a job of any kind. */
const NOBODY_CAN_TELL = /(^| )cd( -|$)|(python|pypy)[\d.]* (.* )?-m|(^| )tamsel-(job|schedule)( |$)/;

/**
 * What a yes for the whole chat covers: the same command in the same folder, or what `command-families.ts` declares. The
 * app keeps to it by itself, because a CLI's own may cover more than the button says. Null for what is asked about each
 * time.
 */
export function standingRule(card: ApprovalCard, place: WorkPlace): StandingRule | null {
  const { canSession, kind, title, detail, diffs = [] } = card;
  if (!canSession) return null;
  if (kind === "command") return commandRule(lineForShell(detail), resolve(place.cwd, card.cwd ?? ""), place);
  // Deleting and moving are edits with a title of their own.
  const isEdit = /^(Create|Edit|Replace) /.test(title) && diffs.length > 0 && diffs.every(({ path }) => path);
  const paths = diffs.map(({ path }) => path);
  return isEdit ? editRule(paths, place) : null;
}

/** A yes to one edit covers all others in the same folder, but for the files by which others know what to run. */
export function editRule(
  paths: readonly string[],
  { cwd, addedFolders, home }: WorkPlace,
): StandingRule | null {
  const folder = [cwd, ...addedFolders].find((each) =>
    paths.every((path) => isUsualIn(each, resolve(cwd, path), home)),
  );
  if (folder === cwd) return PROJECT_EDITS;
  return folder ? { covers: [`edit in ${folder}`], words: `edits in ${folder}` } : null;
}

function commandRule(line: string, from: string, place: WorkPlace): StandingRule | null {
  const commands = shellCommands(line);
  if (!commands || (!place.hasPosixShell && /['"\\#]/.test(line))) return null;
  if (place.programsAround === null) return null;
  // What a pipe hands on may be the names of files, or a script.
  if (commands.some(({ words }, at) => commands[at - 1]?.sign === "|" && !onlyLooks(words))) return null;
  const placed = place.hasPosixShell ? inTheirFolders(commands, from) : undefined;
  if (!placed?.length)
    return sameRule(
      commands.map((command) => ({ ...command, folder: from })),
      place,
    );

  const looks = (command: Placed) => {
    const { words, expands, folder } = command;
    if (expands || words[0] === "sleep" || !(onlyLooks(words) || isGitLook(words))) return false;
    return isFreeLook([place.cwd], words, folder);
  };
  const acting = placed.filter((command) => !looks(command));
  // On an earlier one may depend what runs at all.
  const conditions = placed.findLastIndex(({ sign }) => sign === "&&" || sign === "||");
  const same = placed.filter((command, at) => at <= conditions || !looks(command));
  const isTrusted = place.trustsLooks || !placed.some(({ words }) => isGitLook(words));
  if (acting.length === 0 || !isTrusted) return sameRule(placed, place);
  return familyRule(acting, place) ?? sameRule(same, place);
}

function isGitLook([program, ...words]: readonly string[]): boolean {
  return program === "git" && gitLook(words) !== undefined;
}

/** Undefined where a `cd` may lead elsewhere, or may fail and let the next command run all the same. */
function inTheirFolders(commands: readonly ShellCommand[], from: string): Placed[] | undefined {
  const isChain = commands.every(({ sign }) => ["&&", "|", ""].includes(sign));
  let folder = from;
  const placed: Placed[] = [];
  for (const [at, command] of commands.entries()) {
    const { words, expands, sign } = command;
    if (words[0] !== "cd") {
      placed.push({ ...command, folder });
      continue;
    }
    const [, to = "-", ...more] = words;
    const isPiped = sign === "|" || commands[at - 1]?.sign === "|";
    if (to.startsWith("-") || goesBackUp(to) || more.length > 0 || expands || isPiped) return undefined;
    if (!isChain && resolve(folder, to) !== folder) return undefined;
    folder = resolve(folder, to);
  }
  return placed;
}

/** Undefined when one of the commands belongs to no family. */
function familyRule(acting: readonly Placed[], place: WorkPlace): StandingRule | undefined {
  const { cwd, home } = place;
  const rules = acting.map(inNamedFolder).map((command) => {
    const { words, expands, folder } = command;
    const family = expands ? undefined : familyOf(words);
    if (!family || family.files.some(goesBackUp)) return undefined;
    const paths = family.files.map((path) => resolve(realPathIfMade(folder), path));
    if (!paths.every((path) => isUsualIn(cwd, path, home))) return undefined;
    if (family.areMade && !paths.every(existsSync)) return undefined;
    if (family.edits) return PROJECT_EDITS;
    const branch = pushedBranch(command);
    const where = linkedPlace(cwd, folder) || folder;
    const label = [family.label, branch && `on ${branch}`, where !== cwd && `in ${where}`].filter(Boolean);
    // The agent could put a link to another folder in its place.
    const key = [...family.covers, realPathIfMade(folder), branch];
    const started = [words.includes("git") && place.programsAround, ...hooksAround([folder], place)];
    return { covers: [keyOf([...key, ...started])], commands: [keyOf(key)], words: label.join(" ") };
  });
  const known = rules.filter((rule) => rule !== undefined);
  if (known.length === 0 || known.length < rules.length) return undefined;
  const labels = new Set(known.map(({ words }) => words));
  return {
    covers: known.flatMap(({ covers }) => covers),
    commands: known.flatMap(({ covers, commands = covers }) => commands),
    words: [...labels].join(", "),
  };
}

/**
 * All that git may run in one of the folders, which can be a repository of its own or lie in one. An agent may write the
 * first one of a name unasked, and go on with it. The yes to a commit was not for what that runs.
 */
function hooksAround(folders: readonly string[], { cwd, addedFolders }: WorkPlace): string[] {
  // Above them an agent has to ask, and drives may not answer.
  const tops = [cwd, ...addedFolders, tmpdir()].flatMap((top) => [top, realPathIfMade(top)]);
  const isNear = (path: string) => tops.some((top) => holdsPath(top, path));
  const around = new Set(folders.filter(isNear).map(realPathIfMade).flatMap(upwardsFrom).filter(isNear));
  return [...around].flatMap((folder) => hooksIn(folder).map((name) => stateOf(join(folder, name)))).sort();
}

function hooksIn(folder: string): string[] {
  const names = HOOK_FOLDERS.flatMap((inner) =>
    (attempt(() => readdirSync(join(folder, inner))) ?? []).map((name) => join(inner, name)),
  );
  // With a HEAD, the folder itself can be what is usually its `.git`.
  const hooks = names.filter((name) => mayHook(name) || name.toUpperCase() === "HEAD");
  // With an empty folder the place of a missing file is held, as long as Codex works there.
  return hooks.filter((name) => attempt(() => readdirSync(join(folder, name)).length) !== 0);
}

/** Changes with each change of a file. */
function stateOf(path: string): string {
  const found = attempt(() => statSync(path));
  return found?.isFile() ? `${path} ${found.ino} ${found.size} ${found.ctimeMs}` : path;
}

/** `npm --prefix api test` does what `npm test` does in that folder. */
function inNamedFolder(command: Placed): Placed {
  const [program, option, to = "", ...words] = command.words;
  if (program !== "npm" || option !== "--prefix" || goesBackUp(to)) return command;
  return { ...command, words: [program, ...words], folder: resolve(command.folder, to) };
}

/** The one that is checked out, for a push that doesn't say which it sends. */
function pushedBranch({ words, folder }: Placed): string {
  const push = words.indexOf("push");
  if (!words.slice(0, push).includes("git") || words[push - 1] === "stash") return "";
  const [, ...sent] = words.slice(push + 1).filter((word) => !word.startsWith("-"));
  const isNamed = sent.length > 0 && !sent.some((name) => /^\+?(HEAD|@)(:|$)/.test(name));
  return isNamed ? "" : checkedOut(folder);
}

/** Null where nobody could tell what a later run would do. */
function sameRule(commands: readonly Placed[], place: WorkPlace): StandingRule | null {
  const words = commands.flatMap((command) => command.words);
  if (commands.some(({ expands }) => expands)) return null;
  const isPlain = (word: string, at: number) =>
    (TEXT_OPTION.test(words[at - 1] ?? "") ? PLAIN_TEXT : PLAIN).test(word) && !goesBackUp(word);
  if (!words.every(isPlain)) return null;
  if (commands.some((command) => NOBODY_CAN_TELL.test(command.words.join(" ")))) return null;
  // The same copy of a folder could bring other hooks there.
  const paths = commands.flatMap(({ words, folder }) =>
    ["", ...namesIn(words)].map((name) => resolve(folder, name)),
  );
  if (paths.some((path) => steersByName(place.cwd, path))) return null;
  const folders = commands.map(({ folder }) => folder);
  const { states, isUnsure } = namedFiles(words, folders, place);
  if (isUnsure) return null;
  const key = commands.map((command, at) => [
    realPathIfMade(command.folder),
    // Only between two of them it tells whether the second one runs.
    at < commands.length - 1 ? command.sign.replace("\n", ";") : "",
    ...command.words,
    pushedBranch(command),
  ]);
  const started = [place.programsAround, ...hooksAround(paths, place)];
  return {
    covers: [keyOf([...key, ...started])],
    commands: [keyOf(key)],
    words: "this command",
    files: [...states].join(),
  };
}

/** No blank in a word can make two commands alike. */
function keyOf(parts: readonly unknown[]): string {
  return `run ${JSON.stringify(parts)}`;
}
