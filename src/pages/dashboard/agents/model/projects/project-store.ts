/**
 * The user's projects ("spaces"). They live in the page's store, which other pages read too. To change a
 * project, change its record in `state.spaces`, and then call `saveSpaces`.
 */
import type { ProjectSpace, WorktreeRow } from "../../../../../common/contract/records/project.ts";
import { folderName } from "../../../../../common/rules/projects/folder-path.ts";
import { readStored, writeStored, writeStoredJson } from "../../../../shared/page-store.ts";
import { flashNote } from "../notes.ts";
import { ownState } from "../own-state.ts";
import { state } from "../state.ts";
import { texts } from "../stored-values.ts";
import { sendPreviewPlaces } from "./places-sync.ts";
import { expandSpaceAncestors, findSpace } from "./project-tree.ts";
import { workspaceOf } from "./shown-projects.ts";

const SPACES_KEY = "tamsel_agent_spaces";
const ACTIVE_SPACE_KEY = "tamsel_agent_active_space";
/** A list that could not be read is kept under this prefix and the time. */
const UNREADABLE_PREFIX = "tamsel_agent_spaces_unreadable_";

export const PROJECT_NAME_USED = "A project with this name already exists. Choose another name.";

const storedList = ownState(() => ({
  /** The stored project list could not be read and no copy of it is safe yet, so nothing may be written over it. */
  atRisk: false,
  /** The user has been told that the project list in memory is ahead of the stored one. */
  unsaved: false,
}));

export function loadSpaces(): void {
  const stored = readList();
  state.spaces = usable<ProjectSpace>(stored).map(asProject);
  state.activeSpaceId = (findSpace(readStored(ACTIVE_SPACE_KEY)) ?? state.spaces[0])?.id ?? null;
  expandSpaceAncestors(state.activeSpaceId);

  storedList.atRisk = !stored;
  if (stored) return;
  flashNote(
    "Your project list could not be read. It has been kept aside, and your chats are safe: add a folder again to see them.",
    "error",
  );
}

/** Looks at the projects of all workspaces, since notices and menus name any of them. */
export function projectNameIsUsed(name: string, ...except: (ProjectSpace | undefined)[]): boolean {
  return state.spaces.some(
    (space) => !except.includes(space) && space.name.toLowerCase() === name.toLowerCase(),
  );
}

/** A list that the store refuses stays in memory, and goes with the next save. */
export function saveSpaces(): void {
  const saved = makeRoomForList() && writeStoredJson(SPACES_KEY, state.spaces);
  if (!saved && !storedList.unsaved) {
    flashNote("Your projects could not be saved. Changes to them will be lost when Tamsel quits.", "error");
  }
  storedList.unsaved = !saved;
  if (saved) writeStored(ACTIVE_SPACE_KEY, state.activeSpaceId);

  const open = findSpace(state.activeSpaceId);
  // Remembered for the project's own workspace, which becomes the current one only with the next redraw.
  if (open) state.workspaces.rememberSpace(workspaceOf(open), open.id);
  sendPreviewPlaces();
}

/** Null for a list that is there but can't be read. `readStored` would not tell that from a missing one. */
function readList(): unknown[] | null {
  try {
    const list: unknown = JSON.parse(localStorage.getItem(SPACES_KEY) || "[]");
    return Array.isArray(list) ? list : null;
  } catch {
    return null;
  }
}

/** Copies a list that could not be read to a key of its own. Returns whether the list's key may be written. */
function makeRoomForList(): boolean {
  if (!storedList.atRisk) return true;
  try {
    const text = localStorage.getItem(SPACES_KEY);
    if (text) localStorage.setItem(UNREADABLE_PREFIX + Date.now(), text);
    storedList.atRisk = false;
    return true;
  } catch {
    return false;
  }
}

/** A stored project or row of which only the id and the folder are certain. */
type Stored<Whole> = Partial<Whole> & { id: string; path: string };

function usable<Whole>(list: unknown): Stored<Whole>[] {
  if (!Array.isArray(list)) return [];
  return list.filter((entry) => typeof entry?.id === "string" && typeof entry.path === "string");
}

/** Fields that this release does not know are kept as they are. */
function asProject(entry: Stored<ProjectSpace>): ProjectSpace {
  const workspaces = usable<WorktreeRow>(entry.workspaces).map((row) => ({
    branchSlug: "",
    repos: [],
    ...row,
    name: nameOf(row),
  }));
  return { branch: "main", ...entry, name: nameOf(entry), extraDirs: texts(entry.extraDirs), workspaces };
}

function nameOf({ name, path }: { name?: unknown; path: string }): string {
  return typeof name === "string" && name ? name : folderName(path);
}
