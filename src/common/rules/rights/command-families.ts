/**
 * Which commands a yes for the whole chat covers, besides the very same one. A family declares which words
 * may follow its command. None of them can name a program, write outside the project or change settings. A
 * command that isn't declared here is asked about each time.
 */
interface CommandFamily {
  /** What the button calls it, if not by the command's own words. */
  label?: string;
  /** A pattern for each word that begins with a dash. */
  options?: string;
  /**
   * What its other words may be. Without this, it takes none.
   * - `any`: texts, or names in the repository. `name`: a single one.
   * - `new files`: files of the project, which need not exist yet. `files` and `tests`: existing ones.
   * - `same`: the words that the yes was for. `script`: the same script, and tests for it.
   * - `local page`: a page of a server on this computer.
   */
  takes?: "any" | "name" | "new files" | "files" | "tests" | "same" | "script" | "local page";
  /** The command does less than an edit of a file in the project, so a yes for edits covers it. */
  edits?: true;
  /** The app itself tells agents to look there, so it needs no yes. */
  isFree?: true;
}

/**
 * The label of all commands that run what the project itself says: those that take files or tests, and
 * Cargo's. A yes to one is a yes to all.
 */
const CHECKS = "tests and checks";
const QUIET = "-[qv]+|--(quiet|verbose)";
const NEW_BRANCH: CommandFamily = { label: "new branches", options: QUIET, takes: "name" };
const STASH: CommandFamily = {
  label: "git stash and git stash pop",
  options: `${QUIET}|-u|--(include-untracked|index|keep-index)`,
};
const PACKAGE_TEST: CommandFamily = {
  options:
    "-s|--(silent|run|ci|bail|coverage|verbose|runInBand|watch=false|watchAll=false|no-watch|reporter=(default|verbose|dot))",
  takes: "tests",
};
/** Only behind npm's `--`. Before it, npm would take `-t` for itself, and pass the text on as a file. */
const PICKED_TEST: CommandFamily = { ...PACKAGE_TEST, options: `-t|${PACKAGE_TEST.options}` };
const PACKAGE_SCRIPT: CommandFamily = { options: "-s|--(silent|quiet)", takes: "script" };
const LINT: CommandFamily = { ...PACKAGE_SCRIPT, takes: "files" };
const VITEST: CommandFamily = {
  options: "-t|--(run|coverage|bail=\\d+|reporter=(default|verbose|dot))",
  takes: "tests",
};
const PYTEST: CommandFamily = {
  options: "-[qvsxl]+|-k|--(lf|ff|quiet|verbose|no-header|exitfirst|maxfail=\\d+|tb=\\w+)",
  takes: "tests",
};
/** Any other word would name a module to run. */
const UNITTEST: CommandFamily = { label: CHECKS, options: "-[vqfbc]+" };
const CARGO: CommandFamily = {
  label: CHECKS,
  options: "-[qv]+|--(quiet|verbose|release|workspace|all|all-targets|lib|nocapture)",
};
const MEMORY: CommandFamily = { label: "reading this project's memory", takes: "any", isFree: true };
const JOBS: CommandFamily = { label: "reading this chat's jobs", takes: "any", isFree: true };
const SKILLS: CommandFamily = { label: "reading skills", takes: "any" };

const FAMILIES: Readonly<Record<string, CommandFamily>> = {
  "git add": { options: `${QUIET}|-[Au]|--(all|update)`, takes: "any" },
  "git commit": {
    options: `${QUIET}|-[aqvs]*m?|--(all|message|signoff|allow-empty|message=.*)`,
    takes: "any",
  },
  // With another word, git may take a folder for the remote repository, and run what the folder's settings
  // name.
  "git fetch": { options: `${QUIET}|-[pt]|--(prune|tags|no-tags)`, takes: "same" },
  "git pull": { options: `${QUIET}|-p|--(prune|ff-only|rebase|no-rebase|autostash)`, takes: "same" },
  "git push": { options: `${QUIET}|-u|--set-upstream`, takes: "same" },
  // Only a name may follow. A branch from another commit would bring that commit's settings for agents and
  // editors.
  "git checkout -b": NEW_BRANCH,
  "git switch -c": NEW_BRANCH,
  "git stash": STASH,
  "git stash push": STASH,
  "git stash pop": STASH,
  "git stash apply": STASH,
  "npm test": PACKAGE_TEST,
  "npm test --": PICKED_TEST,
  "npm run test --": PICKED_TEST,
  "npm t": PACKAGE_TEST,
  "npm run test": PACKAGE_TEST,
  "pnpm test": PACKAGE_TEST,
  "pnpm run test": PACKAGE_TEST,
  "yarn test": PACKAGE_TEST,
  "yarn run test": PACKAGE_TEST,
  "bun test": PACKAGE_TEST,
  "mise run test": PACKAGE_TEST,
  "npm run lint": LINT,
  "pnpm run lint": LINT,
  "yarn run lint": LINT,
  "npm run": PACKAGE_SCRIPT,
  "pnpm run": PACKAGE_SCRIPT,
  "yarn run": PACKAGE_SCRIPT,
  "bun run": PACKAGE_SCRIPT,
  "mise run": PACKAGE_SCRIPT,
  "turbo run": { takes: "same" },
  "npx turbo run": { takes: "same" },
  "node --test": { options: "--test-(only|reporter=(spec|dot|tap))", takes: "tests" },
  "node --check": { takes: "files" },
  "npx vitest": VITEST,
  "npx vitest run": VITEST,
  "npx jest": { options: "--(ci|bail|coverage|verbose|silent|runInBand|no-cache)|-[it]", takes: "tests" },
  "npx playwright test": { options: "--reporter=(list|line|dot)", takes: "tests" },
  "npx biome check": { takes: "files" },
  "npx eslint": { options: "--quiet", takes: "files" },
  "npx prettier --check": { takes: "files" },
  "npx tsc --noEmit": { options: "-p|--(project|pretty|skipLibCheck)", takes: "files" },
  "go test": { options: "-(v|race|short|cover|count=\\d+)", takes: "files" },
  pytest: PYTEST,
  "python -m pytest": PYTEST,
  "python3 -m pytest": PYTEST,
  "python -m unittest": UNITTEST,
  "python3 -m unittest": UNITTEST,
  "ruff check": { takes: "files" },
  mypy: { takes: "files" },
  "source .venv/bin/activate": { label: CHECKS },
  "source venv/bin/activate": { label: CHECKS },
  ". .venv/bin/activate": { label: CHECKS },
  ". venv/bin/activate": { label: CHECKS },
  "cargo test": { ...CARGO, takes: "any" },
  "cargo build": CARGO,
  "cargo check": CARGO,
  "cargo clippy": CARGO,
  curl: { options: "-[sSfiI]+", takes: "local page" },
  make: { options: "-s|-k|-j\\d*", takes: "same" },
  mkdir: { options: "-[pv]+", takes: "new files", edits: true },
  touch: { takes: "new files", edits: true },
  // The app's own commands: they show something to the user, or read something to the agent.
  "tamsel-plan": { options: "--(new|reason)", takes: "any" },
  "tamsel-memory search": MEMORY,
  "tamsel-memory show": MEMORY,
  "tamsel-memory tasks": MEMORY,
  "tamsel-memory task": MEMORY,
  "tamsel-job list": JOBS,
  "tamsel-job status": JOBS,
  "tamsel-job tail": JOBS,
  "tamsel-skills show": SKILLS,
  "tamsel-skills list": SKILLS,
};
const NAMES = Object.keys(FAMILIES).map((name) => name.split(" "));

/** With another NODE_ENV a script may work on the data of a live site. */
const HARMLESS_VARIABLE = /^(CI|FORCE_COLOR|NO_COLOR)=[\w-]*$|^NODE_ENV=(test|development)$/;
/** A project's own Python. Anything else there could be a program that an agent has named "git". */
const IN_VENV = /^(\.\/)?\.?venv\/bin\/(?=py|ruff|mypy)/;
const RUN_IN_VENV = /^(uv|poetry|pdm|pipenv) run (py|ruff|mypy)/;
const TEST_FILE = /(^|[/._-])(tests?|specs?|__tests__)([/._-]|$)/i;
/**
 * A file, perhaps with a test in it (`::name`), or a folder with all that it holds (`/...`). To programs,
 * other signs mean more: `{a,b}` and `*` name further files, and `@` brings options.
 */
const PLAIN_FILE = /^([\p{L}\p{M}\p{N}_./-]+?)(::[\p{L}\p{M}\p{N}_:]+|\/\.\.\.)?$/u;
/** Curl finds another server in an address with a backslash or an "@" than a browser does. */
const LOCAL_PAGE = /^http:\/\/((?:localhost|127\.0\.0\.1)(?::\d+)?)(?:\/[\w./?&=%-]*)?$/;
/** These options are followed by a text that the names of the tests contain. */
const NAMES_TESTS = /^-[kt]$/;
/** A word that picks the tests whose file name contains it. */
const FILTER = /^[\p{L}\p{M}\p{N}_-]+$/u;

interface FamilyMember extends Pick<CommandFamily, "isFree"> {
  /** The words under which the command is declared. */
  name: readonly string[];
  /** The same for all commands that one yes covers. */
  covers: readonly string[];
  label: string;
  /** The files that the command names: ordinary files or folders of the project, or names for new ones. */
  files: readonly string[];
  /** Whether the files must exist already. */
  areMade: boolean;
  /** The command's words that pick tests. If a file has such a name, the yes doesn't cover the command. */
  filters: readonly string[];
  edits: boolean;
  /** Set if the command only reads a page of this site, as a look in the browser does. */
  site?: string;
}

/** Undefined for a command that is in no family, or has words that its family doesn't declare. */
export function familyOf(command: readonly string[]): FamilyMember | undefined {
  const given = withoutFrame(command);
  const names = NAMES.filter((name) => name.every((word, at) => word === given[at]));
  const name = names.sort((one, other) => other.length - one.length)[0];
  if (!name) return undefined;
  const { options = "(?!)", takes, edits = false, isFree, ...family } = FAMILIES[name.join(" ")]!;
  const label = takes === "files" || takes === "tests" ? CHECKS : (family.label ?? name.join(" "));
  const rest = given.slice(name.length);
  const isText = (at: number) => takes === "tests" && NAMES_TESTS.test(rest[at - 1] ?? "");
  const free = rest.filter((word, at) => !word.startsWith("-") && !isText(at));
  // Words with a dash are checked behind "--" too, since an option that lacks its value takes the "--" for
  // it.
  const allowed = new RegExp(`^(?:--|${options})$`, "s");
  if (!rest.every((word) => !word.startsWith("-") || allowed.test(word))) return undefined;
  const same = takes === "same" ? free : takes === "script" ? free.slice(0, 1) : [];
  const covers = [label, ...same];
  const none = { files: [], areMade: false, filters: [] };
  const member = { name, covers, label: covers.join(" "), ...none, edits, isFree };
  if (takes === "same" || takes === "any") return member;
  if (takes === "local page") {
    const site = free.length === 1 ? LOCAL_PAGE.exec(free[0]!)?.[1] : undefined;
    return site ? { ...member, site } : undefined;
  }
  if (takes === "new files") return { ...member, files: free };
  if (!takes || takes === "name") return free.length === (takes ? 1 : 0) ? member : undefined;
  const isFilter = (word: string) => takes === "tests" && FILTER.test(word) && !TEST_FILE.test(word);
  const named = free.slice(same.length);
  const files = named.filter((word) => !isFilter(word)).map((word) => PLAIN_FILE.exec(word)?.[1] ?? "");
  const isDeclared = files.every((path) => (takes === "files" ? path : TEST_FILE.test(path)));
  return isDeclared ? { ...member, files, areMade: true, filters: named.filter(isFilter) } : undefined;
}

/** `CI=1 timeout 60` and the like change nothing in what runs, and `uv run pytest` is the project's own `pytest`. */
function withoutFrame(command: readonly string[]): readonly string[] {
  const [first = "", second = "", ...more] = command;
  if (HARMLESS_VARIABLE.test(first) || first === "time") return withoutFrame(command.slice(1));
  if (first === "pnpm" && second === "exec") return ["npx", ...more];
  const isFrame = first === "timeout" ? /^\d+[smh]?$/.test(second) : RUN_IN_VENV.test(command.join(" "));
  return isFrame ? withoutFrame(more) : [first.replace(IN_VENV, ""), ...command.slice(1)];
}
