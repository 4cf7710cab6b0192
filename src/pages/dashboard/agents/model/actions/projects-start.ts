/** What the view needs before the chats are listed: the stores, the Default project, and a project that is shown. */

import { readStoredJson, writeStoredJson } from "../../../../shared/page-store.ts";
import { setActiveSpace } from "../chats/open-chat.ts";
import { setActivePlace } from "../chats/selection.ts";
import { loadTabMemory, worktreeToResume } from "../chats/tab-memory.ts";
import { loadSpaces, saveSpaces } from "../projects/project-store.ts";
import { firstShownSpaceId, spaceIsShown } from "../projects/shown-projects.ts";
import { PERSONAL_WORKSPACE } from "../projects/workspace-rules.ts";
import { WorkspaceStore } from "../projects/workspace-store.ts";
import { redraw } from "../redraw.ts";
import { state } from "../state.ts";
import { ensureDefaultSpace, syncTeamDefaultNames } from "./default-project.ts";

export function loadProjects(): void {
  state.workspaces = new WorkspaceStore({ read: readStoredJson, write: writeStoredJson });
  loadSpaces();
  loadTabMemory();
}

export async function settleWorkspace(): Promise<void> {
  const { workspaces } = state;
  if (workspaces.find(PERSONAL_WORKSPACE))
    await ensureDefaultSpace(PERSONAL_WORKSPACE, { keepRemoved: true });
  const spaceId = spaceIsShown(state.activeSpaceId) ? state.activeSpaceId : firstShownSpaceId();
  setActivePlace(spaceId, worktreeToResume(spaceId));
  if (state.activeSpaceId && state.activeWorktreeId) state.expandedSpaces.add(state.activeSpaceId);
  syncTeamDefaultNames();
  saveSpaces();

  workspaces.onChange(() => {
    if (syncTeamDefaultNames()) saveSpaces();
    showCurrentWorkspace();
  });
}

function showCurrentWorkspace(): void {
  if (spaceIsShown(state.activeSpaceId)) redraw.lists();
  else setActiveSpace(firstShownSpaceId(), { resume: true });
}
