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

  const picked = { ok: true, path, paths, name: basename(path) } as const;
  if (!question.within) return { ...picked, branch: (await git.currentBranch(path)) || "main" };

  const { within, withinName: projectName, allowProject } = question;
  const inside = await checkProjectFolder(within, path, { projectName, allowProject });
  return inside.ok ? { ...picked, relative: inside.relative } : inside;
}
