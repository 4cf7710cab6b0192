/**
 * What a yes for the whole chat covers of an agent's commands, besides the same one word for word. Whatever words follow
 * such a command as they are declared here, they name no program, write nothing elsewhere and change no settings. What
 * nobody has declared is asked about.
 */
interface CommandFamily {
  /** As the button names it, where that isn't by its own words. */
  label?: string;
  /** A pattern for each word that begins with a dash. */
  options?: string;
  /**
   * Its other words. Without it there are none. `any` can only be text, or names in the repository. `name` is a single
   * one. `new files` are such of the project, perhaps not there yet. `files` are there, and so are `tests`. `same` are
   * those that the yes was for. `script` is the same one, and tests for it. `local page` is one of a server here.
   */
  takes?: "any" | "name" | "new files" | "files" | "tests" | "same" | "script" | "local page";
  /** It does less than an edit of a file in the project, so a yes for those covers it. */
  edits?: true;
  /** The app itself tells agents to look there, so it needs no yes. */
  isFree?: true;
}

/** Each runs what the project says, so a yes to one is a yes to all: those that take files or tests, and Cargo's. */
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
/** Before the dashes, npm would take the option for itself, and hand on its text as a file. */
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
  // Git takes a folder of another name for the other side, and runs what that names.
  "git fetch": { options: `${QUIET}|-[pt]|--(prune|tags|no-tags)`, takes: "same" },
  "git pull": { options: `${QUIET}|-p|--(prune|ff-only|rebase|no-rebase|autostash)`, takes: "same" },
  "git push": { options: `${QUIET}|-u|--set-upstream`, takes: "same" },
  // From another commit it would bring that one's settings for agents and editors.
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
  // The app's own: what it shows to the user, and what it reads to the agent.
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
 * Perhaps with a test in it, or for all that the folder holds. Programs make more of other signs: `{a,b}` and `*` name
 * further files, `@` brings options.
 */
const PLAIN_FILE = /^([\p{L}\p{M}\p{N}_./-]+?)(::[\p{L}\p{M}\p{N}_:]+|\/\.\.\.)?$/u;
/** Curl finds another server in an address with a backslash or an "@" than a browser does. */
const LOCAL_PAGE = /^http:\/\/((?:localhost|127\.0\.0\.1)(?::\d+)?)(?:\/[\w./?&=%-]*)?$/;
/** Behind these stands what the names of the tests hold. */
const NAMES_TESTS = /^-[kt]$/;
/** It picks the tests whose file's name holds it. */
const FILTER = /^[\p{L}\p{M}\p{N}_-]+$/u;

interface FamilyMember extends Pick<CommandFamily, "isFree"> {
  /** The words under which it is declared. */
  name: readonly string[];
  /** Alike for all that one yes covers. */
  covers: readonly string[];
  label: string;
  /** Its words name them, and they must be ordinary files or folders of the project, or could become such. */
  files: readonly string[];
  /** They must be there already. */
  areMade: boolean;
  /** Its words that pick tests, unless there is a file of that name. */
  filters: readonly string[];
  edits: boolean;
  /** It only reads a page of this one, as a look in the browser does. */
  site?: string;
}

/** Undefined for a command that belongs to none, or is told something that its family doesn't declare. */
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
  // Also behind "--", which an option that misses its value would take for it.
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
