/** Agents that run in a terminal. Each has a tab beside the shells, and its CLI's own screen in it. */
import { askFirst } from "../../dialogs/ask.ts";
import { setActiveSpace } from "../../model/chats/open-chat.ts";
import { showScreen } from "../../model/other-screens.ts";
import { redrawPreview } from "../../model/preview/column.ts";
import { findSpace } from "../../model/projects/project-tree.ts";
import { state } from "../../model/state.ts";
import { closeSession, findShell, restoreShells, selectSession } from "./shells.ts";

export function followAgents(): void {
  window.zpAgent.onState(({ id, working }) => {
    const agent = findShell(id)?.agent;
    if (agent) agent.agentWorking = working;
    redrawPreview();
  });
}

/** Its project comes on screen with it. */
export async function showAgent(id: string): Promise<void> {
  void showScreen("agents");
  if (!findShell(id)) {
    const { terminals } = await window.zpAgent.listTerminals();
    restoreShells(terminals.filter((one) => !findShell(one.id)));
  }
  const space = findSpace(findShell(id)?.agent?.spaceId);
  if (space && space.id !== state.activeSpaceId) setActiveSpace(space.id);
  selectSession(id);
}

/** For a click or a key. */
export function closeByUser(id: string): void {
  const shell = findShell(id);
  if (!shell?.agent || shell.hasEnded) closeSession(id);
  else
    askFirst("Close this agent?", "Anything it is running will stop. Its worktree and branch stay on disk.", {
      label: "Close",
      act: () => closeSession(id),
    });
}
