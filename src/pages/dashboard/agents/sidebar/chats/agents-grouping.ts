/** Which chats the Agents list holds, in which order, and under which headings. */
import type { ProjectSpace } from "../../../../../common/contract/records/project.ts";
import { shownChats, workingAgentsShown } from "../../model/chats/chat-activity.ts";
import {
  agentLocation,
  agentPlaceName,
  chatsForSpace,
  chatWorktreeId,
} from "../../model/chats/listed-chats.ts";
import { activeSpace, listWorktreeId } from "../../model/chats/selection.ts";
import { worktreesOf } from "../../model/projects/project-tree.ts";
import { shownSpaces } from "../../model/projects/shown-projects.ts";
import { type ChatRow, state } from "../../model/state.ts";
import { streamingFor } from "../../model/work/send-state.ts";

/** A heading and the chats under it, of which there is at least one. */
export interface ChatGroup {
  key: string;
  /** Empty where a heading would say nothing. */
  heading: string;
  chats: ChatRow[];
}

export function agentsForList(): ChatGroup[] {
  if (state.agentListView === "all") return groupedByLocation(shownSpaces(), shownChats(), agentLocation);
  if (state.agentListView === "active") {
    const startOf = ({ id }: ChatRow) => streamingFor(id)?.startedAt ?? 0;
    const chats = workingAgentsShown().sort((one, other) => startOf(other) - startOf(one));
    return chats.length > 0 ? [{ key: "active", heading: "", chats }] : [];
  }

  const space = activeSpace();
  if (!space) return [];
  const rowId = listWorktreeId();
  const chats = chatsForSpace(space.id).filter((chat) => !rowId || chatWorktreeId(chat) === rowId);
  const groups = groupedByLocation([space], chats, agentPlaceName);
  // A lone heading would only repeat what was just clicked.
  return groups.length > 1 ? groups : groups.map((group) => ({ ...group, heading: "" }));
}

export function pinnedChatsShown(): ChatRow[] {
  return inSidebarOrder(shownChats().filter((chat) => chat.pinned));
}

/** Each project before its rows. Places that are no longer listed come last. */
function groupedByLocation(
  spaces: ProjectSpace[],
  chats: ChatRow[],
  headingOf: (chat: ChatRow) => string,
): ChatGroup[] {
  const byPlace = Map.groupBy(chats, (chat) => placeKey(chat.spaceId, chatWorktreeId(chat)));
  const listed = spaces.flatMap((space) =>
    ["", ...worktreesOf(space).map(({ id }) => id)].map((rowId) => placeKey(space.id, rowId)),
  );
  return [...new Set([...listed, ...byPlace.keys()])].flatMap((key) => {
    const members = byPlace.get(key);
    return members ? [{ key, heading: headingOf(members[0]!), chats: inSidebarOrder(members) }] : [];
  });
}

/** Bookmarked ones first, then the one last talked to. */
export function inSidebarOrder(chats: ChatRow[]): ChatRow[] {
  return chats.toSorted(
    (one, other) => Number(other.bookmarked) - Number(one.bookmarked) || other.updatedAt - one.updatedAt,
  );
}

/** The key of a project's top level or one of its rows in the sidebar's lists. */
export function placeKey(spaceId: string, rowId: string): string {
  return `${spaceId}|${rowId}`;
}
