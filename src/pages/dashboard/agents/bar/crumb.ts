/** The bar over the chat: its project, and the branch that it works on. */
import "./crumb.css";
import { h, setText } from "../../../design/elements.ts";
import { iconElement } from "../../../design/icons.ts";
import { activeChat, activeSpace, activeWorktree } from "../model/chats/selection.ts";
import { element } from "../model/frame.ts";
import { askFolderBranchAnew, folderBranchOf } from "../model/projects/folder-branch.ts";
import { state } from "../model/state.ts";
import type { ViewPart } from "../model/view-part.ts";

export const crumb: ViewPart = {
  slot: "bar",
  build: buildCrumb,
  follows: ["lists"],
  draw: renderCrumb,
  hears: {
    "turn-end"({ chatId }) {
      if (chatId === state.activeChatId) askFolderBranchAnew(folderOnScreen());
    },
  },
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

function folderOnScreen(): string {
  return activeChat()?.cwd || activeWorktree()?.path || activeSpace()?.path || "";
}

function renderCrumb(): void {
  const branch = folderBranchOf(folderOnScreen()) || activeWorktree()?.branchSlug || "";
  setText(element("agentCrumbProject"), activeSpace()?.name ?? "No project");
  setText(element("agentCrumbBranchName"), branch);
  element("agentCrumbSep")!.hidden = !branch;
  element("agentCrumbBranch")!.hidden = !branch;
  element("agentCrumbBranch")!.dataset.tip = `Branch: ${branch}`;
}
