/** Moves a project's folder into another's with one rename, and mends all that knew its old path. */
import { lstatSync, renameSync } from "node:fs";
import { basename, join, resolve } from "node:path";
import type { ProjectMove, ProjectMoved } from "../../common/contract/projects.ts";
import type { ChatAddress, ChatRecord } from "../../common/contract/records/chat.ts";
import type { ProjectFolders } from "../../common/contract/records/project.ts";
import { textOf } from "../../common/rules/loose-json.ts";
import type { Os } from "../../platform/desktop.ts";
import { isLink } from "../base/files/links.ts";
import { codeOf } from "../base/files/whole-file.ts";
import { reasonOf } from "../base/page-registry.ts";
import { isInside, planWorktreeRepair, realFolder, rewriteRootPath } from "../projects/index.ts";
import { type ChangeParts, projectsOf, tellFolderUsers } from "./change-parts.ts";

type Tree = Required<ProjectFolders>[];

interface Move {
  /** `source` and `destination` as the project list has them. They may lead through a linked folder. */
  source: string;
  destination: string;
  /** The same two as git names them. */
  real: { source: string; destination: string };
  /** With the paths from before the move. */
  tree: Tree;
  chats: ChatAddress[];
}

const BUSY = {
  ok: false,
  busy: true,
  error: "Wait for this project's agents and jobs to finish, then move it.",
} as const;
const UNSAVED = "Its chats could not be saved.";

export async function moveProject(parts: ChangeParts, request: ProjectMove): Promise<ProjectMoved> {
  const realSource = await realFolder(textOf(request.sourcePath));
  const realTarget = await realFolder(textOf(request.targetPath));
  if (!realSource || !realTarget) return { ok: false, error: "One of those project folders is gone." };
  if (isInside(realTarget, realSource)) return { ok: false, error: "A project cannot move inside itself." };
  const [source, target] = [resolve(request.sourcePath), resolve(request.targetPath)];
  if (isLink(source))
    return { ok: false, error: "This project's folder is a link. Move the folder that it leads to instead." };
  const destination = join(target, basename(source));
  const real = { source: realSource, destination: join(realTarget, basename(realSource)) };
  if (exists(destination)) return { ok: false, error: `${destination} already exists.` };

  const sent = projectsOf(request.projects);
  const tree = sent.length > 0 ? sent : [{ id: textOf(request.sourceId), path: source, workspaces: [] }];
  if (!tree.some(({ path }) => resolve(path) === source) || !tree.every(({ path }) => isInside(path, source)))
    return { ok: false, error: "The saved project tree does not match the folder being moved." };

  const chats: ChatAddress[] = [];
  for (const repoPath of new Set(tree.map(({ path }) => path)))
    for (const { id } of await parts.chats.listChats(repoPath)) chats.push({ repoPath, chatId: id });
  const release = parts.atRest.hold({ chatIds: chats.map(({ chatId }) => chatId), folder: realSource });
  if (!release) return BUSY;
  try {
    return await carryOut(parts, { source, destination, real, tree, chats });
  } catch (error) {
    return { ok: false, error: failureText(error, parts.host.os) };
  } finally {
    release();
  }
}

/** Throws only while the folder is at its old place, with all as it was. */
async function carryOut(parts: ChangeParts, move: Move): Promise<ProjectMoved> {
  const { source, destination, real, tree, chats } = move;
  const { turns, projects, folderUsers, host } = parts;
  const folders = tree.flatMap(({ path, workspaces }) => [path, ...workspaces.map((row) => row.path)]);
  const repairWorktrees = await planWorktreeRepair(projects.git, real.source, folders);
  await saveChats(parts, move, source);

  // Nothing is waited for from here to the rename, so nothing can start in between.
  if (folderUsers.some((user) => user.worksIn?.(source) || user.worksIn?.(real.source))) return BUSY;
  if (exists(destination)) return { ok: false, error: `${destination} already exists.` };
  for (const address of chats) turns.endChatProcesses(address);
  renameSync(source, destination);

  try {
    await repairWorktrees(real.destination);
    await followFolder(parts, move, source, destination);
  } catch (error) {
    if (await tookBack(parts, move, repairWorktrees)) throw error;
    await tellFolderUsers(parts, (user) => user.moved?.({ source, destination }));
    const sentence = `${failureText(error, host.os)} The folder moved, but Tamsel could not finish updating it.`;
    return { ok: false, moved: true, path: destination, error: sentence };
  }

  await tellFolderUsers(parts, (user) => user.moved?.({ source, destination }));
  const chatIds = [...new Set(chats.map(({ chatId }) => chatId))];
  return { ok: true, path: destination, projects: rewriteTree(move), chatIds };
}

/**
 * Tries to undo the move, and returns whether the folder is at its old place again. Either way, as much as
 * possible is updated to where the folder now is.
 */
async function tookBack(parts: ChangeParts, move: Move, repairWorktrees: (place: string) => Promise<void>) {
  const { source, destination } = move;
  const report = (error: unknown) => parts.host.errors.reportError("project-move-undo", error);
  await saveChats(parts, move, destination).catch(() => {});
  try {
    if (exists(source)) throw new Error(`${source} already exists.`);
    renameSync(destination, source);
  } catch (error) {
    report(error);
    await followFolder(parts, move, source, destination).catch(report);
    return false;
  }
  // A save that still waits would be tried for ever at a place that is gone.
  for (const { path } of rewriteTree(move)) parts.chats.dropProject(path);
  await repairWorktrees(move.real.source).catch(report);
  await followFolder(parts, move, destination, source).catch(report);
  return true;
}

/** Updates the paths of a folder that has moved to `to`. The words in its chats keep the old ones. */
async function followFolder(parts: ChangeParts, move: Move, from: string, to: string): Promise<void> {
  const { chats, turns, projects } = parts;
  const at = (place: string, path: string) => rewriteRootPath(path, move.source, place);
  for (const { path } of move.tree) turns.moveRepoPath(at(from, path), at(to, path));
  projects.folders.move(from, to);

  for (const { repoPath, chatId } of move.chats) {
    const address = { repoPath: at(to, repoPath), chatId };
    const chat = await chats.loadChat(address);
    const fields = chat && rewrittenPaths(chat, (path) => rewriteRootPath(path, from, to));
    if (fields) chats.updateChat(address, fields, { quiet: true });
  }
  await saveChats(parts, move, to);
}

function rewrittenPaths(chat: ChatRecord, rewrite: (path: string) => string): Partial<ChatRecord> {
  const variables = Object.entries(chat.env).map(([name, value]) => [
    name,
    typeof value === "string" ? rewrite(value) : value,
  ]);
  const knowledge = Object.entries(chat.knowledge ?? {}).map(([key, { told, ...known }]) => {
    const folders = told["move-note"]?.map(rewrite);
    return [key, { ...known, told: { ...told, ...(folders && { "move-note": folders }) } }];
  });
  const messages = chat.messages.map((message) =>
    "attachments" in message && message.attachments?.length
      ? {
          ...message,
          attachments: message.attachments.map((file) => ({ ...file, path: rewrite(file.path) })),
        }
      : message,
  );
  return {
    cwd: rewrite(chat.cwd),
    movedFrom: rewrite(textOf(chat.movedFrom)),
    knowledge: Object.fromEntries(knowledge),
    extraDirs: chat.extraDirs.map(rewrite),
    env: Object.fromEntries(variables),
    ...(messages.some((message, index) => message !== chat.messages[index]) && { messages }),
  };
}

async function saveChats({ chats }: ChangeParts, { tree, source }: Move, place: string): Promise<void> {
  const folders = tree.map(({ path }) => rewriteRootPath(path, source, place));
  const saved = await Promise.all(folders.map(chats.flushProject));
  if (saved.includes(false)) throw new Error(UNSAVED);
}

function rewriteTree({ tree, source, destination }: Move): Tree {
  const moved = <Entry extends { path: string }>(entry: Entry) => ({
    ...entry,
    path: rewriteRootPath(entry.path, source, destination),
  });
  return tree.map((project) => ({
    ...moved(project),
    workspaces: project.workspaces.map((row) => ({ ...moved(row), repos: row.repos.map(moved) })),
  }));
}

/** A link that leads nowhere counts too. */
function exists(path: string): boolean {
  return lstatSync(path, { throwIfNoEntry: false }) !== undefined;
}

export function failureText(error: unknown, os: Os): string {
  const code = codeOf(error);
  if (code === "EXDEV")
    return "These projects are on different disks. Tamsel can only move a project on the same disk.";
  if (os === "win32" && ["EACCES", "EPERM", "EBUSY"].includes(code))
    return "Windows did not allow Tamsel to move that folder. A program may still be using it: close it, then try again.";
  if (["EACCES", "EPERM"].includes(code))
    return `${os === "darwin" ? "macOS" : "This computer"} did not allow Tamsel to move that folder.`;
  return `Could not move the project: ${reasonOf(error) || "Unknown error"}`;
}
