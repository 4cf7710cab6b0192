/** The one project that is shared: its folder, its rows, and the places that they are to a phone. */
import { basename, isAbsolute } from "node:path";
import type { ProjectSpace, WorktreeRow } from "../../common/contract/records/project.ts";
import type { PhoneChatRow, PhonePlace } from "../../common/contract/records/remote.ts";
import { fieldsOf, listOf, recordsOf, textOf } from "../../common/rules/loose-json.ts";
import { samePath } from "../../common/rules/projects/folder-path.ts";
import { isFolder } from "../projects/index.ts";
import { RemoteRefusal } from "./refusal.ts";

const LONGEST_NAME = 100;

export interface SharedProject {
  id: string;
  name: string;
  /** As the dashboard names it, which is how its chats are kept. */
  path: string;
  worktrees: Pick<WorktreeRow, "id" | "name" | "path" | "branchSlug">[];
}

/** The project to share. Of a list, that is only the chosen one. */
export function sharedProject(sent: unknown): SharedProject {
  const { path, name, spaces } = fieldsOf(sent);
  const projects = recordsOf(spaces);
  const folder = textOf(path) || textOf(projects[0]?.path);
  if (!isAbsolute(folder) || !isFolder(folder)) throw new RemoteRefusal("Select a project folder first.");
  const project = projects.find((listed) => samePath(textOf(listed.path), folder)) ?? {};
  const rows = listOf(project.worktrees ?? (project as Partial<ProjectSpace>).workspaces);
  return {
    id: textOf(project.id) || "default",
    name: (textOf(name) || textOf(project.name) || basename(folder)).slice(0, LONGEST_NAME),
    path: folder,
    worktrees: recordsOf(rows).map((row) => ({
      id: textOf(row.id),
      name: textOf(row.name),
      path: textOf(row.path),
      branchSlug: textOf(row.branchSlug),
    })),
  };
}

const WHOLE_PROJECT = "all";

export function placesOf({ id, name, worktrees }: SharedProject): PhonePlace[] {
  const whole = { id: WHOLE_PROJECT, name: "All agents" };
  if (worktrees.length === 0) return [whole];
  return [
    whole,
    { id: `space:${id}`, name },
    ...worktrees.map((row) => ({ id: `wt:${row.id}`, name: row.name })),
  ];
}

/** Phones may still use the older "ws:" for "wt:". */
export function currentPlace(place: string): string {
  return place.replace(/^ws:/, "wt:") || WHOLE_PROJECT;
}

export function isInPlace(chat: PhoneChatRow, place: string): boolean {
  const [, kind, id] = /^(space|wt):(.*)$/s.exec(place) ?? [];
  if (place === WHOLE_PROJECT) return true;
  if (kind === "space") return !chat.worktreeId && [chat.spaceId, chat.spaceName].includes(id!);
  return kind ? chat.worktreeId === id : [chat.worktreeId, chat.spaceId].includes(place);
}

/** Where an agent started there works, for a new chat's request. */
export function workPlace({ path, worktrees }: SharedProject, place: string) {
  const row = worktrees.find(({ id }) => place === `wt:${id}`);
  if (!row) return { repoPath: path, cwd: path };
  return { repoPath: path, cwd: row.path || path, branchSlug: row.branchSlug, worktreeId: row.id };
}
