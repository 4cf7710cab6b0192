/**
 * Where in a folder others learn what to run: files that are known by their name, and the places where git's settings have it
 * look. Codex's sandbox keeps them.
 */
import { existsSync, statSync } from "node:fs";
import { basename, dirname, join, resolve } from "node:path";
import { holdsPath } from "../../common/rules/projects/folder-path.ts";
import { upwardsInCheckout } from "../base/files/folders-above.ts";
import { realPathIfMade } from "../base/files/links.ts";
import { steeringFilesIn } from "../base/files/steering-files-in.ts";
import type { RunResult } from "../base/programs/run-program.ts";
import type { Environment } from "../base/system.ts";
import { attempt } from "../base/thrown.ts";
import { linkedFrom, linkedSettings } from "./linked-settings.ts";
import { plainSettings, type Setting, settingsFileOf } from "./plain-settings.ts";
import { SteeringOnDisk } from "./steering-on-disk.ts";

/** The settings with a command that git starts. */
const STARTS_PROGRAM =
  /^(filter\..*\.(clean|smudge|process)|diff\.(external|.*\.(command|textconv))|merge\..*\.driver|core\.(fsmonitor|editor|pager|sshcommand|askpass)|alias\..*|credential\..*|gpg\..*program|sequence\.editor)$/s;
const BETWEEN_WORDS = /[\s"';|&()!=]+/;
/** Git lists the settings of each. */
const MOST_REPOSITORIES = 60;
/** Below the home folder. */
const USERS_SETTINGS = [".gitconfig", ".config/git/config"];
/** The other file may be another project's. */
const INCLUDES = /^include(if\..*)?\.path(\n|$)/s;

/** What git said, and the files that it had it from. */
interface Listed {
  settings: Setting[];
  files: string[];
  state: string;
}

interface Needs {
  home: string;
  runWith(folder: string, args: string[], options: { env?: Environment }): Promise<RunResult>;
  /** Where the folder's repository knows further ones inside it. Null when git gave no answer. */
  repositoriesIn(folder: string): Promise<string[] | null>;
}

export function createSteeringInside({ home, runWith, repositoriesIn }: Needs) {
  const onDisk = new SteeringOnDisk(home);
  /** By the repository. The user's alone are under "". */
  const listed = new Map<string, Promise<Listed>>();

  /**
   * All that lies in the folder by which others know what to run: what is known by its name, and where git looks for hooks,
   * further settings and repositories, although nothing may be there yet. By their real paths. Null when nobody can tell.
   */
  async function steeringInside(folder: string): Promise<string[] | null> {
    const top = realPathIfMade(folder);
    const [lying, namedAround, own] = await Promise.all([
      onDisk.in(top),
      placesNamedIn(top),
      repositoriesIn(top),
    ]);
    const clones = lying?.filter((path) => basename(path) === ".git").map(dirname) ?? [];
    if (!lying || clones.length > MOST_REPOSITORIES) return null;
    const inner = clones.filter((path) => path !== top);
    const [inClones, theirs] = await Promise.all([
      Promise.all(inner.map(placesNamedByGit)),
      Promise.all(inner.map(repositoriesIn)),
    ]);
    const named = [...namedAround, ...inClones.flat()];
    const places = named.flatMap((path) => [path, realPathIfMade(path)]);
    const inside = places.filter((path) => holdsPath(top, path) && path !== top);
    // The link could be replaced.
    if (inside.some((path) => realPathIfMade(path) !== path)) return null;
    const known = [own, ...theirs].flatMap((paths) => paths ?? []);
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

  return steeringInside;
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
