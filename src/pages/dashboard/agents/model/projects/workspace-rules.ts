/** A workspace is a named group of projects. The sidebar shows one at a time. */
import type { ProjectSpace } from "../../../../../common/contract/records/project.ts";
import { topOf } from "../../../../../common/rules/projects/agent-place.ts";

/** The first workspace, to which every project without one of its own belongs. */
export const PERSONAL_WORKSPACE = "personal";

type Member = Pick<ProjectSpace, "id" | "parentId" | "teamWorkspaceId">;

/**
 * A nested project belongs to the workspace of its topmost parent, and a project of a deleted workspace to
 * the first one that is left.
 */
export function workspaceOfSpace(space: Member, spaces: Member[], known: ReadonlySet<string>): string {
  const own = topOf(space, spaces).teamWorkspaceId || PERSONAL_WORKSPACE;
  const [first = PERSONAL_WORKSPACE] = known;
  return known.has(own) ? own : first;
}

export function spacesIn<Space extends Member>(
  spaces: Space[],
  workspaceId: string,
  known: ReadonlySet<string>,
): Space[] {
  return spaces.filter((space) => workspaceOfSpace(space, spaces, known) === workspaceId);
}

/** The project to open on switching to a workspace. */
export function pickSpace(members: Member[], rememberedId: string | null): string | null {
  const isMember = (id?: string | null) => members.some((member) => member.id === id);
  if (isMember(rememberedId)) return rememberedId;
  return (members.find((member) => !isMember(member.parentId)) ?? members[0])?.id ?? null;
}

/** What a workspace's tile shows. */
export function workspaceLetter(name: string): string {
  return [...name.trim()][0]?.toLocaleUpperCase() ?? "?";
}
