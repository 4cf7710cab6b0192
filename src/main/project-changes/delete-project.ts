/** Deletes the chats of projects or of one row. The folder goes to the Trash only when asked, and before the chats. */
import { existsSync, lstatSync } from "node:fs";
import { isAbsolute, parse, resolve } from "node:path";
import type { Answer } from "../../common/contract/answers.ts";
import type { ProjectDeletion } from "../../common/contract/projects.ts";
import type { ChatAddress } from "../../common/contract/records/chat.ts";
import { listOf, textOf } from "../../common/rules/loose-json.ts";
import { certainRealPath } from "../base/files/links.ts";
import { moveToTrash } from "../base/files/trash.ts";
import { reasonOf } from "../base/page-registry.ts";
import { whyNotSaved } from "../chats/index.ts";
import {
  belongsTo,
  defaultProjectPath,
  type FolderDeletion,
  isFolder,
  isInside,
  planBranchRelease,
  workspaceProjectsRoot,
} from "../projects/index.ts";
import { type ChangeParts, projectsOf, tellFolderUsers } from "./change-parts.ts";

type Deleted = Answer<{ chatIds: string[]; folderTrashed: boolean }>;

export function deleteProject(parts: ChangeParts, request: ProjectDeletion): Promise<Deleted> {
  return carryOut(parts, request).catch((error) => ({
    ok: false,
    error: `Could not delete this row: ${reasonOf(error)}`,
  }));
}

async function carryOut(parts: ChangeParts, request: ProjectDeletion): Promise<Deleted> {
  const projects = projectsOf(request.projects);
  const [first] = projects;
  if (!first || projects.some(({ path }) => path && !isAbsolute(path)))
    return { ok: false, error: "Choose a saved project first." };
  const worktreeId = textOf(request.worktreeId);
  const row = worktreeId ? first.workspaces.find(({ id }) => id === worktreeId) : undefined;
  if (worktreeId && (!row || projects.length > 1))
    return { ok: false, error: "That folder or worktree is no longer in this project." };

  const { path } = row ?? first;
  const kept = [...listOf(request.keptPaths).map(textOf), row ? first.path : ""].filter(Boolean);
  let folder = "";
  if (request.deleteFolder === true) {
    const error = whyFolderStays(parts, path, kept);
    if (error) return { ok: false, error };
    folder = certainRealPath(path);
  }

  const repoPaths = projects.map(({ path }) => path).filter(Boolean);
  const away = repoPaths.filter((repoPath) => !isFolder(repoPath));
  const chats = await chatsOf(parts, repoPaths, worktreeId);
  const chatIds = chats.map(({ chatId }) => chatId);
  const release = parts.atRest.hold({ chatIds, folder });
  if (!release) return { ok: false, error: "Stop the agents and jobs in this row before deleting it." };
  try {
    // A terminal knows its folder by the project's path, which may lead through a link.
    const users = parts.folderUsers;
    if (folder && [folder, path].some((each) => users.some((user) => user.worksIn?.(each) === "terminal")))
      return { ok: false, error: "Close the terminals using this folder before deleting it." };
    const folderTrashed = folder !== "" && existsSync(folder);
    await removeChats(parts, chats, folderTrashed ? folder : "");
    for (const repoPath of row ? [] : repoPaths) {
      if (away.includes(repoPath)) parts.chats.leaveToCopies(repoPath);
      else parts.chats.forgetCopies(repoPath);
    }

    for (const repoPath of repoPaths) parts.turns.forgetVariables({ repoPath, worktreeId });

    const gone = row ? [row] : projects.flatMap((project) => [project, ...project.workspaces]);
    const folders = gone.map(({ path }) => path).filter(Boolean);
    const projectIds = projects.map(({ id }) => id);
    const deletion: FolderDeletion = {
      repoPaths: row ? [] : repoPaths,
      projectIds,
      worktreeId,
      covers: belongsTo(folders, kept),
    };
    await tellFolderUsers(parts, (user) => user.deleted?.(deletion));
    return { ok: true, chatIds, folderTrashed };
  } finally {
    release();
  }
}

function whyFolderStays({ host }: ChangeParts, folder: string, keptPaths: string[]): string {
  if (!isAbsolute(folder)) return "This row has no folder to delete.";
  const physical = certainRealPath(folder);
  const { home, dataDir, desktop } = host;
  const own = [dataDir, desktop.app.resourcesPath, defaultProjectPath(home), workspaceProjectsRoot(home)];
  if ([home, parse(physical).root, ...own, ...keptPaths].some((path) => path && holds(physical, path)))
    return "This folder is shared with another row or contains protected app files. Uncheck folder deletion to delete only this row and its chats.";
  // With a closing slash the system would look at what the link leads to.
  const isLink = lstatSync(resolve(folder), { throwIfNoEntry: false })?.isSymbolicLink();
  return isLink ? "This folder is a link. Uncheck folder deletion to keep its target safe." : "";
}

/** A link inside the folder goes with it, wherever it leads. */
function holds(folder: string, path: string): boolean {
  return isInside(path, folder) || isInside(certainRealPath(path), folder);
}

/** Two projects may name one folder, and its chats count once. */
async function chatsOf(parts: ChangeParts, repoPaths: string[], worktreeId: string) {
  const addresses = new Map<string, ChatAddress>();
  for (const repoPath of new Map(repoPaths.map((path) => [certainRealPath(path), path])).values()) {
    // All changes are written first, so that the Trash gets the chats whole.
    await parts.chats.flushProject(repoPath);
    // Chats that have vanished from the folder must not come back either.
    const lost = (await parts.chats.lostChats(repoPath)).map(({ id, copy }) => ({ ...copy, id }));
    for (const { id, worktreeId: row } of [...(await parts.chats.listChats(repoPath)), ...lost])
      if (!worktreeId || row === worktreeId) addresses.set(`${repoPath}\n${id}`, { repoPath, chatId: id });
  }
  return [...addresses.values()];
}

async function removeChats(
  { chats, turns, host, projects }: ChangeParts,
  addresses: ChatAddress[],
  trashed: string,
) {
  const repoPaths = [...new Set(addresses.map(({ repoPath }) => repoPath))];
  const goingAlong = repoPaths.filter((repoPath) => isInside(certainRealPath(repoPath), trashed));
  if (trashed) {
    // The processes end before the folder goes: this needs the chats' files, and Windows moves no folder in
    // which a process runs.
    for (const address of addresses) turns.endChatProcesses(address);
    const releaseBranches = await planBranchRelease(projects.git, trashed);
    await moveToTrash(host, trashed);
    await releaseBranches();
  }
  for (const address of addresses) {
    if (goingAlong.includes(address.repoPath)) {
      turns.forgetDeletedChat(address);
      continue;
    }
    const failure = await turns.deleteChat(address);
    if (failure) throw new Error(whyNotSaved(failure));
  }
  for (const repoPath of repoPaths) {
    if (goingAlong.includes(repoPath)) chats.dropProject(repoPath);
    else if (!(await chats.flushProject(repoPath))) throw new Error("Its chat files could not be removed.");
  }
}
