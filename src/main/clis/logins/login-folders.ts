/** A login's folder belongs to its CLI, apart from the links that keep the user's other tools working in it. */
import { existsSync, lstatSync, readdirSync, rmSync, symlinkSync, unlinkSync } from "node:fs";
import { join } from "node:path";
import type { AgentCli } from "../../../common/rules/clis/agent-clis.ts";
import { namesIn } from "../../base/files/folder-entries.ts";
import { attempt } from "../../base/thrown.ts";

/** What git and npm need to commit, push and install. Never a shell's start-up files: they name the real home. */
const SHARED_HOME_ENTRIES = [".gitconfig", ".gitignore_global", ".ssh", ".npmrc"];

/** Done before every run, so that what the real home has gained since is picked up. */
export function linkSharedEntries(cli: AgentCli, folder: string, home: string): void {
  if (cli === "agy" || cli === "cursor") {
    const present = SHARED_HOME_ENTRIES.filter((name) => existsSync(join(home, name)));
    linkInto(folder, home, present);
  }
  // Muse's variable moves the configuration of every tool it starts, not only its own.
  if (cli === "muse") {
    const config = join(home, ".config");
    const otherTools = namesIn(config).filter((name) => name !== "muse");
    linkInto(folder, config, otherTools);
  }
}

/** The links come off first, which keeps the real `~/.ssh` out of the deletion's reach. Throws when it can't. */
export function deleteLoginFolder(folder: string): void {
  // What lies behind a link in the folder's own place is not the login's.
  const isRealFolder = lstatSync(folder, { throwIfNoEntry: false })?.isDirectory();
  for (const entry of isRealFolder ? readdirSync(folder, { withFileTypes: true }) : []) {
    if (entry.isSymbolicLink()) unlinkSync(join(folder, entry.name));
  }
  rmSync(folder, { recursive: true, force: true });
}

function linkInto(folder: string, source: string, names: string[]): void {
  const taken = new Set(namesIn(folder));
  for (const name of names.filter((each) => !taken.has(each))) {
    // A link that can't be made is skipped: that one tool then runs with its defaults.
    attempt(() => symlinkSync(join(source, name), join(folder, name)));
  }
}
