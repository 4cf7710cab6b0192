import { access, constants } from "node:fs/promises";
import { basename } from "node:path";
import type { Cancelable } from "../../common/contract/answers.ts";
import type { FolderQuestion, PickedFolder } from "../../common/contract/projects.ts";
import type { OpenOptions } from "../../platform/desktop.ts";
import type { Git } from "./git.ts";
import { checkProjectFolder, isFolder } from "./project-folder.ts";

export interface PickerParts {
  /** Shows the system's chooser over the main window. */
  choose(options: OpenOptions): Promise<string[]>;
  git: Git;
}

export async function pickProjectFolder(
  question: FolderQuestion,
  { choose, git }: PickerParts,
): Promise<Cancelable<PickedFolder>> {
  const paths = await choose({
    kind: "folder",
    title: question.title || "Add source folders",
    multiple: question.multi === true,
    canCreateFolder: true,
    defaultPath: question.startIn && isFolder(question.startIn) ? question.startIn : undefined,
  });
  const [path] = paths;
  if (!path) return { ok: false, canceled: true };

  for (const folder of paths)
    if (!(await isWritable(folder)))
      return {
        ok: false,
        error: `Tamsel can't write in "${basename(folder)}". Choose a folder that you may change.`,
      };

  const picked = { ok: true, path, paths, name: basename(path) } as const;
  if (!question.within) return { ...picked, branch: (await git.currentBranch(path)) || "main" };

  const { within, withinName: projectName, allowProject } = question;
  const inside = await checkProjectFolder(within, path, { projectName, allowProject });
  return inside.ok ? { ...picked, relative: inside.relative } : inside;
}

/** A project keeps its chats in its folder, so one on a disk that can only be read would fail at the first message. */
function isWritable(folder: string): Promise<boolean> {
  return access(folder, constants.W_OK).then(
    () => true,
    () => false,
  );
}
