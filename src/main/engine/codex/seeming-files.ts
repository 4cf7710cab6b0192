/**
 * Where a sandbox keeps a missing file from being made, an empty one lies on the real disk for as long as a command runs, and
 * stays when Codex is ended with it. Git passes over these, so that nobody commits them and no branch with such a file is
 * refused, and they go with the last Codex that works there.
 */
import { appendFileSync, existsSync, lstatSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { dirname, join, relative } from "node:path";
import { textOf } from "../../../common/rules/loose-json.ts";
import { holdsPath } from "../../../common/rules/projects/folder-path.ts";
import { upwardsInCheckout } from "../../base/files/folders-above.ts";
import { gitFolderOf } from "../../base/files/git-folder.ts";
import { isLink, realPathIfMade } from "../../base/files/links.ts";
import { readSmallFile } from "../../base/files/small-file.ts";
import { openStoreFile } from "../../base/files/store-file.ts";
import type { ReportError } from "../../base/reporting.ts";
import { attempt } from "../../base/thrown.ts";

export type SeemingFiles = ReturnType<typeof createSeemingFiles>;

/** They are noted in `file`, so that the next start finds those of an app that was killed. */
export function createSeemingFiles(file: string, report: ReportError) {
  const store = openStoreFile({ file, field: "files", report });
  /** By path, with the list in which git passes over it. That is empty outside a repository. */
  let noted: Map<string, string> | undefined;
  const held = () =>
    (noted ??= new Map(Object.entries(store.read()).map(([path, list]) => [path, textOf(list)])));
  /** The folder of each Codex that runs. */
  const working: string[] = [];

  function letGo(path: string): void {
    const list = held().get(path);
    held().delete(path);
    // Two worktrees have one list.
    const isShared = [...held()].some(([other, its]) => its === list && noteOn(other) === noteOn(path));
    if (!list || isShared) return;
    const text = readFileSync(list, "utf8");
    writeFileSync(list, text.replace(noteOn(path), ""));
  }

  /** Lets go of those that no Codex needs. */
  function clear(): void {
    const free = [...held().keys()].filter((path) => !working.some((folder) => holdsPath(folder, path)));
    for (const path of free) {
      if (isSeeming(path)) attempt(() => rmSync(path));
      attempt(() => letGo(path));
    }
    if (free.length > 0) store.write(Object.fromEntries(held()));
  }

  return {
    clear,

    /** The next Codex in their folder won't let them be made. */
    hold(paths: readonly string[]): void {
      const added = paths.filter((path) => !held().has(path));
      // By now the user may have made one.
      const made = [...held().keys()].filter(
        (path) => !paths.includes(path) && lstatSync(path, { throwIfNoEntry: false })?.size,
      );
      for (const path of added) held().set(path, attempt(() => listFor(path)) ?? "");
      for (const path of made) attempt(() => letGo(path));
      if (added.length + made.length > 0) store.write(Object.fromEntries(held()));
      for (const path of added) attempt(() => passOver(path, held().get(path)!));
    },

    worksIn(cwd: string, closed: Promise<void>): void {
      const folder = realPathIfMade(cwd);
      working.push(folder);
      void closed.then(() => {
        working.splice(working.indexOf(folder), 1);
        clear();
      });
    },
  };
}

/** Whether it is a sandbox's, and no file of the user's. */
export function isSeeming(path: string): boolean {
  const found = attempt(() => lstatSync(path));
  return Boolean(found?.isFile() && found.size === 0 && (found.mode & 0o222) === 0);
}

function passOver(path: string, list: string): void {
  if (!list) return;
  const text = readSmallFile(list) ?? "";
  if (!text.includes(noteOn(path)))
    appendFileSync(list, (text && !text.endsWith("\n") ? "\n" : "") + noteOn(path));
}

function noteOn(path: string): string {
  const name = relative(checkoutOf(path), path).replaceAll(/[\\*?[\] ]/g, "\\$&");
  return `# Here only while Codex works, whose sandbox makes an empty file of it\n/${name}\n`;
}

function checkoutOf(path: string): string {
  return upwardsInCheckout(dirname(path)).at(-1)!;
}

/** The repository's own one, which is in no commit. */
function listFor(path: string): string {
  const gitFolder = gitFolderOf(checkoutOf(path));
  if (!existsSync(gitFolder)) return "";
  const list = join(gitFolder, readSmallFile(join(gitFolder, "commondir"))?.trim() ?? "", "info", "exclude");
  // A copied repository could have the app write elsewhere.
  return isLink(list) || isLink(dirname(list)) ? "" : list;
}
