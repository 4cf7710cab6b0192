/** The agents' domain with this one beside it, and the requests as the Agents view makes them. */
import { join } from "node:path";
import type { TestContext } from "node:test";
import type { ProjectDeletion } from "../../common/contract/projects.ts";
import type { ProjectFolders } from "../../common/contract/records/project.ts";
import type { FolderUser } from "../projects/index.ts";
import { agentsFor, given, type Surroundings } from "../turns/agents.fixture.ts";
import { createProjectChanges } from "./index.ts";

export const LINUX = { skip: process.platform !== "linux" };
/** Every sign that a shell, or a reader of lines, would trip over. */
export const ODD_NAME = `it's "odd" $HOME\nname `;

export function changesFor(t: TestContext, surroundings: Surroundings = {}) {
  return changesBeside(agentsFor(t, surroundings), surroundings);
}

export function changesBeside(app: ReturnType<typeof agentsFor>, surroundings: Surroundings = {}) {
  const { rooms, turns, zp } = app;
  const user: FolderUser = {};
  Object.assign(app.host.desktop, { app: { resourcesPath: join(app.folder, "installed", "build") } });
  const changes = createProjectChanges(app.host, { ...rooms, folderUsers: [user] });
  changes.operations?.(app.registry);
  turns.setParticipants([
    ...Object.values(changes.participants),
    ...Object.values(turns.participants),
    ...(surroundings.participants ?? []),
  ]);

  return {
    ...app,
    user,
    projectsListed: changes.projectsListed,
    trash: join(app.folder, ".local", "share", "Trash"),
    async worktreeOf(repoPath: string, id: string) {
      const { ok, notes, ...row } = given(await zp.createProjectWorktree({ repoPath, name: id }));
      return { id, ...row };
    },
    move: (project: ProjectFolders, targetPath: string, nested: ProjectFolders[] = []) =>
      zp.moveProject({
        sourceId: project.id,
        targetId: "target",
        sourcePath: project.path,
        targetPath,
        projects: [project, ...nested],
      }),
    remove: (project: ProjectFolders, more: Partial<ProjectDeletion> = {}) =>
      zp.deleteProject({ projects: [project], worktreeId: "", deleteFolder: true, keptPaths: [], ...more }),
  };
}
