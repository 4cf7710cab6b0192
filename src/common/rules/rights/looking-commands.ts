/**
 * The commands that an agent which only looks may run, with the options that they may be given. Each must write nothing
 * and start nothing, also in a repository whose own settings name programs.
 */
interface LookingCommand {
  /** A pattern for each word that begins with a dash. */
  options: string;
  /** It takes no other words: they would name something to make or change. */
  bare?: true;
  /** Options that the app puts before the agent's words. */
  first?: readonly string[];
  /**
   * Set if the first other word names no file, but is a text to search for, or a script such as sed's. The
   * word must match this pattern.
   */
  text?: RegExp;
  /** A pattern for each of its other words. */
  words?: RegExp;
}

const DIFF =
  "-[pusabwzRWMC]|-[UMCB]\\d+%?|-[SG].*|--(patch|no-patch|stat|numstat|shortstat|dirstat|summary|compact-summary|name-only|name-status|raw|cached|staged|merge-base|minimal|patience|histogram|word-diff|exit-code|color|no-color|ignore-all-space|ignore-space-change|ignore-blank-lines|find-renames|no-renames|diff-filter|unified|function-context|text|check|quiet|relative|pickaxe-regex|abbrev)(=.*)?";
const LOG = `-\\d+|-n\\d*|-[iEFgcm]|-L.*|--(oneline|max-count|skip|since|until|after|before|author|committer|grep|all|branches|tags|remotes|graph|decorate|no-decorate|pretty|format|date|abbrev-commit|merges|no-merges|first-parent|follow|reverse|topo-order|date-order|left-right|cherry-pick|full-history|ancestry-path|walk-reflogs|cc|count)(=.*)?|${DIFF}`;
const LIST =
  "-[arv]|-vv|--(all|remotes|verbose|show-current|list|sort|format|contains|merged|no-merged|points-at|column)(=.*)?";
const ANY_TEXT = /^/;
/** The Git settings that may be read. Others may hold the user's tokens. */
const HARMLESS_SETTING =
  /^(user\.(name|email)|remote\.[\w-]+\.url|branch\.[\w/-]+\.(remote|merge)|init\.defaultbranch|pull\.rebase|core\.(autocrlf|filemode|ignorecase|hookspath))$/i;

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
    text: ANY_TEXT,
  },
  "ls-files": { options: "-[comdsz]|--(cached|others|modified|deleted|stage|exclude-standard|full-name)" },
  "ls-tree": { options: "-[rtdlz]|--(name-only|full-tree|long)" },
  "rev-parse": {
    options: "--(show-toplevel|abbrev-ref|short|verify|is-inside-work-tree|show-prefix|git-dir)(=.*)?",
  },
  "rev-list": { options: LOG },
  "cat-file": { options: "-[pts]" },
  "merge-base": { options: "--(all|is-ancestor|fork-point)" },
  // With "--dirty" it starts git anew in the repositories inside, which then heeds their own settings.
  describe: { options: "--(tags|always|all|long|abbrev|match)(=.*)?" },
  // Without another word, which git would save as the setting's value.
  "config user.name": { options: "(?!)", bare: true },
  "config user.email": { options: "(?!)", bare: true },
  "config --get": { options: "(?!)", words: HARMLESS_SETTING },
  shortlog: { options: `-[sne]+|--(summary|numbered|email)|${LOG}` },
};

/** What sed may print: a line, by its number or by words in it, or all lines from one to another. */
const LINES = String.raw`(\d+|\$|/[^/\\\n]+/)(,(\+?\d+|\$|/[^/\\\n]+/))?p`;
/** What awk may print: rows by their number, and fields of them. */
const AWK_ROWS =
  /^(?=.)(NR ?[<>=]=? ?\d+( && NR ?[<>=]=? ?\d+)* ?)?(\{ ?print \$(\d+|NF)(, ?\$(\d+|NF))* ?\})?$/;
/**
 * What jq may do: read fields, and what is usually done with them. Its other functions read the user's
 * variables, or files elsewhere. The pattern can read each part in one way only: with two ways for `.type`,
 * twenty of them would take minutes.
 */
const JSON_FILTER =
  /^(\.[a-z_]\w*\b|\.(?![a-z_])|"[^"\\]*"|[\s\d[\](){}|,:?=!<>+*/-]|\b(keys|length|map|select|has|test|contains|startswith|endswith|join|sort|sort_by|unique|group_by|add|first|last|type|not|and|or|null|true|false|to_entries|from_entries|with_entries|flatten|values|tostring|tonumber)\b)*$/i;

/**
 * What `test` may ask: whether a file is there, or a text is empty. If it compared numbers, the shell would
 * run code that stands in one of them.
 */
const TEST = "-[defhrswxLnzao]";
const NUMBERS = "-\\d+|-[nc]( ?[+-]?\\d+)?|--(lines|bytes)=[+-]?\\d+";
const NO_OPTIONS = "(?!)";
/** Options of search commands that take the next word as their value, even if it begins with a dash. */
const TAKES_NEXT = /^(-[ABCmgtT]|--(type|type-not|glob|iglob|max-count|max-depth|context|color|sort))$/;
const ALONE: LookingCommand = { options: NO_OPTIONS, bare: true };
const CONTAINERS: LookingCommand = { options: "-[aq]+|--(all|quiet|no-trunc)", bare: true };

/** Without `sort -o` and a second file for `uniq`, which would be written. */
const PROGRAMS: Readonly<Record<string, LookingCommand>> = {
  cat: { options: "-[nbsAet]+" },
  tac: { options: NO_OPTIONS },
  head: { options: `-q|${NUMBERS}` },
  tail: { options: `-q|${NUMBERS}` },
  wc: { options: "-[lwcm]+" },
  cut: { options: "-[dfcbs].*" },
  tr: { options: "-[dsc]+", words: ANY_TEXT },
  ls: { options: "-[aAlhtrRS1dFp]+|--color=never" },
  grep: {
    options:
      "-[ivnEFPwxcoqshHlLrRaI]+|-[ABCm] ?\\d*|-e.*|--(include|exclude|exclude-dir|color|max-count)=.*|--(line-number|ignore-case|recursive|count|only-matching|files-with-matches)",
    text: ANY_TEXT,
  },
  // Without the options that follow links, or start programs to unpack or prepare a file.
  rg: {
    options:
      "-[inwlcvFsSoUPHNI.]+|-[ABCmgtT] ?.*|-e.*|--(line-number|ignore-case|smart-case|fixed-strings|word-regexp|files-with-matches|count|only-matching|hidden|no-ignore|no-heading|no-line-number|no-filename|multiline|json)|--(type|type-not|glob|iglob|max-count|max-depth|context|color|sort)(=.*)?",
    text: ANY_TEXT,
  },
  "rg --files": { options: "-[gtT] ?.*|-\\.|--(hidden|no-ignore)|--(type|glob|max-depth|sort)(=.*)?" },
  sort: { options: "-[nrufbhVs]+|-k[\\d.,nr]+|-t." },
  uniq: { options: "-[cdui]+", bare: true },
  // Without the actions that delete, start programs or write lists.
  find: {
    options:
      "-[iw]?(name|path|wholename)|-(type|maxdepth|mindepth|not|o|a|or|and|prune|print0?|empty|size|newer|mtime|mmin)|[+-]\\d+[ckMG]?",
  },
  sed: { options: "-[nE]+", text: new RegExp(`^${LINES}(;\\s*${LINES})*$`) },
  // Only scripts that print rows and fields. Others can start and write what they like.
  awk: { options: "-F[,;:|\\t ]", text: AWK_ROWS },
  jq: { options: "-[rcMSesC]+|--(raw-output|compact-output|sort-keys|slurp)", text: JSON_FILTER },
  // Without `-r`: in whole folders it would follow links.
  diff: { options: "-[uqwbBiyN]+|-U ?\\d+|--(brief|unified|side-by-side|ignore-all-space)" },
  // One letter for each option: an "o" behind another letter would name a file to write.
  tree: { options: "-[adfpshLIP]|--(dirsfirst|noreport|gitignore)" },
  nl: { options: "-ba" },
  stat: { options: "-c.*|--(format|printf)=.*" },
  file: { options: "-[bi]+|--(brief|mime|mime-type)" },
  du: { options: "-[shkcma]+|-d ?\\d*|--max-depth=\\d+" },
  df: { options: "-[hkT]+" },
  md5sum: { options: NO_OPTIONS },
  sha256sum: { options: NO_OPTIONS },
  test: { options: TEST },
  "[": { options: TEST },
  which: { options: "-a" },
  "command -v": { options: NO_OPTIONS },
  basename: { options: NO_OPTIONS },
  dirname: { options: NO_OPTIONS },
  realpath: { options: NO_OPTIONS },
  readlink: { options: "-f" },
  pwd: { options: "-P", bare: true },
  echo: { options: "-.*", words: ANY_TEXT },
  true: ALONE,
  sleep: { options: NO_OPTIONS },
  // Any other word would set the clock.
  date: { options: "-[uR]+|-I\\w*|-d.+|--(utc|date=.*)", words: /^\+/ },
  uname: { options: "-[asrmnpo]+", bare: true },
  whoami: ALONE,
  nproc: ALONE,
  // An "e" without a dash shows the variables of every program.
  ps: { options: "-(ef?|A|aux)|-p ?[\\d,]*", words: /^(a?u?x?w*|[\d,]+)$/ },
  // Any other address would be looked up on the network.
  lsof: { options: "-i(tcp|udp|TCP|UDP)?(:\\d+)?|-[nPt]+|-sTCP:LISTEN", words: /^(tcp|udp)?:\d+$/i },
  // Without the second word, these run what they are piped. Npm is missing because it is a script for
  // whichever Node the folder chooses. Yarn, pnpm, Go and Cargo are missing because they first start the
  // version of themselves that the project names.
  "node --version": ALONE,
  "node -v": ALONE,
  "python3 --version": ALONE,
  "docker ps": CONTAINERS,
  "docker images": CONTAINERS,
};

/** By the words after "git". */
const LOOKING_GIT: ReadonlyMap<string, LookingCommand> = new Map(Object.entries(GIT));
const LOOKING_PROGRAMS: ReadonlyMap<string, LookingCommand> = new Map(Object.entries(PROGRAMS));

export const LOOKING_NAMES = `git ${[...LOOKING_GIT.keys()].join(", ")}, and ${[...LOOKING_PROGRAMS.keys()].join(", ")}`;

/**
 * The words for a call of git that only looks, with the options that keep it to that. Undefined for a call
 * that may do more.
 */
export function gitLook(given: readonly string[]): string[] | undefined {
  const [command, rules] = declared(LOOKING_GIT, given) ?? [];
  if (!command) return undefined;
  const words = given.slice(command.length);
  return rules && fits(words, rules) ? [...command, ...(rules.first ?? []), ...words] : undefined;
}

/** Whether a command only looks. For git's, see `gitLook`. */
export function onlyLooks(given: readonly string[]): boolean {
  const [command, rules] = declared(LOOKING_PROGRAMS, given) ?? [];
  return command !== undefined && rules !== undefined && fits(given.slice(command.length), rules);
}

/** The words of a command by which it may name files. */
export function placesIn(given: readonly string[]): readonly string[] {
  const isGit = given[0] === "git";
  const [command, rules] =
    declared(isGit ? LOOKING_GIT : LOOKING_PROGRAMS, isGit ? given.slice(1) : given) ?? [];
  if (!command || rules === undefined) return given;
  if (rules.words) return [];
  const words = given.slice(command.length + (isGit ? 1 : 0));
  // If "-e" names the text, the first other word may be a file. The "-e" may also be another option's value.
  // So all words count.
  if (!rules.text || words.some((word) => word.startsWith("-e"))) return words;
  let text = 0;
  while (isOption(words[text])) text += TAKES_NEXT.test(words[text]!) ? 2 : 1;
  return words.filter((_, at) => at !== text);
}

const isOption = (word = "") => word.startsWith("-") && word !== "-";

/** The longest name that is declared, with its rules. */
function declared(
  names: ReadonlyMap<string, LookingCommand>,
  given: readonly string[],
): [name: readonly string[], rules: LookingCommand] | undefined {
  for (const length of [3, 2, 1]) {
    const name = given.slice(0, length);
    const rules = names.get(name.join(" "));
    if (rules && name.every((word) => !word.includes(" "))) return [name, rules];
  }
  return undefined;
}

function fits(given: readonly string[], { options, bare, text, words }: LookingCommand): boolean {
  const allowed = new RegExp(`^(?:${options})$`, "s");
  const free = given.filter((word) => !isOption(word));
  const end = given.indexOf("--");
  // Behind "--", a word with a dash is a file or a script. Or it is an option after all, if one that lacks
  // its value has taken the "--" for it.
  if (end >= 0 && given.slice(end + 1).some((word) => word.startsWith("-"))) return false;
  if (!given.every((word) => free.includes(word) || word === "--" || allowed.test(word))) return false;
  if (bare && free.length > 0) return false;
  return (text?.test(free[0] ?? "") ?? true) && free.every((word) => words?.test(word) ?? true);
}
