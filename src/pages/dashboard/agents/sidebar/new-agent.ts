/** The sidebar's ways of starting a chat. */

import { ensureDefaultSpace } from "../model/actions/default-project.ts";
import { createUntitledAgent } from "../model/actions/new-chat.ts";
import { typeAheadOf } from "../model/actions/typing-ahead.ts";
import { openPlace } from "../model/chats/open-chat.ts";
import { ownState } from "../model/own-state.ts";
import { currentWorkspaceId } from "../model/projects/shown-projects.ts";
import { redraw } from "../model/redraw.ts";

export const defaultAgent = ownState(() => ({ starting: false }));

/** In a row of a project, or with null at its top level. */
export async function startAgentIn(spaceId: string, rowId: string | null): Promise<void> {
  openPlace(spaceId, rowId);
  await typeAheadOf(createUntitledAgent);
}

/** "New agent". A double click makes one chat. */
export async function startDefaultAgent(): Promise<void> {
  if (defaultAgent.starting) return;
  setStarting(true);
  try {
    const space = await ensureDefaultSpace(currentWorkspaceId());
    if (space) await startAgentIn(space.id, null);
  } finally {
    setStarting(false);
  }
}

function setStarting(starting: boolean): void {
  defaultAgent.starting = starting;
  redraw.lists();
}
