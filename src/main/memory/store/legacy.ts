/** Brings the lessons of the JSON notes into the database once, as old and unchecked. The notes are not changed. */
import { copyFileSync, existsSync } from "node:fs";
import { dirname } from "node:path";
import { fieldsOf, listOf, numberOf, textOf } from "../../../common/rules/loose-json.ts";
import { makeFolderWithin } from "../../base/files/whole-file.ts";
import { type Kind, normalizeEntry, normalizeKind, typedLesson } from "./lesson.ts";
import { hasMeta, insertRow, lessonsDb, selectEntries, setMeta } from "./lessons-table.ts";
import { branchFiles, GLOBAL_FILE, readNote } from "./notes.ts";
import { fileIn, type MemoryPlace } from "./place.ts";
import { utcDate } from "./texts.ts";

const IMPORTED = "legacy_imported";

const GLOBAL_LISTS: { list: string; letter: string; kind: Kind }[] = [
  { list: "rules", letter: "R", kind: "decision" },
  { list: "conventions", letter: "C", kind: "decision" },
  { list: "traps", letter: "T", kind: "trap" },
  { list: "graduatedDecisions", letter: "G", kind: "decision" },
];

export interface OldEntry {
  kind: Kind;
  text: string;
  /** Its list's letter and its place there, such as "R3". */
  ref: string;
  /** Only facts have one. */
  createdAt?: number;
  /** Whether the user typed it in the dialog. */
  isTyped?: boolean;
}

export function readLegacyEntries(place: MemoryPlace): OldEntry[] {
  const global = readNote(place, GLOBAL_FILE);
  const entries: OldEntry[] = GLOBAL_LISTS.flatMap(({ list, letter, kind }) =>
    listOf(global[list]).map((text, at) => ({
      kind,
      text: textOf(text),
      ref: `${letter}${at + 1}`,
      isTyped: listOf(global.typed).includes(text),
    })),
  );
  let facts = 0;
  let deadEnds = 0;
  for (const branch of branchFiles(place).map((file) => readNote(place, file))) {
    for (const { category, content, createdAt } of listOf(branch.facts).map(fieldsOf)) {
      const kind = normalizeKind(category) ?? "decision";
      entries.push({ kind, text: textOf(content), ref: `F${++facts}`, createdAt: numberOf(createdAt) });
    }
    for (const text of listOf(branch.deadEnds)) {
      const isTyped = listOf(branch.typed).includes(text);
      entries.push({ kind: "deadend", text: textOf(text), ref: `D${++deadEnds}`, isTyped });
    }
  }
  return entries;
}

/** Answers how many were imported. Nothing is imported without a copy of the notes, nor twice. */
export async function importLegacy(place: MemoryPlace, now: number): Promise<number> {
  if (await lessonsDb.read(place, false, (db) => hasMeta(db, IMPORTED))) return 0;
  const old = readLegacyEntries(place);
  if (old.length === 0) return 0;

  return lessonsDb.add(place, 0, (db) => {
    if (hasMeta(db, IMPORTED)) return 0;
    backUp(place, utcDate(now));
    // What the user typed into the notes is a lesson already.
    const typed = new Set(selectEntries(db, "source = 'user'").map(({ text }) => text));
    const ids = old.flatMap((entry) => {
      const lesson = entry.isTyped ? typedLesson(entry.kind, entry.text) : normalizeEntry(entry);
      if (!lesson || typed.has(lesson.text)) return [];
      // The user typed this line, but its lesson was lost with a damaged database.
      if (entry.isTyped) return insertRow(db, lesson, { source: "user", now });
      return insertRow(db, lesson, { source: "legacy", now }, entry.ref);
    });
    setMeta(db, IMPORTED, utcDate(now));
    return ids.length;
  });
}

function backUp(place: MemoryPlace, date: string): void {
  for (const file of [GLOBAL_FILE, ...branchFiles(place)]) {
    const [original, copy] = [fileIn(place, ...file), fileIn(place, "archive", date, ...file)];
    if (!existsSync(original)) continue;
    makeFolderWithin(place.repoPath, dirname(copy));
    copyFileSync(original, copy);
  }
}
