/** "Chats inside projects": whether the Projects list holds the chats too, and how much of each place it shows. */
import { readStored, readStoredJson, writeStored } from "../../../../shared/page-store.ts";
import { switches } from "../../../../shared/switches.ts";
import { chatWorktreeId, findChat } from "../../model/chats/listed-chats.ts";
import { ownState } from "../../model/own-state.ts";
import { redraw } from "../../model/redraw.ts";
import { state } from "../../model/state.ts";
import { texts } from "../../model/stored-values.ts";
import { placeKey } from "../chats/agents-grouping.ts";

const LAYOUT_KEY = "tamsel_agent_projects_layout";
const FOLDED_KEY = "tamsel_agent_folded_places";

export const tree = ownState(() => ({
  /** The user has gone back to the separate lists, with the button in the heading. */
  prefersLists: false,
  /** The keys of the rows whose chats are folded away. */
  foldedPlaces: new Set<string>(),
  /** The keys of the places that show more than their first few chats. */
  showsAll: new Set<string>(),
  /** The switch as it was last drawn. */
  wasOn: false,
}));

export function treeMode(): boolean {
  return switches.agentChatsInProjects && !tree.prefersLists;
}

export function loadTreeLayout(): void {
  tree.prefersLists = readStored(LAYOUT_KEY) === "lists";
  tree.foldedPlaces = new Set(texts(readStoredJson(FOLDED_KEY)));
}

export function preferLists(prefersLists: boolean): void {
  tree.prefersLists = prefersLists;
  writeStored(LAYOUT_KEY, prefersLists ? "lists" : null);
  redraw.lists();
}

/** The tree begins with the open project unfolded, or it would show no chat at all. */
export function followTreeSwitch(): void {
  if (!state.activeSpaceId || tree.wasOn === switches.agentChatsInProjects) return;
  tree.wasOn = switches.agentChatsInProjects;
  if (tree.wasOn) state.expandedSpaces.add(state.activeSpaceId);
}

export function setPlaceFolded(key: string, isFolded: boolean): void {
  if (tree.foldedPlaces.has(key) === isFolded) return;
  tree.foldedPlaces[isFolded ? "add" : "delete"](key);
  const kept = [...tree.foldedPlaces].filter((each) =>
    state.spaces.some(({ id }) => each.startsWith(placeKey(id, ""))),
  );
  writeStored(FOLDED_KEY, kept.length > 0 ? JSON.stringify(kept) : null);
  redraw.lists();
}

export function unfoldPlaceOf({ chatId }: { chatId: string }): void {
  const chat = findChat(chatId);
  if (chat) setPlaceFolded(placeKey(chat.spaceId, chatWorktreeId(chat)), false);
}
