/**
 * What every room of the Agents view reads: the projects, their chats, and where the user is. All other state
 * stands with the module that owns it. Code that changes it must ask `redraw` to draw what depends on it.
 */

import type { ListedChat } from "../../../../common/contract/records/chat.ts";
import type { ProjectSpace } from "../../../../common/contract/records/project.ts";
import { ownState } from "./own-state.ts";
import { WorkspaceStore } from "./projects/workspace-store.ts";

/** A chat in the lists, with the project it was read from. */
export type ChatRow = ListedChat & { spaceId: string };

export const state = ownState(() => ({
  /** Empty until the stores are loaded. */
  workspaces: new WorkspaceStore({ read() {}, write() {} }),
  spaces: [] as ProjectSpace[],
  /** Every chat of every project, the one last talked to first. */
  chats: [] as ChatRow[],

  activeSpaceId: null as string | null,
  activeWorktreeId: null as string | null,
  /** The chat of the focused pane. */
  activeChatId: null as string | null,

  expandedSpaces: new Set<string>(),
  /** What the Current list is limited to. Without a row it is the whole project. */
  listScope: null as { spaceId: string; worktreeId: string | null } | null,
  agentListView: "current" as "current" | "active" | "all",

  /** Why the view could not start, for the chat pane to say; empty when it did. */
  startFailure: "",
}));
