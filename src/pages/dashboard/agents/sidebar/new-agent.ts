/** The sidebar's ways of starting a chat. */

import { defaultSpaceId, ensureDefaultSpace } from "../model/actions/default-project.ts";
import { createUntitledAgent } from "../model/actions/new-chat.ts";
import { typeAheadOf } from "../model/actions/typing-ahead.ts";
import { openPlace } from "../model/chats/open-chat.ts";
import { ownState } from "../model/own-state.ts";
import { currentWorkspaceId } from "../model/projects/shown-projects.ts";
import { redraw } from "../model/redraw.ts";
import { state } from "../model/state.ts";

export const defaultAgent = ownState(() => ({ starting: false }));

/** In a row of a project, or with null at its top level. */
export async function startAgentIn(spaceId: string, rowId: string | null): Promise<void> {
  openPlace(spaceId, rowId);
  await typeAheadOf(createUntitledAgent);
}

/** "New agent". Pressed again before its chat is there, it makes no second one. */
export async function startDefaultAgent(): Promise<void> {
  if (defaultAgent.starting) return;
  state.agentListView = "current";
  setStarting(true);
  const workspaceId = currentWorkspaceId();
  try {
    await typeAheadOf(async (isElsewhere) => {
      const space = await ensureDefaultSpace(workspaceId);
      return space ? createUntitledAgent(isElsewhere, space) : undefined;
    }, defaultSpaceId(workspaceId));
  } finally {
    setStarting(false);
  }
}

function setStarting(starting: boolean): void {
  defaultAgent.starting = starting;
  redraw.lists();
}
