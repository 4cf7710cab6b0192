import type { ProjectFolders } from "../../common/contract/records/project.ts";
import { recordsOf, textOf } from "../../common/rules/loose-json.ts";
import type { Host } from "../base/host.ts";
import type { Chats } from "../chats/index.ts";
import type { FolderUser, Projects } from "../projects/index.ts";
import type { Turns } from "../turns/index.ts";
import type { ChatsAtRest } from "./chats-at-rest.ts";

export interface ChangeParts {
  host: Host;
  projects: Pick<Projects, "git" | "folders">;
  chats: Chats;
  turns: Turns;
  folderUsers: readonly FolderUser[];
  atRest: ChatsAtRest;
}

/** The projects of a request, with every path a text. Fields that only the page knows are kept. */
export function projectsOf(sent: unknown): Required<ProjectFolders>[] {
  const withPaths = (list: unknown) =>
    recordsOf(list).map((entry) => ({ ...entry, path: textOf(entry.path) }));
  return recordsOf(sent).map(({ id, path, workspaces }) => ({
    id: textOf(id),
    path: textOf(path),
    workspaces: recordsOf(workspaces).map((row) => ({
      ...row,
      path: textOf(row.path),
      repos: withPaths(row.repos),
    })),
  })) as Required<ProjectFolders>[];
}

/** Tells each folder user of a change that is done. One that fails is only reported. */
export async function tellFolderUsers(
  { host, folderUsers }: ChangeParts,
  tell: (user: FolderUser) => unknown,
) {
  for (const outcome of await Promise.allSettled(folderUsers.map(async (user) => tell(user))))
    if (outcome.status === "rejected") host.errors.reportError("folder-user", outcome.reason);
}
