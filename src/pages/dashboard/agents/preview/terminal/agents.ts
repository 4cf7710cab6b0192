/** Agents that run in a terminal. Each has a tab beside the shells, and its CLI's own screen in it. */
import type { TerminalReview } from "../../../../../common/contract/records/terminals.ts";
import { askFirst } from "../../dialogs/ask.ts";
import { setActiveSpace } from "../../model/chats/open-chat.ts";
import { viewIsShown } from "../../model/frame.ts";
import { flashNote } from "../../model/notes.ts";
import { showScreen } from "../../model/other-screens.ts";
import { ownState } from "../../model/own-state.ts";
import { redrawPreview } from "../../model/preview/column.ts";
import { findSpace } from "../../model/projects/project-tree.ts";
import { state } from "../../model/state.ts";
import { isOnScreen } from "../column-state.ts";
import { activeShell, closeSession, findShell, restoreShells, selectSession } from "./shells.ts";

const told = ownState(() => ({ visibleId: "" }));

export function followAgents(): void {
  window.zpAgent.onState(({ id, working }) => {
    const agent = findShell(id)?.agent;
    if (agent) agent.agentWorking = working;
    redrawPreview();
  });
  window.zpAgent.onReview(({ id, ...review }) => {
    const agent = findShell(id)?.agent;
    if (agent) agent.review = review;
    redrawPreview();
    if (isSeen() && activeShell()?.id === id)
      flashNote(describeReview(review), needsUser(review) ? "error" : undefined);
  });
}

export function tellVisibleAgent(): void {
  const id = (isSeen() && activeShell()?.agent?.id) || "";
  if (id !== told.visibleId) window.zpAgent.setVisibleSession(id);
  told.visibleId = id;
}

function isSeen(): boolean {
  return viewIsShown() && isOnScreen("terminal");
}

export function describeReview(review: TerminalReview): string {
  if (review.event === "review-start") return `Reviewing round ${review.round}...`;
  if (review.event === "review-error") return `Review failed: ${review.error}`;
  const { action, findings, isSent } = review;
  if (action === "PROCEED") return "Reviewer approved the diff.";
  if (action === "ESCALATE_TO_USER")
    return `Review stopped with ${findings} open ${findings === 1 ? "issue" : "issues"}. Over to you.`;
  const asked = `Reviewer asked for ${findings} ${findings === 1 ? "fix" : "fixes"}`;
  return isSent ? `${asked}, sent back to the coder.` : `${asked}. The coder could not be told.`;
}

/** Shows an agent's terminal, and goes to its project. */
export async function showAgent(id: string): Promise<void> {
  await showScreen("agents");
  if (!findShell(id)) {
    const { terminals } = await window.zpAgent.listTerminals();
    restoreShells(terminals.filter((one) => !findShell(one.id)));
  }
  const space = findSpace(findShell(id)?.agent?.spaceId);
  if (space && space.id !== state.activeSpaceId) setActiveSpace(space.id);
  selectSession(id);
}

/** Closes a tab for a click or a key of the user's. */
export function closeByUser(id: string): void {
  const shell = findShell(id);
  if (!shell?.agent || shell.hasEnded) closeSession(id);
  else
    askFirst("Close this agent?", "Anything it is running will stop. Its worktree and branch stay on disk.", {
      label: "Close",
      act: () => closeSession(id),
    });
}

function needsUser(review: TerminalReview): boolean {
  return "action" in review ? review.action === "ESCALATE_TO_USER" : review.event === "review-error";
}
