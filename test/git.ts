/** Real repositories for tests. */
import { execFileSync } from "node:child_process";
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";

export function made(...parts: string[]): string {
  mkdirSync(join(...parts), { recursive: true });
  return join(...parts);
}

export function git(folder: string, ...args: string[]): string {
  const who = ["-c", "user.name=Ada", "-c", "user.email=ada@example.test"];
  return execFileSync("git", [...who, ...args], { cwd: folder, encoding: "utf8", stdio: "pipe" });
}

/** On the branch "main", with one commit that holds `notes.txt` unless it is to be without any. */
export function repository(folder: string, { commit = true } = {}): string {
  git(made(folder), "init", "-b", "main");
  writeFileSync(join(folder, "notes.txt"), "first\n");
  if (commit) {
    git(folder, "add", "notes.txt");
    git(folder, "commit", "-m", "First");
  }
  return folder;
}
