/** The bar over the chat: its project, the branch it works on, and its name. */
import { h, setText } from "../../../design/elements.ts";
import { iconElement } from "../../../design/icons.ts";
import { shownName } from "../../../rules/chats/agent-chat-name.ts";
import { activeChat, activeSpace, activeWorktree } from "../model/chats/selection.ts";
import { element } from "../model/frame.ts";
import { redraw } from "../model/redraw.ts";
import { state } from "../model/state.ts";

/**
 * An answer exactly 5000 ms old still counts as fresh; at 5001 ms the next draw asks again.
 */
const FOLDER_BRANCH_FRESH_MS = 5000;

/**
 * `renderCrumb` finds these parts by their ids, so a renamed id must change in both. The separator
 * and the branch start hidden until a draw has something to put there.
 */
export function buildCrumb(): HTMLElement {
  return h(
    "header",
    { class: "agent-crumb" },
    h("span", { id: "agentCrumbProject" }),
    h("span", { id: "agentCrumbSep", "aria-hidden": "true", hidden: true }, "›"),
    h("h2", { id: "agentCrumbChat" }),
    h(
      "span",
      { id: "agentCrumbBranch", hidden: true },
      iconElement("branch", 14),
      h("span", { id: "agentCrumbBranchName" }),
    ),
  );
}

export function renderCrumb(): void {
  const chat = activeChat();
  const row = activeWorktree();
  const space = activeSpace();
  // The first folder that isn't empty is looked up: the chat's, then the worktree's, then the
  // project's. `branchSlug` fills in only while Git has given no name for it.
  const branch = folderBranchOf(chat?.cwd || row?.path || space?.path || "") || row?.branchSlug || "";
  setText(element("agentCrumbProject"), space?.name ?? "No project");
  setText(element("agentCrumbChat"), chat ? shownName(chat) : "");
  setText(element("agentCrumbBranchName"), branch);
  element("agentCrumbSep")!.hidden = !chat;
  element("agentCrumbBranch")!.hidden = !branch;
  element("agentCrumbBranch")!.dataset.tip = `Branch: ${branch}`;
}

/** The last that Git said, and never a stored name: the person may have checked out another branch meanwhile. */
function folderBranchOf(folder: string): string {
  const known = state.folderBranches.get(folder);
  // A folder being asked about is never stale, so draws during a read don't start a second one.
  // The draw doesn't wait: it gets the last known name.
  const isStale = !known || (!known.asking && Date.now() - known.askedAt > FOLDER_BRANCH_FRESH_MS);
  if (folder && isStale) void askBranch(folder, known?.branch ?? "");
  return known?.branch ?? "";
}

async function askBranch(folder: string, before: string): Promise<void> {
  // Set before the wait, to hold off further reads and keep the old name in the bar meanwhile.
  state.folderBranches.set(folder, { branch: before, askedAt: Date.now(), asking: true });
  const answer = await window.zpAgent.folderBranch({ folder }).catch(() => null);
  // A failed read counts as no branch and is stored with its time too, so it isn't repeated on
  // every draw.
  const branch = answer?.ok ? answer.branch : "";
  state.folderBranches.set(folder, { branch, askedAt: Date.now(), asking: false });
  // From "main" to "main" nothing is redrawn; from "main" to "dev" the lists are.
  if (branch !== before) redraw.lists();
}
