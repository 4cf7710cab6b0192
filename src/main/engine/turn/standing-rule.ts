import { existsSync } from "node:fs";
import { join, resolve } from "node:path";
import type { ApprovalCard } from "../../../common/contract/records/chat-message.ts";
import { browserNote, siteForLine } from "../../../common/rules/approvals/approval-browser.ts";
import { requestFor, requestOfRun } from "../../../common/rules/rights/browser-commands.ts";
import { familyOf } from "../../../common/rules/rights/command-families.ts";
import { gitLook, onlyLooks } from "../../../common/rules/rights/looking-commands.ts";
import { stepsOnlyLook } from "../../../common/rules/rights/looking-steps.ts";
import {
  lineForShell,
  type ShellCommand,
  shellCommands,
} from "../../../common/rules/rights/shell-commands.ts";
import { upwardsFrom } from "../../base/files/folders-above.ts";
import { realPathIfMade } from "../../base/files/links.ts";
import type { StandingRule } from "./allowed-for-chat.ts";
import { linkedPlace } from "./behind-links.ts";
import { browserRule } from "./browser-rule.ts";
import { checkedOut } from "./checked-out.ts";
import { isFreeLook } from "./free-look.ts";
import { goesBackUp, isUsualIn, startsOthersByName } from "./start-up-paths.ts";
import type { WorkPlace } from "./work-place.ts";

/** A command, and where it runs. */
interface Placed extends ShellCommand {
  folder: string;
}

const PROJECT_EDITS: StandingRule = { covers: ["edit"], words: "edits in this project" };
/** A name may follow an option or a variable, without a blank between them, or stand in a line of its own. */
const BETWEEN_NAMES = /[\s"'`;|&<>()=:,@{}$\\+]+/;
/** What the screen shows, or a program in Codex's terminal asks, may be something else by then. */
const ANSWERS = /^write_stdin |\btamsel-mac\s+(press|menu|drag|click|type|key)\b/;

/**
 * What a yes for the whole chat covers: the same line in the same folder, but for what only looks behind it, or what
 * `command-families.ts` declares. A chain needs none where each of its parts has one. What the files say by then plays no
 * part: an agent mends a script and runs it again. The app keeps to it by itself, because a CLI's own may cover more than the
 * button says. Null for what is asked about each time.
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

/** For one that comes from a server of the user's own. */
export function toolRule(tool: string): StandingRule {
  return { covers: [`use ${tool}`], words: "any use of this tool" };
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
  const request = place.hasPosixShell && requestOfRun(line);
  if (request) return browserRule(request, place.page);
  const placed = (place.hasPosixShell && inTheirFolders(shellCommands(line) ?? [], from)) || [];
  const inBrowser = browserLineRule(placed, place);
  if (inBrowser) return inBrowser;
  const acting = placed.filter((command) => !looks(command, place));
  // As soon as git looks, it may start what a repository names. So it looks only where more was allowed than an edit or a
  // look at a page.
  const doesMore = ({ words }: Placed) => !familyOf(words)?.edits && !familyOf(words)?.site;
  const open = acting.filter(doesMore).map(({ folder }) => folder);
  const isKnown = placed.every(({ words, folder }) => words[0] !== "git" || open.includes(folder));
  if (!isKnown) return sameLine(line, from, acting, place);
  const ruleFor = (commands: readonly Placed[]) => {
    const [first] = commands;
    const its = commands.filter((command) => acting.includes(command));
    // What a script is piped may be a query, or the answer to its question.
    const isFed = its.some((command) => placed[placed.indexOf(command) - 1]?.sign === "|");
    // Behind it may come another `| tail -20`.
    const text = line.slice(first?.from, its.at(-1)?.to);
    return (!isFed && familyRule(its, place)) || sameLine(text, first?.folder ?? from, its, place);
  };
  const whole = ruleFor(placed);
  const parts = pipelines(placed)
    .filter((commands) => commands.some((command) => acting.includes(command)))
    .map(ruleFor);
  if (!whole || parts.length === 0 || !parts.every((rule) => rule !== null)) return whole;
  return { ...whole, parts: parts.flatMap(({ covers }) => covers) };
}

/**
 * The same as for one call of the browser's tool that takes all these steps. Undefined where anything else acts, and where a
 * press could follow one that the browser has refused, because the one before it had led to another site.
 */
function browserLineRule(placed: readonly Placed[], place: WorkPlace): StandingRule | undefined {
  const acting = placed.filter((command) => {
    const [program] = command.words;
    // Beside it, also a look of git's may start what a repository names.
    return program === "git" || (program !== "sleep" && !looks(command, place));
  });
  const requests = acting.map(browserRequest).filter((request) => request !== undefined);
  if (requests.length === 0 || requests.length < acting.length) return undefined;
  const lastPress = acting[requests.findLastIndex((request) => !stepsOnlyLook(request))] ?? acting[0]!;
  // Also behind a look, such as in `click e5 && sleep 1; click e6`.
  const upToLast = placed.slice(placed.indexOf(acting[0]!), placed.indexOf(lastPress));
  if (!upToLast.every(({ sign }) => sign === "&&")) return undefined;
  return browserRule({ steps: requests.flatMap(({ steps }) => steps) }, place.page);
}

/** Undefined also for a picture that is saved where the line says. */
function browserRequest({ words: [program, ...asked], expands }: Placed) {
  const savesFile = asked[0] === "screenshot" && asked.length > 1;
  return program === "tamsel-browser" && !expands && !savesFile ? requestFor(asked) : undefined;
}

/** What runs by itself, whatever stands before and behind it. */
function pipelines(commands: readonly Placed[]): Placed[][] {
  const found: Placed[][] = [];
  for (const [at, command] of commands.entries())
    if (commands[at - 1]?.sign === "|") found.at(-1)!.push(command);
    else found.push([command]);
  return found;
}

/** Beside a command that the user has allowed, it needs no yes of its own. */
function looks({ words, expands, folder }: Placed, { cwd }: WorkPlace): boolean {
  const isLook = words[0] === "git" ? gitLook(words.slice(1)) !== undefined : onlyLooks(words);
  return isLook && !expands && words[0] !== "sleep" && isFreeLook([cwd], words, folder);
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
    // What follows the `cd` may run whatever became of the command before it.
    if (placed.length > 0 && sign !== "&&") placed.at(-1)!.sign = sign;
  }
  return placed;
}

/** Undefined when one of the commands belongs to no family. */
function familyRule(acting: readonly Placed[], { cwd, home }: WorkPlace): StandingRule | undefined {
  const rules = acting.map(inNamedFolder).map((command) => {
    const { words, expands, folder } = command;
    const family = expands ? undefined : familyOf(words);
    if (!family || family.files.some(goesBackUp)) return undefined;
    const [runner, tool = ""] = family.name;
    if (runner === "npx" && !isInstalled(tool, folder)) return undefined;
    if (family.filters.some((word) => existsSync(resolve(folder, word)))) return undefined;
    const paths = family.files.map((path) => resolve(realPathIfMade(folder), path));
    if (!paths.every((path) => isUsualIn(cwd, path, home))) return undefined;
    if (family.areMade && !paths.every(existsSync)) return undefined;
    if (family.edits) return PROJECT_EDITS;
    if (family.site) return browserRule({ steps: [{ action: "goto", url: family.site }] });
    const branch = pushedBranch(command);
    const where = linkedPlace(cwd, folder) || folder;
    const label = [family.label, branch && `on ${branch}`, where !== cwd && `in ${where}`].filter(Boolean);
    // The agent could put a link to another folder in its place.
    return {
      covers: [keyOf([...family.covers, realPathIfMade(folder), branch])],
      words: label.join(" "),
    };
  });
  const known = rules.filter((rule) => rule !== undefined);
  if (known.length === 0 || known.length < rules.length) return undefined;
  const labels = new Set(known.map(({ words }) => words));
  return { covers: known.flatMap(({ covers }) => covers), words: [...labels].join(", ") };
}

/** Where the project doesn't have it, npx fetches whichever package has that name, and runs it. */
function isInstalled(tool: string, folder: string): boolean {
  return upwardsFrom(realPathIfMade(folder)).some((each) =>
    existsSync(join(each, "node_modules/.bin", tool)),
  );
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

/** Null for one that names a file by which others know what to run, or that answers what is on the screen. */
function sameLine(line: string, from: string, acting: Placed[], place: WorkPlace): StandingRule | null {
  if (ANSWERS.test(line)) return null;
  const names = line.split(BETWEEN_NAMES);
  const folders = [from, ...acting.map(({ folder }) => folder)];
  if (folders.some((folder) => names.some((name) => startsOthersByName(place.cwd, resolve(folder, name)))))
    return null;
  const site = siteForLine(line, place.page);
  // On another page the same ref is another button.
  const seen = browserNote(line, place.page);
  const key = [line, ...folders.map(realPathIfMade), ...acting.map(pushedBranch), seen];
  return { covers: [keyOf(key)], words: site ? `this command on ${site}` : "this command" };
}

/** No blank in a word can make two commands alike. */
function keyOf(parts: readonly unknown[]): string {
  return `run ${JSON.stringify(parts)}`;
}
