/**
 * Reads what git would say of a usual repository's settings. A project may hold many repositories, and a start of an agent
 * would wait for a start of git for each.
 */
import { existsSync, lstatSync, readFileSync, statSync } from "node:fs";
import { readdir, stat } from "node:fs/promises";
import { dirname, join, resolve } from "node:path";
import { gitFolderOf } from "../base/files/git-folder.ts";
import { withoutLineEnd } from "../base/files/lines.ts";
import { realPathIfMade } from "../base/files/links.ts";
import { readSmallFile } from "../base/files/small-file.ts";
import { codeOf } from "../base/files/whole-file.ts";
import { attempt } from "../base/thrown.ts";

export interface Setting {
  /** The file that it stands in. */
  file: string;
  /** In lower case, but for what stands in quotes there. */
  name: string;
  value: string;
}

interface SettingsFile {
  file: string;
  text: string;
  /** Where this checkout has its index. */
  gitFolder: string;
}

/** Git's looks print no file from there as it is, and most of these folders may hold very many. */
const NOT_SHOWN = new Set(["hooks", "lfs", "modules", "objects", "refs"]);
const MAX_BYTES = 256 * 1024;
const SECTION = /^\[([a-z\d-]+)(?:[ \t]+"([^"\\]*)")?\][ \t]*$/i;
/** The value has no sign that git reads in another way. */
const SETTING = /^[ \t]*([a-z][a-z\d-]*)[ \t]*=([ \t!$-:<-[\]-~]*)$/i;
const SAYS_NOTHING = /^[ \t]*([#;].*)?$/;

/**
 * The only file of settings of the repository whose checkout begins in the folder. Undefined where there may be several,
 * and where git would work in another folder, or pass over this one to a repository above. It blocks, so as not to queue
 * behind the search for nested repositories.
 */
export function settingsFileOf(folder: string): SettingsFile | undefined {
  return attempt(() => {
    const gitFolder = gitFolderOf(folder);
    const shared = sharedFolderOf(gitFolder);
    if (!shared) return undefined;
    const head = readSmallFile(join(gitFolder, "HEAD")) ?? "";
    const isWhole = ["objects", "refs"].every((name) => existsSync(join(shared, name)));
    if (!isWhole || !/^(ref:\s*refs\/|[\da-f]{40})/.test(head)) return undefined;

    const file = join(shared, "config");
    const found = lstatSync(file);
    if (!found.isFile() || found.size > MAX_BYTES) return undefined;
    const text = readFileSync(file, "utf8");
    const leadsElsewhere = ({ name, value }: Setting) =>
      name === "extensions.worktreeconfig" ||
      (name === "core.worktree" && realPathIfMade(resolve(gitFolder, value)) !== realPathIfMade(folder));
    if (/worktree/i.test(text) && (plainSettings(file, text)?.some(leadsElsewhere) ?? true)) return undefined;
    return { file, text, gitFolder };
  });
}

/**
 * A further checkout shares all but its index and its branch with the first one. Undefined for any other wording than git's
 * own for that, since what git makes of it need not be what the app would.
 */
function sharedFolderOf(gitFolder: string): string | undefined {
  const file = join(gitFolder, "commondir");
  if (!lstatSync(file, { throwIfNoEntry: false })) return gitFolder;
  return readSmallFile(file) === "../..\n" ? resolve(gitFolder, "../..") : undefined;
}

/**
 * Whether git's files for the checkout lie where git itself puts them: in its own `.git`, or in a folder that names this
 * checkout in return. By any others, which may have come with a copied folder, git would show what lies elsewhere.
 */
export async function hasOwnGitFolder(checkout: string): Promise<boolean> {
  const marker = join(checkout, ".git");
  try {
    const gitFolder = gitFolderOf(checkout);
    const shared = sharedFolderOf(gitFolder);
    const found = lstatSync(marker);
    if (!shared || found.isSymbolicLink() || hasAlternates(shared)) return false;
    if (await hasLinks(shared)) return false;
    return found.isDirectory()
      ? shared === gitFolder
      : realPathIfMade(checkoutNamedIn(gitFolder)) === realPathIfMade(checkout);
  } catch {
    return false;
  }
}

/** Git shows what many of its files say, such as the steps of a rebase, and would read on through a link. */
async function hasLinks(gitFolder: string): Promise<boolean> {
  const entriesOf = (name: string, recursive = false) =>
    readdir(join(gitFolder, name), { withFileTypes: true, recursive });
  const top = await entriesOf("");
  const shown = top.filter((entry) => entry.isDirectory() && !NOT_SHOWN.has(entry.name));
  const below = await Promise.all([
    ...["objects", "objects/pack"].map((name) => entriesOf(name)),
    ...shown.map(({ name }) => entriesOf(name, true)),
  ]);
  // Many share their hooks by a link.
  const others = top.filter(({ name }) => name !== "hooks");
  const links = [others, ...below].flat().filter((entry) => entry.isSymbolicLink());
  const paths = links.map(({ parentPath, name }) => join(parentPath, name));
  // Many share what git is to ignore, too. No look says what stands there.
  const shownLinks = paths.filter((path) => path !== join(gitFolder, "info", "exclude"));
  return (await Promise.all(shownLinks.map(leadsSomewhere))).includes(true);
}

/** While a file is open in Emacs, a link beside it names the user, and no file. */
async function leadsSomewhere(link: string): Promise<boolean> {
  return stat(link).then(
    () => true,
    (error) => codeOf(error) !== "ENOENT",
  );
}

/** The file names where else git finds commits. Claude's sandbox leaves an empty one. */
function hasAlternates(gitFolder: string): boolean {
  const found = statSync(join(gitFolder, "objects", "info", "alternates"), { throwIfNoEntry: false });
  return found !== undefined && found.size > 0;
}

/** A further checkout is named by its `.git`, and a repository inside another one by a setting. */
function checkoutNamedIn(gitFolder: string): string {
  const marker = readSmallFile(join(gitFolder, "gitdir"));
  if (marker !== null) return dirname(resolve(gitFolder, withoutLineEnd(marker)));
  const file = join(gitFolder, "config");
  const settings = plainSettings(file, readSmallFile(file) ?? "");
  return resolve(gitFolder, settings?.findLast(({ name }) => name === "core.worktree")?.value ?? "");
}

/** Undefined for a text in which there is more than git itself usually writes, and for one that names further files. */
export function plainSettings(file: string, text: string): Setting[] | undefined {
  const settings: Setting[] = [];
  let section = "";
  for (const line of text.split(/\r?\n/)) {
    const [isSection, name = "", part] = SECTION.exec(line) ?? [];
    const [isSetting, key = "", written = ""] = SETTING.exec(line) ?? [];
    const value = written.trim();
    if (isSection) section = `${name.toLowerCase()}.${part === undefined ? "" : `${part}.`}`;
    else if (isSetting && section && !value.includes("\t"))
      settings.push({ file, name: section + key.toLowerCase(), value });
    else if (!SAYS_NOTHING.test(line)) return undefined;
  }
  return settings.some(({ name }) => /^include(if)?\./.test(name)) ? undefined : settings;
}
