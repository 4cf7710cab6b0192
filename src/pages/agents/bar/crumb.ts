/** The bar over the chat: its project, the branch it works on, and its name. */
import "./crumb.css";
import { h, setText } from "../../../design/elements.ts";
import { iconElement } from "../../../design/icons.ts";
import { shownName } from "../../../rules/chats/agent-chat-name.ts";
import { activeChat, activeSpace, activeWorktree } from "../model/chats/selection.ts";
import { element } from "../model/frame.ts";
import { folderBranchOf } from "../model/projects/folder-branch.ts";
import type { ViewPart } from "../model/view-part.ts";

/**
 * draw finds by id what build made, so it needs the elements in the page already.
 */
export const crumb: ViewPart = {
  slot: "bar",
  build: buildCrumb,
  follows: ["lists"],
  draw: renderCrumb,
};

function buildCrumb(): HTMLElement[] {
  return [
    h("span", { id: "agentCrumbProject" }),
    h("span", { id: "agentCrumbSep", "aria-hidden": "true", hidden: true }, "›"),
    h("h2", { id: "agentCrumbChat", hidden: true }),
    h(
      "span",
      { id: "agentCrumbBranch", hidden: true },
      iconElement("branch", 14),
      h("span", { id: "agentCrumbBranchName" }),
    ),
  ];
}

function renderCrumb(): void {
  const chat = activeChat();
  const row = activeWorktree();
  const space = activeSpace();
  // Uses || and not ??, so an empty path or name also falls through to the next. The folder is the
  // chat's, else the worktree's, else the project's; what folderBranchOf gives for it wins over
  // the worktree's branchSlug. With "feature/auth/retry" from the folder, the slug is not shown.
  const branch = folderBranchOf(chat?.cwd || row?.path || space?.path || "") || row?.branchSlug || "";
  setText(element("agentCrumbProject"), space?.name ?? "No project");
  setText(element("agentCrumbChat"), chat ? shownName(chat) : "");
  setText(element("agentCrumbBranchName"), branch);
  // The separator and the chat's name come and go together, so no "›" is left hanging after a
  // project without a chat.
  element("agentCrumbSep")!.hidden = !chat;
  element("agentCrumbChat")!.hidden = !chat;
  element("agentCrumbBranch")!.hidden = !branch;
  element("agentCrumbBranch")!.dataset.tip = `Branch: ${branch}`;
}
