/** The project list as seen from the workspace on screen. */
import type { ProjectSpace } from "../../../../../common/contract/records/project.ts";
import { state } from "../state.ts";
import { PERSONAL_WORKSPACE, pickSpace, spacesIn, workspaceOfSpace } from "./workspace-rules.ts";

export function currentWorkspaceId(): string {
  return state.workspaces.current().id;
}

export function workspaceOf(space: ProjectSpace): string {
  return workspaceOfSpace(space, state.spaces, state.workspaces.knownIds());
}

export function shownSpaces(): ProjectSpace[] {
  return spacesIn(state.spaces, currentWorkspaceId(), state.workspaces.knownIds());
}

/** The names of its top-level projects. */
export function projectNamesIn(workspaceId: string): string[] {
  const members = spacesIn(state.spaces, workspaceId, state.workspaces.knownIds());
  return members.filter(({ parentId }) => !members.some(({ id }) => id === parentId)).map(({ name }) => name);
}

export function spaceIsShown(spaceId: string | null): boolean {
  return shownSpaces().some((space) => space.id === spaceId);
}

/** The project to fall back to: the one last used in this workspace, else its first. */
export function firstShownSpaceId(): string | null {
  return pickSpace(shownSpaces(), state.workspaces.rememberedSpace(currentWorkspaceId()));
}

/** A new top-level project belongs to the workspace that it was made in. */
export function labelWithCurrentWorkspace(space: ProjectSpace): void {
  labelWithWorkspace(space, currentWorkspaceId());
}

export function labelWithWorkspace(space: ProjectSpace, workspaceId: string): void {
  if (workspaceId === PERSONAL_WORKSPACE) delete space.teamWorkspaceId;
  else space.teamWorkspaceId = workspaceId;
}

/** A chat opened from elsewhere brings its workspace along, so the sidebar always lists the open project. */
export function followActiveWorkspace(): void {
  const space = state.spaces.find(({ id }) => id === state.activeSpaceId);
  if (space) state.workspaces.select(workspaceOf(space));
}
