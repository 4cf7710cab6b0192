/** Earlier versions kept jobs in their project, where any agent that may write there could change them. */
import { existsSync, mkdirSync, readdirSync, rmSync, statSync, symlinkSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import { unlinkedProjectDir } from "../projects/index.ts";
import { jobFolder } from "./records/job-folder.ts";
import { forgetBackground, indexedPlaces, registerBackground } from "./records/job-index.ts";
import { type JobFolders, projectOf, writeProject } from "./records/job-place.ts";

/** Those that the app's own list names go on among the others. Their workers write where they began, hence a link. */
export function takeOverFormerJobs({ jobsDir, indexDir }: JobFolders): void {
  for (const { id, root, key } of indexedPlaces(indexDir)) {
    const [before, chat] = [jobFolder(root, key), join(jobsDir, basename(root))];
    if (dirname(root) === jobsDir || !existsSync(before)) continue;
    mkdirSync(chat, { recursive: true, mode: 0o700 });
    if (!projectOf(chat)) writeProject(chat, dirname(dirname(dirname(root))));
    if (!existsSync(jobFolder(chat, key))) symlinkSync(before, jobFolder(chat, key), "junction");
    registerBackground(indexDir, chat, key);
    forgetBackground(indexDir, id);
  }
}

/** Nothing else there counts. It goes with its chat, or a month after the chat's last job. */
export function removeFormerJobs(
  repoPath: string,
  isOver: (chatId: string, changedAt: number) => boolean,
): void {
  try {
    const folder = unlinkedProjectDir(repoPath, "jobs");
    for (const entry of existsSync(folder) ? readdirSync(folder, { withFileTypes: true }) : []) {
      const root = join(folder, entry.name);
      if (entry.isDirectory() && isOver(entry.name, statSync(root).mtimeMs))
        rmSync(root, { recursive: true, force: true });
    }
  } catch {
    // The folder is behind a link, or can't be written to. What lies there does no harm.
  }
}
