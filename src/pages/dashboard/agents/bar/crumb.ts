/** The bar over the chat: its project, and the branch that it works on. */
import "./crumb.css";
import { h, setText } from "../../../design/elements.ts";
import { iconElement } from "../../../design/icons.ts";
import { activeChat, activeSpace, activeWorktree } from "../model/chats/selection.ts";
import { element } from "../model/frame.ts";
import { folderBranchOf } from "../model/projects/folder-branch.ts";
import type { ViewPart } from "../model/view-part.ts";

export const crumb: ViewPart = {
  slot: "bar",
  build: buildCrumb,
  follows: ["lists"],
  draw: renderCrumb,
};

function buildCrumb(): HTMLElement[] {
  return [
    h("h2", { id: "agentCrumbProject" }),
    h("span", { id: "agentCrumbSep", "aria-hidden": "true", hidden: true }, "›"),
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
  const branch = folderBranchOf(chat?.cwd || row?.path || space?.path || "") || row?.branchSlug || "";
  setText(element("agentCrumbProject"), space?.name ?? "No project");
  setText(element("agentCrumbBranchName"), branch);
  element("agentCrumbSep")!.hidden = !branch;
  element("agentCrumbBranch")!.hidden = !branch;
  element("agentCrumbBranch")!.dataset.tip = `Branch: ${branch}`;
}
