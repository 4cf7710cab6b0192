/** Real repositories for tests. */
import { execFileSync } from "node:child_process";
import { cpSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";

export function made(...parts: string[]): string {
  mkdirSync(join(...parts), { recursive: true });
  return join(...parts);
}

export function git(folder: string, ...args: string[]): string {
  const settings = ["user.name=Ada", "user.email=ada@example.test", "maintenance.auto=false"];
  const options = settings.flatMap((setting) => ["-c", setting]);
  return execFileSync("git", [...options, ...args], { cwd: folder, encoding: "utf8", stdio: "pipe" });
}

/**
 * Makes a repository on the branch "main". Its one commit holds `notes.txt`, unless it is to have no commit.
 */
export function repository(folder: string, { commit = true } = {}): string {
  writeFileSync(join(made(folder), "notes.txt"), "first\n");
  if (commit) cpSync(committedOnce(), join(folder, ".git"), { recursive: true });
  else git(folder, "init", "-b", "main");
  return folder;
}

let committed = "";

/**
 * Each test file has Git make one repository, and copies that for all others. This saves four processes for
 * each.
 */
function committedOnce(): string {
  if (committed) return committed;
  const folder = mkdtempSync(join(tmpdir(), "tamsel-test-"));
  process.once("exit", () => rmSync(folder, { recursive: true, force: true }));
  repository(folder, { commit: false });
  git(folder, "add", "notes.txt");
  git(folder, "commit", "-m", "First");
  committed = join(folder, ".git");
  return committed;
}
