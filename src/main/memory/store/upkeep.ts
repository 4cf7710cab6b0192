/**
 * Keeps the lessons in force few and true: those about vanished files are doubted until the files are back, and unused
 * ones are archived. So are those that nobody has confirmed since they were doubted.
 */
import { existsSync } from "node:fs";
import { isAbsolute, join, relative } from "node:path";
import { isInside, realFolder } from "../../projects/index.ts";
import type { MemoryEntry } from "./lesson.ts";
import {
  confirmRow,
  getMeta,
  lessonsDb,
  putOffUse,
  selectEntries,
  setMeta,
  setRowStatus,
} from "./lessons-table.ts";
import type { MemoryPlace } from "./place.ts";

const FILES_GONE = "files no longer exist";
export const ACTIVE_CAP = 150;
const DAY_MS = 24 * 60 * 60 * 1000;
const AGE_OUT_MS = 30 * DAY_MS;
const LONG_BREAK_MS = 7 * DAY_MS;

/** A lesson's file may lie in any of the project's `worktrees`. */
export async function upkeep(place: MemoryPlace, worktrees: string[], now: number): Promise<void> {
  const folders = [place.repoPath, ...worktrees];
  const roots = [...new Set([...folders, ...(await Promise.all(folders.map(realFolder)))])].filter(Boolean);
  const isGone = (file: string) => !/[*?]/.test(file) && !fileExists(file, roots);

  return lessonsDb.change(place, undefined, (db) => {
    // What a break lasts beyond a week doesn't count. Otherwise whoever comes back would find all lessons gone.
    const uncounted = now - Number(getMeta(db, "upkeep_at") ?? now) - LONG_BREAK_MS;
    if (uncounted > 0) putOffUse(db, uncounted, now);
    const isOld = (...needed: number[]) => now - Math.max(...needed) > AGE_OUT_MS;
    // Files that went with their branch may come back with it, and that confirms the lesson.
    for (const entry of selectEntries(db, "status = 'needs_check'"))
      if (entry.statusNote.startsWith(FILES_GONE) && !entry.files.every(isGone))
        confirmRow(db, entry.id, now);
      else if (mayGo(entry) && isOld(lastNeeded(entry), entry.updatedAt))
        setRowStatus(db, entry.id, "archived", "doubted for 30 days", now);

    const staying: MemoryEntry[] = [];
    for (const entry of selectEntries(db, "status = 'active' ORDER BY rowid DESC")) {
      const { id, files, createdAt } = entry;
      if (files.length > 0 && files.every(isGone))
        setRowStatus(db, id, "needs_check", `${FILES_GONE}: ${files.join(", ")}`, now);
      else if (mayGo(entry) && isOld(lastNeeded(entry), createdAt))
        setRowStatus(db, id, "archived", "not used or confirmed in 30 days", now);
      else staying.push(entry);
    }
    const surplus = staying
      .filter(mayGo)
      .sort((a, b) => weight(a) - weight(b) || lastNeeded(a) - lastNeeded(b))
      .slice(0, Math.max(0, staying.length - ACTIVE_CAP));
    for (const { id } of surplus) setRowStatus(db, id, "archived", `over the ${ACTIVE_CAP}-entry cap`, now);
    setMeta(db, "upkeep_at", String(now));
  });
}

/** The dialog goes on showing a line that the user typed, so it must stay in force. */
const mayGo = ({ pinned, source }: MemoryEntry) => !pinned && source !== "user";
const weight = ({ uses, confirmations }: MemoryEntry) => uses + confirmations;
const lastNeeded = ({ usedAt, confirmedAt }: MemoryEntry) => Math.max(usedAt, confirmedAt);

function fileExists(file: string, roots: string[]): boolean {
  if (isAbsolute(file))
    return (
      existsSync(file) ||
      roots.some((root) => isInside(file, root) && fileExists(relative(root, file), roots))
    );
  const parts = file.split(/[/\\]/).filter(Boolean);
  // A file that was made in a worktree is also looked for where a merge has put it.
  const merged = parts[0] === ".worktrees" && parts.length > 2 ? [parts.slice(2)] : [];
  return [parts, ...merged].some((path) => roots.some((root) => existsSync(join(root, ...path))));
}
