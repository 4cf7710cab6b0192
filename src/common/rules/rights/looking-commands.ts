/**
 * The commands that an agent which only looks may run, with the options that they may be given. Each must write nothing
 * and start nothing, also in a repository whose own settings name programs.
 */
interface LookingCommand {
  /** A pattern for each word that begins with a dash. */
  options: string;
  /** It takes no other words: they would name something to make or change. */
  bare?: true;
  /** Words that it gets before those of the agent. */
  first?: readonly string[];
  /** A pattern for the first of its other words, which tells it what to do. */
  script?: RegExp;
}

const DIFF =
  "-[pusabwzRWMC]|-[UMCB]\\d+%?|-[SG].*|--(patch|no-patch|stat|numstat|shortstat|dirstat|summary|compact-summary|name-only|name-status|raw|cached|staged|merge-base|minimal|patience|histogram|word-diff|exit-code|color|no-color|ignore-all-space|ignore-space-change|ignore-blank-lines|find-renames|no-renames|diff-filter|unified|function-context|text|check|quiet|relative|pickaxe-regex|abbrev)(=.*)?";
const LOG = `-\\d+|-n\\d*|-[iEFgcm]|-L.*|--(oneline|max-count|skip|since|until|after|before|author|committer|grep|all|branches|tags|remotes|graph|decorate|no-decorate|pretty|format|date|abbrev-commit|merges|no-merges|first-parent|follow|reverse|topo-order|date-order|left-right|cherry-pick|full-history|ancestry-path|walk-reflogs|cc|count)(=.*)?|${DIFF}`;
const LIST =
  "-[arv]|-vv|--(all|remotes|verbose|show-current|list|sort|format|contains|merged|no-merged|points-at|column)(=.*)?";
const NO_PROGRAMS = ["--no-ext-diff", "--no-textconv", "--ignore-submodules=dirty"];

const GIT: Readonly<Record<string, LookingCommand>> = {
  diff: { options: DIFF, first: NO_PROGRAMS },
  log: { options: LOG, first: NO_PROGRAMS },
  show: { options: LOG, first: NO_PROGRAMS },
  status: {
    options:
      "-[sbz]+|-u\\w*|--(short|branch|long|porcelain|untracked-files|ignored|no-renames|show-stash)(=.*)?",
    first: ["--ignore-submodules=dirty"],
  },
  blame: { options: "-[wMCelsn]|-L.*|--(date|porcelain|show-email)(=.*)?", first: ["--no-textconv"] },
  "stash list": { options: LOG, first: NO_PROGRAMS },
  "stash show": { options: DIFF, first: NO_PROGRAMS },
  "worktree list": { options: "-[vz]|--(verbose|porcelain)", bare: true },
  reflog: { options: "-\\d+|-n\\d+", bare: true },
  branch: { options: LIST, bare: true },
  tag: { options: `-l|-n\\d*|${LIST}`, bare: true },
  remote: { options: "-v|--verbose", bare: true },
  grep: {
    options:
      "-[invwlLcEFPhHIoq]+|-[ABC]\\d+|-e.*|--(line-number|ignore-case|count|name-only|files-with-matches|untracked|cached|all-match|and|or|not)",
    first: ["--no-textconv", "--no-recurse-submodules"],
  },
  "ls-files": { options: "-[comdsz]|--(cached|others|modified|deleted|stage|exclude-standard|full-name)" },
  "ls-tree": { options: "-[rtdlz]|--(name-only|full-tree|long)" },
  "rev-parse": {
    options: "--(show-toplevel|abbrev-ref|short|verify|is-inside-work-tree|show-prefix|git-dir)(=.*)?",
  },
  "rev-list": { options: LOG },
  "merge-base": { options: "--(all|is-ancestor|fork-point)" },
  // With "--dirty" it starts git anew in the repositories inside, which then heeds their own settings.
  describe: { options: "--(tags|always|all|long|abbrev|match)(=.*)?" },
  // Whatever followed would be set.
  "config user.name": { options: "(?!)", bare: true },
  "config user.email": { options: "(?!)", bare: true },
  "config --get": { options: "(?!)" },
  shortlog: { options: `-[sne]+|--(summary|numbered|email)|${LOG}` },
};

/** A line by its number or by words in it, or all from one to another. */
const LINES = String.raw`(\d+|\$|/[^/\\\n]+/)(,(\+?\d+|\$|/[^/\\\n]+/))?p`;
/** Whether a file is there, or a text is empty. A comparison of numbers would run what stands in one. */
const TEST = "-[defhrswxLnzao]";
const NUMBERS = "-\\d+|-[nc]( ?[+-]?\\d+)?|--(lines|bytes)=[+-]?\\d+";

/** `sort -o` and the second file of `uniq` would be written. */
const PROGRAMS: Readonly<Record<string, LookingCommand>> = {
  cat: { options: "-[nbsAet]+" },
  head: { options: `-q|${NUMBERS}` },
  tail: { options: `-q|${NUMBERS}` },
  wc: { options: "-[lwcm]+" },
  cut: { options: "-[dfcbs].*" },
  ls: { options: "-[aAlhtrRS1dFp]+|--color=never" },
  grep: {
    options:
      "-[ivnEFPwxcoqshHlLrRaI]+|-[ABCm] ?\\d*|-e.*|--(include|exclude|exclude-dir|color|max-count)=.*|--(line-number|ignore-case|recursive|count|only-matching|files-with-matches)",
  },
  sort: { options: "-[nrufbhVs]+|-k[\\d.,nr]+|-t.", bare: true },
  uniq: { options: "-[cdui]+", bare: true },
  // It can also delete, start programs and write lists.
  find: {
    options:
      "-[iw]?(name|path|wholename)|-(type|maxdepth|mindepth|not|o|a|or|and|prune|print0?|empty|size|newer|mtime|mmin)|[+-]\\d+[ckMG]?",
  },
  sed: { options: "-[nE]+", script: new RegExp(`^${LINES}(;\\s*${LINES})*$`) },
  nl: { options: "-ba" },
  stat: { options: "-c.*|--(format|printf)=.*" },
  du: { options: "-[shkcma]+|-d ?\\d*|--max-depth=\\d+" },
  test: { options: TEST },
  "[": { options: TEST },
  which: { options: "-a" },
  basename: { options: "(?!)" },
  dirname: { options: "(?!)" },
  pwd: { options: "-P", bare: true },
  echo: { options: "-.*" },
  true: { options: "(?!)", bare: true },
  sleep: { options: "(?!)" },
};

/** By the words after "git". */
const LOOKING_GIT: ReadonlyMap<string, LookingCommand> = new Map(Object.entries(GIT));
const LOOKING_PROGRAMS: ReadonlyMap<string, LookingCommand> = new Map(Object.entries(PROGRAMS));
export const LOOKING_NAMES = `git ${[...LOOKING_GIT.keys()].join(", ")}, and ${[...LOOKING_PROGRAMS.keys()].join(", ")}`;

/** Git's words for a call that only looks, with those that keep it to that. Undefined for one that may do more. */
export function gitLook(given: readonly string[]): string[] | undefined {
  const pair = given.slice(0, 2).join(" ");
  const name = LOOKING_GIT.has(pair) ? pair : (given[0] ?? "");
  const rules = LOOKING_GIT.get(name);
  const command = name.split(" ");
  const words = given.slice(command.length);
  // An option that misses its value takes "--" for it, and then options may follow.
  const named = words.filter((word) => word !== "--");
  return rules && fits(named, rules) ? [...command, ...(rules.first ?? []), ...words] : undefined;
}

/** Of a command that isn't git's. */
export function onlyLooks([program = "", ...words]: readonly string[]): boolean {
  const rules = LOOKING_PROGRAMS.get(program);
  return rules !== undefined && fits(words, rules);
}

function fits(words: readonly string[], { options, bare, script }: LookingCommand): boolean {
  if (script && !script.test(words.find((word) => !word.startsWith("-")) ?? "")) return false;
  const allowed = new RegExp(`^(?:${options})$`, "s");
  const end = words.indexOf("--");
  const free = end < 0 ? [] : words.slice(end);
  const checked = end < 0 ? words : words.slice(0, end);
  if (bare && free.length > 0) return false;
  return checked.every((word) => (word.startsWith("-") && word !== "-" ? allowed.test(word) : !bare));
}
