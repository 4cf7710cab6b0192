/** A project's bookmarks in the page's store. Every failure is thrown as a sentence for the user. */
import { fieldsOf, parseJson } from "../../../../../common/rules/loose-json.ts";
import { readStored, writeStoredJson } from "../../../../shared/page-store.ts";

export const PREFIX = "tamsel_project_bookmarks_v1:";
export const MOST_NAME_CHARS = 200;
const MOST_BOOKMARKS = 1000;

export interface Bookmark {
  name: string;
  url: string;
}

/** The form in which an address is kept and compared. Empty for one that is no web page's, or that holds a sign-in. */
export function webUrl(text: unknown): string {
  const url = typeof text === "string" ? URL.parse(text) : null;
  return url && /^https?:$/.test(url.protocol) && !url.username && !url.password ? url.href : "";
}

/** A list that can't be read is never written over. */
export function readBookmarks(projectId: string): Bookmark[] {
  const rows = parseJson(readStored(keyOf(projectId)) ?? "[]");
  if (!Array.isArray(rows) || !rows.every(isBookmark)) throw new Error("Saved bookmarks could not be read.");
  return rows.map(({ name, url }) => ({ name, url: webUrl(url) }));
}

/** An address that is listed already is renamed. */
export function saveBookmark(projectId: string, given: Bookmark): void {
  const bookmark = { name: given.name.trim().slice(0, MOST_NAME_CHARS), url: webUrl(given.url) };
  if (!isBookmark(bookmark)) throw new Error("Enter a name and a valid website address.");
  const list = readBookmarks(projectId);
  const at = list.findIndex(({ url }) => url === bookmark.url);
  if (at < 0 && list.length >= MOST_BOOKMARKS)
    throw new Error("This project has 1,000 bookmarks. Remove one before saving another.");
  write(projectId, at < 0 ? [...list, bookmark] : list.with(at, bookmark));
}

export function removeBookmark(projectId: string, address: string): void {
  write(
    projectId,
    readBookmarks(projectId).filter(({ url }) => url !== webUrl(address)),
  );
}

function isBookmark(row: unknown): row is Bookmark {
  const { name, url } = fieldsOf(row);
  return typeof name === "string" && name.trim() !== "" && webUrl(url) !== "";
}

function write(projectId: string, list: Bookmark[]): void {
  if (!writeStoredJson(keyOf(projectId), list)) throw new Error("There is no room to store it.");
}

function keyOf(projectId: string): string {
  if (!projectId) throw new Error("Choose a project first.");
  return PREFIX + encodeURIComponent(projectId);
}
