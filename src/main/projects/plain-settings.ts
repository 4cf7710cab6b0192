/**
 * Reads what git would say of a usual repository's settings. A project may hold many repositories, and a start of an agent
 * would wait for a start of git for each.
 */
import { existsSync, lstatSync, readFileSync } from "node:fs";
import { join, resolve } from "node:path";
import { gitFolderOf } from "../base/files/git-folder.ts";
import { realPathIfMade } from "../base/files/links.ts";
import { readSmallFile } from "../base/files/small-file.ts";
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
}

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
    return { file, text };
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
