/**
 * Where a folder belongs: to a project, to one of its rows, or to neither but near one. Each place keeps its own preview
 * tabs and shells, and each top-level project its own cookie store. Keys are made of ids, so that a folder which is moved
 * keeps both; and the folder alone decides, because that is all the main process knows of a chat.
 */
import type { CompactSpace, Place, PlaceFolder } from "../../contract/records/project.ts";
import { isWindowsPath, slashPath } from "./folder-path.ts";

export type { CompactSpace, Place };

/** The one cookie store from before places, and still that of a tab whose project is unknown. */
export const LEGACY_PARTITION = "persist:tamsel-agent-preview";
export const PARTITION_PREFIX = "persist:tamsel-preview-";

// Far above any real list: they bound what a damaged save or a bad message can make the main process hold.
const MAX_ID = 80;
const MAX_PATH = 4096;
const MAX_SPACES = 1000;
const MAX_WORKTREES = 500;

/** Takes the view's project list or a compact one, so each side may compact whatever it holds. */
export function compactSpaces(spaces: unknown): CompactSpace[] {
  return usableFolders(spaces, MAX_SPACES).map(({ id, path, entry }) => {
    const rows = Array.isArray(entry.workspaces) ? entry.workspaces : entry.worktrees;
    const worktrees = usableFolders(rows, MAX_WORKTREES).map((row) => ({ id: row.id, path: row.path }));
    return { id, path, parentId: safeId(entry.parentId), worktrees };
  });
}

/** The deepest folder that holds `cwd` decides; `spaceId` counts only when none does. */
export function placeFor(
  where: { cwd?: string; spaceId?: string | null } | null,
  spaces: unknown,
): Place | null {
  const list = compactSpaces(spaces);
  const folder = cleanPath(where?.cwd);
  const offered = list.flatMap((space) => [space, ...space.worktrees].map(({ path }) => ({ path, space })));
  const space = deepestHolder(offered, folder)?.space ?? list.find(({ id }) => id === safeId(where?.spaceId));
  if (!space) return null;
  const rootId = topOf(space, list).id;
  const row = deepestHolder(space.worktrees, folder);
  return {
    key: row ? rowPlaceKey(space.id, row.id) : keyOutsideRows(space, folder),
    projectId: space.id,
    rootId,
    partition: partitionFor(rootId),
    worktreeId: row?.id ?? "",
  };
}

/** The project at the top of a nest. A loop of parents ends where it would repeat. */
export function topOf<Space extends { id: string; parentId?: string }>(
  space: Space,
  spaces: readonly Space[],
): Space {
  const visited = new Set([space.id]);
  for (let top = space; ; ) {
    const { parentId } = top;
    const parent = parentId && !visited.has(parentId) && spaces.find(({ id }) => id === parentId);
    if (!parent) return top;
    visited.add(parent.id);
    top = parent;
  }
}

export function partitionFor(projectId: unknown): string {
  const id = safeId(projectId);
  return id ? PARTITION_PREFIX + id : LEGACY_PARTITION;
}

/** Whether this is the name of a cookie store that the app makes. */
export function isPreviewPartition(name: unknown): boolean {
  if (name === LEGACY_PARTITION) return true;
  return typeof name === "string" && name === partitionFor(name.slice(PARTITION_PREFIX.length));
}

export function rowPlaceKey(projectId: string, rowId: string): string {
  return `${safeId(projectId)}/wt:${safeId(rowId)}`;
}

/** Whether a place is in this very project. A nested project's places begin with its own id. */
export function keyBelongsTo(key: unknown, projectId: unknown): boolean {
  const id = safeId(projectId);
  return id !== "" && typeof key === "string" && (key === id || key.startsWith(`${id}/`));
}

/** Puts the state on screen away under its place and gives that of another. Nothing is closed. */
export function switchPlace<Shown>(
  book: Map<string, Shown>,
  fromKey: string | null,
  current: Shown,
  toKey: string | null,
  empty: () => Shown,
): Shown {
  if (fromKey === toKey) return current;
  book.set(fromKey ?? "", current);
  const next = book.get(toKey ?? "") ?? empty();
  book.delete(toKey ?? "");
  return next;
}

/** An id fit for a key or a store's name; empty when no letter or digit is left of it. */
function safeId(value: unknown): string {
  const id = textOf(value)
    .slice(0, MAX_ID)
    .replace(/[^\w-]/g, "-");
  return /[a-z0-9]/i.test(id) ? id : "";
}

/** The entries of a list that have an id and a folder; of two with one id, the first. */
function usableFolders(list: unknown, limit: number): (PlaceFolder & { entry: Record<string, unknown> })[] {
  if (!Array.isArray(list)) return [];
  const seen = new Set<string>();
  return list.slice(0, limit).flatMap((entry) => {
    const id = safeId(entry?.id);
    const path = cleanPath(entry?.path);
    if (!id || !path || seen.has(id)) return [];
    seen.add(id);
    return [{ id, path, entry }];
  });
}

/** The form in which folders are compared: Windows takes either slash and no case. Empty unless absolute. */
function cleanPath(value: unknown): string {
  const text = textOf(value).slice(0, MAX_PATH);
  const path = isWindowsPath(text) ? slashPath(text).toLowerCase() : text;
  if (!/^(?:\/|[a-z]:\/)/.test(path)) return "";
  const trimmed = path.replace(/\/+$/, "");
  // A root keeps its slash: without it, it would not pass as absolute when it is cleaned again.
  return trimmed.includes("/") ? trimmed : `${trimmed}/`;
}

function textOf(value: unknown): string {
  return typeof value === "string" || typeof value === "number" ? String(value) : "";
}

function deepestHolder<Holder extends { path: string }>(
  holders: Holder[],
  folder: string,
): Holder | undefined {
  return holders
    .filter(({ path }) => folder === path || folder.startsWith(withSlash(path)))
    .sort((one, other) => other.path.length - one.path.length)[0];
}

function keyOutsideRows(space: CompactSpace, folder: string): string {
  if (!folder || folder === space.path) return space.id;
  const inside = withSlash(space.path);
  return `${space.id}/dir:${folder.startsWith(inside) ? folder.slice(inside.length) : folder}`;
}

function withSlash(path: string): string {
  return path.endsWith("/") ? path : `${path}/`;
}
