/** What a repository brings along that could start programs: its settings and hooks, and files that others obey. */
import { existsSync, statSync } from "node:fs";
import { basename, delimiter, dirname, isAbsolute, join, resolve } from "node:path";
import { holdsPath } from "../../common/rules/projects/folder-path.ts";
import { upwardsFrom, upwardsInCheckout } from "../base/files/folders-above.ts";
import { withoutLineEnd } from "../base/files/lines.ts";
import { realPathIfMade } from "../base/files/links.ts";
import { steeringFilesIn } from "../base/files/steering-files-in.ts";
import type { RunResult } from "../base/programs/run-program.ts";
import type { Environment } from "../base/system.ts";
import { attempt } from "../base/thrown.ts";
import { repositoriesInIndex } from "./git-index.ts";
import { linkedFrom, linkedSettings } from "./linked-settings.ts";
import { hasOwnGitFolder, plainSettings, type Setting, settingsFileOf } from "./plain-settings.ts";
import { isBareRepository, SteeringOnDisk } from "./steering-on-disk.ts";

/** Without it git takes any folder with `HEAD`, `objects` and `refs` for a repository, and a clone can bring one. */
export const BARE_SETTING = "safe.bareRepository";
/** The settings whose programs git, or the user's own filter for large files, starts when it only compares files. */
const PROGRAM_SETTINGS =
  /^(core\.fsmonitor|filter\..*\.(clean|smudge|process|required)|lfs\..*\.(clean|smudge))$/s;
/** A file without these words has none of them. */
const MAY_NAME_PROGRAMS = /filter|fsmonitor|include|worktreeconfig|lfs(\.|\s*"[e\\])/i;
/** With one of these, only git can tell what a clone fetches, or what its index says. */
const MAY_FETCH = /partialclone|promisor|include|worktreeconfig|objectformat/i;
const NO_SETTINGS: readonly string[][] = [];
/**
 * The settings of a repository that name no program, or none that runs when git only looks. A clone that fetches what it
 * lacks as it looks isn't among them.
 */
const NAMES_NONE = new RegExp(
  `^(${[
    "core\\.(repositoryformatversion|filemode|bare|worktree|logallrefupdates|ignorecase|precomposeunicode|symlinks)",
    "core\\.(autocrlf|safecrlf|eol|whitespace|longpaths|quotepath|abbrev|compression|sharedrepository|excludesfile)",
    "core\\.(hookspath|editor|sshcommand|untrackedcache|preloadindex|commitgraph|sparsecheckout(cone)?)",
    // Then git does it by itself.
    "core\\.fsmonitor\n(true|false)$",
    "remote\\..*\\.(url|pushurl|fetch|push|prune|tagopt|gh-resolved)",
    "(alias|branch|submodule|url|http|https|credential|difftool|mergetool)\\..*",
    "lfs\\..*\\.(access|locksverify)",
    "extensions\\.(noop|objectformat|compatobjectformat|refstorage|preciousobjects|worktreeconfig|relativeworktrees)",
    "(user|author|committer|init|fetch|pull|push|merge|rebase|commit|tag|status|color|advice|gc|lfs)\\.[^.]+",
    "(maintenance|index|feature|pack|rerere|checkout|column|blame|grep|gui)\\.[^.]+",
  ].join("|")})(\n|$)`,
);
/** Those of a usual partial clone. It fetches what it lacks as soon as git looks, and others may say by which program. */
const FETCHES_PLAINLY = new RegExp(
  `^(${[
    "core\\.(repositoryformatversion|filemode|bare|logallrefupdates|ignorecase|precomposeunicode|symlinks)",
    "core\\.(autocrlf|eol|longpaths|sparsecheckout(cone)?)",
    "remote\\..*\\.url\n(https://|ssh://|[\\w.-]+@[\\w.-]+:).*",
    "remote\\..*\\.(fetch|push|prune|tagopt|gh-resolved|promisor|partialclonefilter)",
    "(branch|submodule)\\..*",
    "extensions\\.(partialclone|objectformat|refstorage|worktreeconfig|relativeworktrees)",
    "(user|author|committer|init|pull|push|merge|rebase|commit|tag|status|color|advice|gc)\\.[^.]+",
  ].join("|")})(\n|$)`,
);
/** Git shows what stands in there in the place of a commit. */
const SHOWN_FILE = /^blame\.ignorerevsfile\n(.*)/s;
/** When the user names one for every repository, each decides what lies there. */
const SHOWN_EVERYWHERE = /^blame\.ignorerevsfile\n[^/~%]/;
/** The other file may be another project's, with its addresses and tokens. */
const INCLUDES = /^include(if\..*)?\.path(\n|$)/s;
const IS_PARTIAL = /^(extensions\.partialclone|remote\..*\.promisor)(\n|$)/;
/** The app's own looks ask for nothing that heeds these: signatures, merges made anew, and a written index. */
const AGENTS_LOOK: readonly string[][] = [
  [BARE_SETTING, "explicit"],
  ["log.showSignature", "false"],
  ...["gpg", "gpg.openpgp", "gpg.ssh", "gpg.x509"].map((name) => [`${name}.program`, "false"]),
  ["gpg.ssh.defaultKeyCommand", ""],
  ["log.diffMerges", "separate"],
  ["diff.submodule", "short"],
  ["status.submoduleSummary", "false"],
  ["diff.autoRefreshIndex", "false"],
  // A partial clone would note in its settings that it fetches what it lacks. With this value git doesn't begin to.
  ["fetch.parallel", "-1"],
];
/** The settings with a command that git starts. */
const STARTS_PROGRAM =
  /^(filter\..*\.(clean|smudge|process)|diff\.(external|.*\.(command|textconv))|merge\..*\.driver|core\.(fsmonitor|editor|pager|sshcommand|askpass)|alias\..*|credential\..*|gpg\..*program|sequence\.editor)$/s;
/** Those of the user's settings by which it does so when it looks. */
const STARTED_BY_LOOKS =
  /^(filter\..*\.(clean|smudge|process)|diff\.(external|.*\.(command|textconv))|core\.fsmonitor)$/s;
/** Python first looks where it is started for whatever such a call needs, and npx for the program itself. */
const LOADS_FROM_FOLDER = /\bpy[^/\\]* -\w*[cm]|\bnpx\b/;
const BETWEEN_WORDS = /[\s"';|&()!=]+/;

/** Of those inside one another. Each costs a few starts of git. */
const MOST_REPOSITORIES = 60;
/** Below the home folder. */
const USERS_SETTINGS = [".gitconfig", ".config/git/config"];

interface Fetching {
  /** Git would fetch what the repository lacks in a way of the repository's own. */
  fetches: boolean;
  /** Where it looks for the repositories inside. There need not be one yet. */
  inner: string[];
}

interface OwnPrograms extends Fetching {
  /** The repository's settings and hooks have git start programs even when it only looks. */
  isTrap: boolean;
  /** Its settings have git work in another folder, or show or read a file from there. */
  isElsewhere?: boolean;
}

/** What git said, and the files that it had it from. */
interface Listed {
  settings: Setting[];
  files: string[];
  state: string;
}

interface Needs {
  home: string;
  /** Runs git in the folder. */
  run(folder: string, ...args: string[]): Promise<RunResult>;
  runWith(
    folder: string,
    args: string[],
    options: { env?: Environment; onlyLooks?: boolean },
  ): Promise<RunResult>;
  isInRepository(folder: string): Promise<boolean>;
  runEnv(): Environment;
}

export function createRepositoryPrograms({ home, run, runWith, isInRepository, runEnv }: Needs) {
  const onDisk = new SteeringOnDisk(home);
  /** By the repository. The user's alone are under "". */
  const listed = new Map<string, Promise<Listed>>();
  /** By the repository, with the files that told it. */
  const knownPrograms = new Map<string, OwnPrograms & { files: string[]; state: string }>();

  /** Git then looks without starting what the repository names. As variables, because `-c` can't name a filter that has "=" in its name. Null when git gave no answer. */
  async function withoutOwnPrograms(folder: string, further = NO_SETTINGS): Promise<Environment | null> {
    const isPlain = hasPlainSettings(folder);
    const own = isPlain ? [] : await ownProgramSettings(folder);
    if (!own) return null;
    const settings = [
      ["core.hooksPath", "/dev/null"],
      ...(await usersProgramsIn(folder)).flatMap(keptOut),
      ...own.map((name) => [name, ""]),
      ...further,
    ];
    const first = further === NO_SETTINGS ? Number(runEnv().GIT_CONFIG_COUNT) || 0 : 0;
    const variables = settings.flatMap(([name, value], at) => [
      [`GIT_CONFIG_KEY_${first + at}`, name],
      [`GIT_CONFIG_VALUE_${first + at}`, value],
    ]);
    return {
      ...Object.fromEntries(variables),
      GIT_CONFIG_COUNT: String(first + settings.length),
      // A partial clone would fetch what it lacks, with a program of its own choice.
      GIT_ALLOW_PROTOCOL: "",
      // Should that `.git` be no repository, git must not go on to one above it, whose settings were not read.
      ...(isPlain && { GIT_CEILING_DIRECTORIES: dirname(folder) }),
    };
  }

  /** The variables for an agent's own look. They are whole, since its shell need not have the app's. */
  const agentsLook = (folder: string) => withoutOwnPrograms(folder, AGENTS_LOOK);

  /** The user's own settings by which git, as it looks there, would start what the repository holds. */
  async function usersProgramsIn(folder: string): Promise<Setting[]> {
    const top = repositoryOf(realPathIfMade(folder));
    const isInside = (word: string) => {
      const path = resolve(top, word);
      return holdsPath(top, path) && isFile(path);
    };
    return (await listedIn("")).filter(
      ({ name, value }) =>
        STARTED_BY_LOOKS.test(name) &&
        (LOADS_FROM_FOLDER.test(value) || value.split(BETWEEN_WORDS).some(isInside)),
    );
  }

  async function ownProgramSettings(folder: string): Promise<string[] | null> {
    const names = (await ownSettings(folder, "--name-only"))?.filter((name) => PROGRAM_SETTINGS.test(name));
    // A variable can't name what isn't UTF-8.
    return names?.every((name) => !name.includes("\ufffd")) ? names : null;
  }

  /**
   * Those that stand in the repository itself, each as its name, and its value on a further line. Git lists them all: with a
   * pattern it also fails when it finds nothing, as if it had been stopped.
   */
  async function ownSettings(folder: string, ...form: string[]): Promise<string[] | null> {
    const { ok, stdout } = await run(folder, "config", "-z", "--show-scope", "--list", ...form);
    if (!ok) return null;
    return [...stdout.matchAll(/([^\0]*)\0([^\0]*)\0/g)].flatMap(([, scope, setting]) =>
      scope === "local" || scope === "worktree" || SHOWN_EVERYWHERE.test(setting!) ? [setting!] : [],
    );
  }

  /** What is told of the folder's repository, and of those inside, as git looks into them too. Null for one too many. */
  async function toldOfAll<Told extends Pick<Fetching, "inner">>(
    look: (folder: string) => Promise<Told>,
    folder: string,
    seen = new Set<string>(),
  ): Promise<(Told | null)[]> {
    // A copied one may lead back to itself, by ever longer ways.
    const real = realPathIfMade(folder);
    if (seen.has(real)) return [];
    if (seen.size === MOST_REPOSITORIES) return [null];
    seen.add(real);
    const own = await look(folder);
    // One may have come since.
    const inner = own.inner.filter(isRepository);
    return [own, ...(await Promise.all(inner.map((path) => toldOfAll(look, path, seen)))).flat()];
  }

  /** Each start of an agent asks it, so git is started only where the files don't tell. */
  async function fetching(folder: string): Promise<Fetching> {
    return (await toldByFiles(folder)) ?? ownPrograms(folder);
  }

  /** Without those of the repositories inside. Looked up anew once one of the files has changed that tell it. */
  async function ownPrograms(folder: string): Promise<OwnPrograms> {
    const before = knownPrograms.get(folder);
    if (before && stateOf(before.files) === before.state) return before;

    const names = ["config", "config.worktree", "commondir", "index"].flatMap((name) => ["--git-path", name]);
    const { ok, stdout } = await run(folder, "rev-parse", "--show-toplevel", ...names);
    if (!ok) {
      const isTrap = await isInRepository(folder);
      return { isTrap, fetches: isTrap, inner: [] };
    }
    const [top = "", ...inGit] = stdout.split("\n").filter(Boolean);
    // Its settings have git work elsewhere, and look into the repositories there.
    if (realPathIfMade(resolve(top)) !== realPathIfMade(repositoryOf(folder)))
      return { isTrap: true, isElsewhere: true, fetches: true, inner: [] };
    const own = upwardsInCheckout(folder).map((path) => join(path, ".git"));
    const files = [...own, ...inGit.map((path) => resolve(folder, path))];
    const state = stateOf(files);
    const [settings, hook, inner] = await Promise.all([
      ownSettings(folder),
      run(folder, "rev-parse", "--git-path", "hooks/post-index-change"),
      repositoriesIn(folder),
    ]);
    // A name that isn't UTF-8 has become another one.
    const isFound = hook.ok && !hook.stdout.includes("\ufffd");
    if (!settings || !isFound || !inner) return { isTrap: true, fetches: true, inner: [] };
    const hookFile = resolve(folder, withoutLineEnd(hook.stdout));
    const includes = settings.some((setting) => INCLUDES.test(setting));
    const includesOwn = includes && (await includesOnlyOwn(top, dirname(resolve(folder, inGit[0]!))));
    // What stands in the included files is among the settings.
    const programs = settings.filter(
      (setting) => !NAMES_NONE.test(setting) && !(includesOwn && INCLUDES.test(setting)),
    );
    if (existsSync(hookFile)) programs.push(`${hookFile} ${stateOf([hookFile])}`);
    const isTrap = programs.length > 0;
    const fetches =
      settings.some((setting) => IS_PARTIAL.test(setting)) &&
      !settings.every((setting) => FETCHES_PLAINLY.test(setting));
    const shown = settings.flatMap((setting) => SHOWN_FILE.exec(setting)?.[1] ?? []);
    const isOwn = (path: string) =>
      !/^[~%]/.test(path) && holdsPath(realPathIfMade(top), realPathIfMade(resolve(top, path)));
    const isElsewhere = !shown.every(isOwn) || (includes && !includesOwn);
    const known = {
      ...{ files: [...files, hookFile], state: [state, stateOf([hookFile])].join() },
      ...{ isTrap, isElsewhere, fetches, inner },
    };
    // A folder's name may hold a line break. And the included files aren't among those that are followed.
    if (inGit.length === 4 && !includes) knownPrograms.set(folder, known);
    return known;
  }

  /** Whether the repository's settings include only files of its own, which an agent may read anyway. */
  async function includesOnlyOwn(top: string, gitFolder: string): Promise<boolean> {
    const { ok, stdout } = await run(top, "config", "-z", "--show-scope", "--show-origin", "--list");
    const found = stdout.matchAll(/([^\0]*)\0(?:file:)?([^\0]*)\0([^\0\n]*)\n?([^\0]*)\0/g);
    const from = (place: string, path: string) => (isAbsolute(path) ? path : `${place}/${path}`);
    const folder = realPathIfMade(gitFolder);
    // A further checkout has the settings of the first one, which lie beside its `.git`.
    const shared = basename(folder) === ".git" ? [folder, dirname(folder)] : [folder];
    const isOwn = (file: string, value: string) => {
      // Not put in order first: the system goes up from where a link leads.
      const path = realPathIfMade(from(dirname(from(top, file)), value));
      const isInside = holdsPath(realPathIfMade(top), path) || shared.includes(dirname(path));
      return isInside && !/^[~%]/.test(value);
    };
    return (
      ok &&
      [...found].every(
        ([, scope, file, name, value]) =>
          (scope !== "local" && scope !== "worktree") ||
          !INCLUDES.test(name!) ||
          // Whether a condition holds may change with the branch.
          (name === "include.path" && isOwn(file!, value!)),
      )
    );
  }

  /** Where the folder's repository knows further ones inside it. Null when git gave no answer. */
  async function repositoriesIn(folder: string): Promise<string[] | null> {
    const told = await toldByFiles(folder);
    if (told) return told.inner;
    const { ok, stdout } = await runWith(folder, ["ls-files", "-z", "--stage", ":/"], { onlyLooks: true });
    if (!ok) return null;
    // There may be a hundred thousand files, and a pattern that begins with a plain letter is found at once. Usually it
    // says 160000, but git heeds only some bits of that.
    const inner = [...stdout.matchAll(/(?<=[1357])6[0-7]{4} [\da-f]{40,64} \d\t([^\0]*)/g)];
    const paths = inner.map(([, path]) => resolve(folder, path!));
    return paths.some((path) => path.includes("\ufffd")) ? null : paths;
  }

  /**
   * All that lies in the folder by which others know what to run: what is known by its name, and where git looks for hooks,
   * further settings and repositories, although nothing may be there yet. By their real paths. Null when nobody can tell.
   */
  async function steeringInside(folder: string): Promise<string[] | null> {
    const top = realPathIfMade(folder);
    const [lying, namedAround, own] = await Promise.all([onDisk.in(top), placesNamedIn(top), fetching(top)]);
    const clones = lying?.filter((path) => basename(path) === ".git").map(dirname) ?? [];
    if (!lying || clones.length > MOST_REPOSITORIES) return null;
    const inner = clones.filter((path) => path !== top);
    const [inClones, theirs] = await Promise.all([
      Promise.all(inner.map(placesNamedByGit)),
      Promise.all(inner.map(fetching)),
    ]);
    const named = [...namedAround, ...inClones.flat()];
    const places = named.flatMap((path) => [path, realPathIfMade(path)]);
    const inside = places.filter((path) => holdsPath(top, path) && path !== top);
    // The link could be replaced.
    if (inside.some((path) => realPathIfMade(path) !== path)) return null;
    const known = [own, ...theirs].flatMap(({ inner }) => inner);
    const empty = known.filter((path) => holdsPath(top, path) && !isRepository(path));
    const steering = [...lying, ...inside, ...empty];
    return [...new Set([...steering, ...(await linkedFrom(steering, top))])];
  }

  function inHome(value: string): string {
    return value.replace(/^~(?=\/)/, home);
  }

  /** What the settings of the folder's repository, and the user's, have programs obey, whatever its name. */
  async function placesNamedIn(folder: string): Promise<string[]> {
    const top = repositoryOf(realPathIfMade(folder));
    const named = [placesNamedByGit(top), linkedSettings(home, top), linkedFrom(steeringFilesIn(top), top)];
    return (await Promise.all(named)).flat();
  }

  /** Where git looks for hooks and further settings, and the scripts in the repository that it starts. */
  async function placesNamedByGit(repository: string): Promise<string[]> {
    const places: string[] = [];
    const scripts: string[] = [];
    for (const { file, name, value } of await settingsFor(repository)) {
      const place = inHome(value);
      if (!place) continue;
      if (STARTS_PROGRAM.test(name))
        scripts.push(...value.split(BETWEEN_WORDS).map((word) => resolve(repository, word)));
      if (name === "core.hookspath") places.push(resolve(repository, place));
      if (INCLUDES.test(name)) places.push(resolve(dirname(file), place));
    }
    return [...places, ...scripts.filter(isFile).map(realPathIfMade)];
  }

  /** The user's and the repository's. Git is asked for the user's once, and beside that only in an unusual repository. */
  async function settingsFor(repository: string): Promise<Setting[]> {
    const own = settingsFileOf(repository);
    const plain = own && plainSettings(own.file, own.text);
    if (!plain) return listedIn(repository);
    const users = await listedIn("");
    // Some of the user's may hold only in certain repositories.
    const holdAnywhere = users.every(({ name }) => !name.startsWith("includeif."));
    return holdAnywhere ? [...users, ...plain] : listedIn(repository);
  }

  /** Listed anew once one of the files has changed. */
  async function listedIn(repository: string): Promise<Setting[]> {
    const before = listed.get(repository);
    const known = await before;
    if (known && stateOf(known.files) === known.state) return known.settings;
    // Somebody else may have asked meanwhile.
    if (listed.get(repository) === before) listed.set(repository, listIn(repository));
    return (await listed.get(repository)!).settings;
  }

  async function listIn(repository: string): Promise<Listed> {
    const folder = repository || home;
    // The home folder may be a repository too.
    const env = repository ? {} : { GIT_DIR: "/dev/null" };
    const { ok, stdout } = await runWith(folder, ["config", "-z", "--show-origin", "--list"], { env });
    const found = stdout.matchAll(/file:([^\0]*)\0([^\0\n]*)\n?([^\0]*)\0/g);
    const settings = [...found].map(([, origin, name, value]) => ({
      file: resolve(folder, origin!),
      name: name!,
      value: value!,
    }));
    const usual = USERS_SETTINGS.map((name) => join(home, name));
    const files = [...new Set([...usual, ...settings.map(({ file }) => file)])];
    // Without an answer it is asked again the next time.
    return { settings, files, state: ok ? stateOf(files) : "" };
  }

  return {
    withoutOwnPrograms,
    agentsLook,
    /** Whether git, even when it only looks there, would start a program that the repository itself names. */
    namesPrograms: async (folder: string) =>
      (await toldOfAll(ownPrograms, folder)).some((told) => !told || told.isTrap),
    /** Whether it would start what the repository holds because the user's own settings say so. */
    lendsPrograms: async (folder: string) => (await usersProgramsIn(folder)).length > 0,
    /**
     * Whether git would show there what lies in another folder, as the repository itself has it do. Also where it holds the
     * home folder: then the user's own files are in it, and those of other projects.
     */
    async leadsElsewhere(folder: string): Promise<boolean> {
      const top = repositoryOf(folder);
      if (!isRepository(top)) return false;
      if (holdsPath(realPathIfMade(top), realPathIfMade(home)) || !(await hasOwnGitFolder(top))) return true;
      return Boolean((await ownPrograms(folder)).isElsewhere);
    },
    /** Whether it would do so to fetch what a partial clone lacks. */
    fetchesItsOwnWay: async (folder: string) =>
      (await toldOfAll(fetching, folder)).some((told) => !told || told.fetches),
    steeringInside,
  };
}

/** A filter that gets all that it works on from git may as well be started elsewhere. */
function keptOut({ name, value }: Setting): string[][] {
  if (name.startsWith("diff.")) return [];
  const isFilter = name.startsWith("filter.");
  const isMovable = isFilter && LOADS_FROM_FOLDER.test(value);
  const required = isFilter ? [[name.replace(/[^.]+$/, "required"), ""]] : [];
  return [[name, isMovable ? `cd / && ${value}` : ""], ...required];
}

function isFile(path: string): boolean {
  return attempt(() => statSync(path).isFile()) ?? false;
}

function isRepository(folder: string): boolean {
  return existsSync(join(folder, ".git"));
}

/** The root of its checkout, or the folder itself. */
function repositoryOf(folder: string): string {
  return upwardsInCheckout(folder).at(-1)!;
}

/** Changes with each of the files. */
function stateOf(files: Iterable<string>): string {
  const states = [...files].map((file) => attempt(() => statSync(file)));
  return states.map((state) => state && `${state.ino} ${state.size} ${state.ctimeMs}`).join();
}

/** Nearly every repository is a usual one, whose files tell this without a start of git. Undefined for any other. */
async function toldByFiles(folder: string): Promise<Fetching | undefined> {
  const above = upwardsFrom(folder);
  if (!above.some((path) => isRepository(path) || isBareRepository(path)))
    return { fetches: false, inner: [] };
  const own = settingsFileOf(folder);
  if (!own || MAY_FETCH.test(own.text)) return undefined;
  const inner = await repositoriesInIndex(own.gitFolder);
  return inner && { fetches: false, inner: inner.map((path) => join(folder, path)) };
}

/**
 * Whether the folder is a repository's root, and its one file of settings can name no program. Nearly every one is, and
 * knowing it saves a start of git before each turn.
 */
function hasPlainSettings(folder: string): boolean {
  // A ceiling is one of a list of folders, and is compared with the real path.
  if (folder.includes(delimiter) || realPathIfMade(folder) !== folder) return false;
  const own = settingsFileOf(folder);
  return own !== undefined && !MAY_NAME_PROGRAMS.test(own.text);
}
