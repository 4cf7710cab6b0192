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
/** What separates names in a line. A name may directly follow an option, as in `--file=a.sh`. */
const BETWEEN_NAMES = /[\s"'`;|&<>()=:,@{}$\\+]+/;
/**
 * Commands that answer what is on the screen, or what a program in Codex's terminal asks. The next time, the
 * same command could answer another question, so the user is asked about each.
 */
const ANSWERS = /^write_stdin |\btamsel-mac\s+(press|menu|drag|click|type|key)\b/;

/**
 * What a yes for the whole chat covers, or null for what the user is asked about each time. A yes to a
 * command covers the same line in the same folder, or whatever `command-families.ts` declares for it.
 * Commands behind it that only look may differ. A chain of commands needs no yes of its own once each of them
 * has one.
 *
 * A yes to a script also holds after the script has changed, since an agent mends a script and runs it again.
 * The app applies these rules itself, because a CLI's own rules may cover more than the button says.
 */
export function standingRule(card: ApprovalCard, place: WorkPlace): StandingRule | null {
  const { canSession, kind, title, detail, diffs = [] } = card;
  if (!canSession) return null;
  if (kind === "command") return commandRule(lineForShell(detail), resolve(place.cwd, card.cwd ?? ""), place);
  // A card for deleting or moving a file has another title. These are asked about each time.
  const isEdit = /^(Create|Edit|Replace) /.test(title) && diffs.length > 0 && diffs.every(({ path }) => path);
  const paths = diffs.map(({ path }) => path);
  return isEdit ? editRule(paths, place) : null;
}

/** A yes to all uses of a tool, such as one of an MCP server. */
export function toolRule(tool: string): StandingRule {
  return { covers: [`use ${tool}`], words: "any use of this tool" };
}

/** A yes to one edit covers all others in the same folder, except to start-up files. */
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
  // Even a look by git may start a program that the repository names. So git is covered only in a folder
  // where the user allows more than edits and looks at web pages. Otherwise the yes is for this line only.
  const doesMore = ({ words }: Placed) => !familyOf(words)?.edits && !familyOf(words)?.site;
  const open = acting.filter(doesMore).map(({ folder }) => folder);
  const isKnown = placed.every(({ words, folder }) => words[0] !== "git" || open.includes(folder));
  if (!isKnown) return sameLine(line, from, acting, place);
  const ruleFor = (commands: readonly Placed[]) => {
    const [first] = commands;
    const its = commands.filter((command) => acting.includes(command));
    // What a script is piped may be a query, or the answer to its question. No family covers that.
    const isFed = its.some((command) => placed[placed.indexOf(command) - 1]?.sign === "|");
    // Up to the last command that acts, so that another `| tail -20` may follow next time.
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
 * The rule for a line of `tamsel-browser` commands: the same as for one call of the browser's tool with all
 * these steps. Undefined if another command acts too. Undefined also if a click could run after one that the
 * browser has refused. The browser refuses a click when the one before it has led to another site.
 */
function browserLineRule(placed: readonly Placed[], place: WorkPlace): StandingRule | undefined {
  const acting = placed.filter((command) => {
    const [program] = command.words;
    // Git counts as acting, because even a look by git may start a program that the repository names.
    return program === "git" || (program !== "sleep" && !looks(command, place));
  });
  const requests = acting.map(browserRequest).filter((request) => request !== undefined);
  if (requests.length === 0 || requests.length < acting.length) return undefined;
  const lastPress = acting[requests.findLastIndex((request) => !stepsOnlyLook(request))] ?? acting[0]!;
  // Looks between the clicks count too: in `click e5 && sleep 1; click e6`, the last click runs whatever
  // became of the first.
  const upToLast = placed.slice(placed.indexOf(acting[0]!), placed.indexOf(lastPress));
  if (!upToLast.every(({ sign }) => sign === "&&")) return undefined;
  return browserRule({ steps: requests.flatMap(({ steps }) => steps) }, place.page);
}

/** The browser call that the command makes. None for a screenshot that is saved where the line says. */
function browserRequest({ words: [program, ...asked], expands }: Placed) {
  const savesFile = asked[0] === "screenshot" && asked.length > 1;
  return program === "tamsel-browser" && !expands && !savesFile ? requestFor(asked) : undefined;
}

/** The line's pipelines: `a | b && c` has `a | b` and `c`. */
function pipelines(commands: readonly Placed[]): Placed[][] {
  const found: Placed[][] = [];
  for (const [at, command] of commands.entries())
    if (commands[at - 1]?.sign === "|") found.at(-1)!.push(command);
    else found.push([command]);
  return found;
}

/** Whether the command only looks, and so needs no yes beside a command that the user has allowed. */
function looks({ words, expands, folder }: Placed, { cwd }: WorkPlace): boolean {
  const isLook = words[0] === "git" ? gitLook(words.slice(1)) !== undefined : onlyLooks(words);
  return isLook && !expands && words[0] !== "sleep" && isFreeLook([cwd], words, folder);
}

/**
 * The line's commands without `cd`, each with the folder in which it runs. Undefined if a `cd` may lead
 * elsewhere than it seems, or may fail and let the next command run all the same.
 */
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
    // In `a && cd .; b`, the command `b` runs whatever became of `a`, as in `a; b`.
    if (placed.length > 0 && sign !== "&&") placed.at(-1)!.sign = sign;
  }
  return placed;
}

/** What a yes covers by `command-families.ts`. Undefined when a command belongs to no family. */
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
    // The folder is named by its real path, since the agent could put a link to another one in its place.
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

/** Whether the project has this tool. If not, npx fetches whichever package has that name, and runs it. */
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

/** The branch that is checked out, for a push that doesn't name what it sends. Otherwise empty. */
function pushedBranch({ words, folder }: Placed): string {
  const push = words.indexOf("push");
  if (!words.slice(0, push).includes("git") || words[push - 1] === "stash") return "";
  const [, ...sent] = words.slice(push + 1).filter((word) => !word.startsWith("-"));
  const isNamed = sent.length > 0 && !sent.some((name) => /^\+?(HEAD|@)(:|$)/.test(name));
  return isNamed ? "" : checkedOut(folder);
}

/** The rule for this line only. Null if it names a start-up file, or answers what is on the screen. */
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

/** The parts are written as JSON, so that a blank inside a word can't make two different commands alike. */
function keyOf(parts: readonly unknown[]): string {
  return `run ${JSON.stringify(parts)}`;
}
