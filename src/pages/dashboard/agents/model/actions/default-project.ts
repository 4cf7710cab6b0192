/** Each workspace has a Default project, for the chats that are started without choosing one. */
import type { ProjectSpace } from "../../../../../common/contract/records/project.ts";
import { answerOf } from "../../../../shared/main-answers.ts";
import { readStoredJson, writeStored } from "../../../../shared/page-store.ts";
import { refreshChats } from "../chats/chat-list-loading.ts";
import { draftOf, forgetDraft, replaceDraft, unmadeChatIn } from "../chats/message-box.ts";
import { flashNote } from "../notes.ts";
import { saveSpaces } from "../projects/project-store.ts";
import { findSpace } from "../projects/project-tree.ts";
import { labelWithWorkspace } from "../projects/shown-projects.ts";
import { PERSONAL_WORKSPACE } from "../projects/workspace-rules.ts";
import { redraw } from "../redraw.ts";
import { state } from "../state.ts";
import { texts } from "../stored-values.ts";

const DEFAULT_SPACE_ID = "default";
/** This prefix and a workspace's id make the id of its Default project. */
const TEAM_DEFAULT_PREFIX = "default:";
const DEFAULT_NAME = "Default";
const DEFAULT_REMOVED_KEY = "tamsel_agent_default_removed";

export function isDefaultSpace({ id }: ProjectSpace): boolean {
  return id === DEFAULT_SPACE_ID || id.startsWith(TEAM_DEFAULT_PREFIX);
}

export function defaultSpaceId(workspaceId: string): string {
  return workspaceId === PERSONAL_WORKSPACE ? DEFAULT_SPACE_ID : TEAM_DEFAULT_PREFIX + workspaceId;
}

/**
 * Lists a workspace's Default project, and has its folder made if that is missing. Returns null after a
 * failure, of which the user was told. With `keepRemoved`, also returns null if the user has deleted the
 * project.
 */
export async function ensureDefaultSpace(
  workspaceId: string,
  { keepRemoved = false } = {},
): Promise<ProjectSpace | null> {
  const team = workspaceId === PERSONAL_WORKSPACE ? "" : workspaceId;
  const id = defaultSpaceId(workspaceId);
  const wasRemoved = removedDefaults().has(id) && !findSpace(id);
  if (wasRemoved && keepRemoved) return null;

  const answer = await answerOf(window.zpAgent.defaultProject(team));
  if (!answer.ok) {
    flashNote(answer.error || "Could not set up the Default project.", "error");
    return null;
  }

  const space = findSpace(id) ?? addEmptyProject(id);
  if (!space.renamed) space.name = answer.name || DEFAULT_NAME;
  space.path = answer.path;
  space.isDefault = true;
  labelWithWorkspace(space, workspaceId);
  syncTeamDefaultNames();
  setDefaultRemoved(id, false);
  if (wasRemoved) flashNote(`${space.name} project added back, empty.`);
  saveSpaces();
  return space;
}

/**
 * A chat was made in a folder that isn't listed. If that was the deleted Default's, lists the Default again.
 */
export async function bringBackDefaultFor(repoPath: string): Promise<void> {
  if (!removedDefaults().has(DEFAULT_SPACE_ID)) return;
  const answer = await answerOf(window.zpAgent.defaultProject());
  if (!answer.ok || answer.path !== repoPath || !(await ensureDefaultSpace(PERSONAL_WORKSPACE))) return;
  await refreshChats();
  redraw.all();
}

/**
 * Names the Default projects of the workspaces. That of a deleted workspace is listed beside another one, so
 * its name includes the workspace's last name. Returns whether a record has changed.
 */
export function syncTeamDefaultNames(): boolean {
  let changed = false;
  for (const space of state.spaces.filter(({ id }) => id.startsWith(TEAM_DEFAULT_PREFIX))) {
    const workspace = state.workspaces.find(space.teamWorkspaceId);
    const workspaceName = workspace?.name ?? space.workspaceName;
    const usual = workspace ? DEFAULT_NAME : `${DEFAULT_NAME} (${workspaceName || "old workspace"})`;
    const name = space.renamed ? space.name : usual;
    changed ||= name !== space.name || workspaceName !== space.workspaceName;
    Object.assign(space, { name, workspaceName });
  }
  return changed;
}

export function setDefaultRemoved(spaceId: string, removed: boolean): void {
  const ids = removedDefaults();
  if (removed) ids.add(spaceId);
  else ids.delete(spaceId);
  writeStored(DEFAULT_REMOVED_KEY, ids.size > 0 ? JSON.stringify([...ids]) : null);
}

function removedDefaults(): Set<string> {
  return new Set(texts(readStoredJson(DEFAULT_REMOVED_KEY)));
}

function addEmptyProject(id: string): ProjectSpace {
  const space = { id, name: DEFAULT_NAME, path: "", branch: "main", extraDirs: [], workspaces: [] };
  state.spaces.push(space);
  if (!state.activeSpaceId) openFirstProject(id);
  return space;
}

/**
 * Opens the first project there is. Words typed while it was being made go into the draft of its first chat.
 */
function openFirstProject(id: string): void {
  const typed = draftOf(unmadeChatIn(null));
  state.activeSpaceId = id;
  if (!typed.text) return;
  replaceDraft(unmadeChatIn(id), typed);
  forgetDraft(unmadeChatIn(null));
}
