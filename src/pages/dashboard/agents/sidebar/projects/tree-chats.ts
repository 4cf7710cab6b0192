/** The chats under a project or a row, in the layout that has them there. */
import type { ProjectSpace } from "../../../../../common/contract/records/project.ts";
import { h } from "../../../../design/elements.ts";
import { chatWorktreeId } from "../../model/chats/listed-chats.ts";
import { worktreesOf } from "../../model/projects/project-tree.ts";
import { redraw } from "../../model/redraw.ts";
import { type ChatRow, state } from "../../model/state.ts";
import { inSidebarOrder, placeKey } from "../chats/agents-grouping.ts";
import { chatLine } from "../chats/chat-row.ts";
import { type Line, part } from "../list/lines.ts";
import { tree } from "./tree-layout.ts";

const TREE_CHAT_LIMIT = 5;

/**
 * The chats by the key of their place. Pinned ones stand at the top instead, and one whose row is gone is its
 * project's.
 */
export function treeChatsByPlace(): Map<string, ChatRow[]> {
  const rows = new Set(
    state.spaces.flatMap((space) => worktreesOf(space).map(({ id }) => placeKey(space.id, id))),
  );
  function keyOf(chat: ChatRow): string {
    const key = placeKey(chat.spaceId, chatWorktreeId(chat));
    return rows.has(key) ? key : placeKey(chat.spaceId, "");
  }
  return Map.groupBy(
    state.chats.filter(({ pinned }) => !pinned),
    keyOf,
  );
}

/** The first few, and always the one that is open. */
export function treeChatLines(space: ProjectSpace, key: string, chats: ChatRow[], depth: number): Line[] {
  const showsAll = tree.showsAll.has(key);
  const lines = inSidebarOrder(chats)
    .filter(({ id }, index) => showsAll || index < TREE_CHAT_LIMIT || id === state.activeChatId)
    .map((chat) => chatLine(chat, { depth, showsChanges: true }));
  if (chats.length <= TREE_CHAT_LIMIT) return lines;
  const more = showsAll
    ? { text: "Show less", label: `Show fewer chats in ${space.name}` }
    : { text: "Show more", label: `Show all ${chats.length} chats in ${space.name}` };
  return [...lines, moreLine(key, { ...more, showsAll, depth })];
}

function moreLine(
  key: string,
  look: { text: string; label: string; showsAll: boolean; depth: number },
): Line {
  function click(): void {
    if (!tree.showsAll.delete(key)) tree.showsAll.add(key);
    redraw.lists();
  }
  return {
    key: `more ${key}`,
    look: () => look,
    make: () =>
      h(
        "div",
        { class: "agent-nav-line" },
        h("button", { type: "button", class: "agent-nav-item agent-tree-more", click }),
      ),
    paint(element) {
      element.style.setProperty("--space-depth", String(look.depth));
      const button = part(element, "button");
      button.textContent = look.text;
      // The name stays the visible words, so that voice control finds the button.
      button.ariaDescription = look.label;
      button.ariaExpanded = String(look.showsAll);
    },
  };
}
