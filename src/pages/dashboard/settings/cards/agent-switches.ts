/** How the Agents view and every turn behave. */
import type { SwitchName } from "../../../../common/contract/switches.ts";
import type { CreateCard } from "../../../shared/settings-card.ts";
import { group, type RowText, storedSwitchRow } from "../../../shared/settings-rows.ts";

export const agentSwitches: CreateCard = (dashboard) => {
  const battery = window.zpDash.platform === "win32" ? "" : " Pauses below 10% battery.";
  const texts: Partial<Record<SwitchName, RowText>> = {
    agentCaffeinate: {
      title: "Caffeinate",
      description: `Keeps the Mac awake while agents work.${battery}`,
      words: "sleep awake battery",
    },
    agentMeetings: {
      title: "Agents can read meetings",
      description: "Agents can read a meeting you ask about. The text goes to their provider.",
    },
    agentSelectionCopy: {
      title: "Copy on select",
      description: "Selecting text in chats or the preview copies it.",
      words: "clipboard",
    },
    agentSendNow: {
      title: "Send right away",
      description: "A message that cannot be added to the agent's work stops the agent and goes now.",
    },
    agentNewButton: {
      title: "New agent button",
      description: `Show "New agent" at the top of the sidebar. Each project's + still works.`,
      words: "new agent button sidebar hide show compose",
    },
    agentNewWorktree: {
      title: "New agents get a worktree",
      description:
        "Each new agent starts in its own worktree on its own Git branch. Needs Git with a first commit.",
      words: "new agent worktree branch copy isolate",
    },
    agentModePicker: {
      title: "Build and Planner switch",
      description: "Show the mode button. Off keeps every chat in Build.",
      words: "build planner mode",
    },
    agentApprovalPicker: {
      title: "Approval levels",
      description:
        "Show the approval button so a chat can ask before it acts. Chats that ask always show it.",
      words: "approval permission manual ask full access",
    },
    agentChatsInProjects: {
      title: "Chats inside projects",
      description: "List each project's chats under it, with Git changes.",
      words: "projects chats tree sidebar folders layout",
    },
    agentCodeChanges: {
      title: "Show code changes",
      description: "Show edits as diffs. Click one to open the file.",
      words: "diff",
    },
    agentBackupModel: {
      title: "Use a backup model when Claude is overloaded",
      description:
        "Opus falls back to Sonnet 5 and Sonnet to Haiku 4.5 when the model asked for is overloaded or unavailable. The chat says when that happens.",
      words: "backup model overloaded fallback sonnet haiku",
    },
  };
  const rows = new Map(
    Object.entries(texts).map(([name, text]) => [name, storedSwitchRow(name as SwitchName, text)]),
  );
  return {
    element: group("Agents", ...rows.values()),
    featuresChanged() {
      rows.get("agentMeetings")!.hidden = dashboard.appFeatures?.meetings === false;
    },
  };
};
