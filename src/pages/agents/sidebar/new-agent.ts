/** The sidebar's ways of starting a chat. */

import { redraw } from "../redraw.ts";
import { createUntitledAgent } from "../shell/new-chat.ts";
import { state } from "../shell/state.ts";
import { currentWorkspaceId } from "./current-workspace.ts";
import { ensureDefaultSpace } from "./default-project.ts";
import { openPlace } from "./open-chat.ts";

/** In a row of a project, or with null at its top level. */
export async function startAgentIn(spaceId: string, rowId: string | null): Promise<void> {
  openPlace(spaceId, rowId);
  await createUntitledAgent();
}

/** "New agent". A double click makes one chat. */
export async function startDefaultAgent(): Promise<void> {
  if (state.sidebar.startingDefaultAgent) return;
  setStarting(true);
  try {
    const space = await ensureDefaultSpace(currentWorkspaceId());
    if (space) await startAgentIn(space.id, null);
  } finally {
    setStarting(false);
  }
}

function setStarting(starting: boolean): void {
  state.sidebar.startingDefaultAgent = starting;
  redraw.lists();
}
