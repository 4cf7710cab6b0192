/** The system's Trash, from which the user can bring a folder back. Nothing here copies, or erases unasked. */
import { lstat, mkdir, realpath, rename, rm, stat, writeFile } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import type { Services } from "../host.ts";
import { type Program, powerShell, type RunProgram, runProgram } from "../programs/run-program.ts";
import { codeOf } from "./whole-file.ts";

type Computer = Pick<Services, "os" | "env" | "home" | "clock">;

/** The path travels in this variable, so that no script is ever made of it. */
const PATH_VARIABLE = "TAMSEL_TRASH_PATH";

const MAC_SCRIPT = `const error = $();
const path = $.NSProcessInfo.processInfo.environment.objectForKey("${PATH_VARIABLE}");
if (!$.NSFileManager.defaultManager.trashItemAtURLResultingItemURLError($.NSURL.fileURLWithPath(path), null, error))
  throw new Error(ObjC.unwrap(error.localizedDescription));`;

/** With its dialogs on, Windows asks before it erases a folder that the Recycle Bin can't take. */
const WINDOWS_SCRIPT = `$ErrorActionPreference = 'Stop'; Add-Type -AssemblyName Microsoft.VisualBasic; [Microsoft.VisualBasic.FileIO.FileSystem]::DeleteDirectory($env:${PATH_VARIABLE}, 'AllDialogs', 'SendToRecycleBin', 'ThrowException')`;

/** Rejects with the system's reason, and the folder is then where it was. */
export async function moveToTrash(computer: Computer, folder: string, run: RunProgram = runProgram) {
  if (computer.os === "linux") return moveToDesktopTrash(computer, folder);
  const program: Program =
    computer.os === "darwin"
      ? { command: "/usr/bin/osascript", args: ["-l", "JavaScript", "-e", MAC_SCRIPT] }
      : powerShell(computer.env, WINDOWS_SCRIPT);
  const env = { ...computer.env, [PATH_VARIABLE]: folder };
  const { ok, stderr } = await run({ ...program, env }, { timeoutMs: 0 });
  if (!ok) throw new Error(stderr.trim().split("\n")[0] || "The Trash did not take the folder.");
}

/** As every Linux file manager does it: a note of where the folder was, then the folder under the note's name. */
async function moveToDesktopTrash(computer: Computer, folder: string): Promise<void> {
  const trash = await trashFor(computer, folder);
  for (const name of ["files", "info"]) await mkdir(join(trash, name), { recursive: true, mode: 0o700 });
  const now = computer.clock.now();
  const localTime = new Date(now - new Date(now).getTimezoneOffset() * 60_000).toISOString().slice(0, 19);
  const origin = folder.split("/").map(encodeURIComponent).join("/");
  const note = `[Trash Info]\nPath=${origin}\nDeletionDate=${localTime}\n`;

  for (let number = 1; ; number++) {
    const name = number === 1 ? basename(folder) : `${basename(folder)}.${number}`;
    const [noteFile, kept] = [join(trash, "info", `${name}.trashinfo`), join(trash, "files", name)];
    if (await lstat(kept).catch(() => null)) continue;
    try {
      await writeFile(noteFile, note, { flag: "wx", mode: 0o600 });
    } catch (error) {
      if (codeOf(error) === "EEXIST") continue;
      throw error;
    }
    return rename(folder, kept).catch(async (error) => {
      await rm(noteFile, { force: true });
      throw error;
    });
  }
}

/** A rename stays on one disk, so another disk has a Trash of its own at its top. */
async function trashFor({ env, home }: Computer, folder: string): Promise<string> {
  const data = env.XDG_DATA_HOME || join(home, ".local", "share");
  await mkdir(data, { recursive: true, mode: 0o700 });
  let top = await realpath(dirname(folder));
  const disk = (await stat(top)).dev;
  if (disk === (await stat(data)).dev) return join(data, "Trash");

  while (top !== dirname(top) && (await stat(dirname(top))).dev === disk) top = dirname(top);
  const user = process.getuid?.();
  const trash = join(top, `.Trash-${user}`);
  await mkdir(trash, { recursive: true, mode: 0o700 });
  const found = await lstat(trash);
  if (!found.isDirectory() || found.uid !== user) throw new Error(`${trash} is not your own Trash.`);
  return trash;
}
