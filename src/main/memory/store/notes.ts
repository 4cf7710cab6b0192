/** The JSON notes beside the databases: one file for the project, and one for each branch with its goal and plan. */
import { readdirSync } from "node:fs";
import type { BranchMemory, GlobalMemory } from "../../../common/contract/records/project.ts";
import { type Fields, isFields, numberOf, recordsOf, textOf } from "../../../common/rules/loose-json.ts";
import { sanitizeSlug } from "../../../common/rules/projects/branch-slug.ts";
import { readJsonFile, refusalIn, setAside, writeWhole } from "../../base/files/whole-file.ts";
import { FOLDER_LOCK, transact } from "./database.ts";
import { fileIn, type MemoryPlace } from "./place.ts";
import { uniqueList } from "./texts.ts";

const MAX_FOLDER_DEPTH = 6;

export const GLOBAL_FILE = ["global.json"];

export function getGlobalMemory(place: MemoryPlace): GlobalMemory {
  const stored = readNote(place, GLOBAL_FILE);
  return {
    repoPath: place.repoPath,
    retired: [],
    ...stored,
    rules: uniqueList(stored.rules),
    conventions: uniqueList(stored.conventions),
    traps: uniqueList(stored.traps),
    graduatedDecisions: uniqueList(stored.graduatedDecisions),
    updatedAt: numberOf(stored.updatedAt),
  };
}

export function getBranchMemory(place: MemoryPlace, branch: string): BranchMemory {
  const stored = readNote(place, branchFile(branch));
  return {
    retired: [],
    ...stored,
    branch: slugOf(branch),
    goal: textOf(stored.goal),
    agentName: textOf(stored.agentName),
    activePlan: recordsOf(stored.activePlan).map(({ text, done, agent }, at) => ({
      step: at + 1,
      text: textOf(text),
      done: done === true,
      agent: textOf(agent) || "agent",
    })),
    peerReviewFindings: recordsOf(stored.peerReviewFindings) as BranchMemory["peerReviewFindings"],
    deadEnds: uniqueList(stored.deadEnds),
    filesTouched: uniqueList(stored.filesTouched),
    facts: recordsOf(stored.facts) as BranchMemory["facts"],
    seq: numberOf(stored.seq),
    updatedAt: numberOf(stored.updatedAt),
  };
}

/** The one that was written last comes first. */
export function listBranchMemories(place: MemoryPlace): BranchMemory[] {
  return [
    ...new Set(
      branchFiles(place).map((file) =>
        slugOf(
          file
            .slice(1)
            .join("/")
            .replace(/\.json$/, ""),
        ),
      ),
    ),
  ]
    .filter(Boolean)
    .map((slug) => getBranchMemory(place, slug))
    .sort((a, b) => b.updatedAt - a.updatedAt);
}

/** `change` is given the note as it is under the lock. Rejects when it throws, or when the note can't be written. */
export function updateGlobalMemory(
  place: MemoryPlace,
  now: number,
  change: (stored: GlobalMemory) => Partial<GlobalMemory>,
): Promise<void> {
  return rewrite(place, GLOBAL_FILE, () => {
    const stored = getGlobalMemory(place);
    return { ...stored, ...change(stored), updatedAt: now };
  });
}

export function updateBranchMemory(
  place: MemoryPlace,
  branch: string,
  now: number,
  change: (stored: BranchMemory) => Partial<BranchMemory>,
): Promise<void> {
  return rewrite(place, branchFile(branch), () => {
    const stored = getBranchMemory(place, branch);
    return { ...stored, ...change(stored), seq: stored.seq + 1, updatedAt: now };
  });
}

/** A note as it is stored. Empty if it is missing or can't be read. */
export function readNote(place: MemoryPlace, segments: string[]): Fields {
  const file = readJsonFile(fileIn(place, ...segments));
  return file.state === "read" && isFields(file.value) ? file.value : {};
}

/**
 * The files of all branches, each as the segments of its path. Their order is always the same, and links are
 * left out.
 */
export function branchFiles(place: MemoryPlace, folder = ["branches"]): string[][] {
  try {
    const entries = readdirSync(fileIn(place, ...folder), { withFileTypes: true });
    return entries
      .sort((a, b) => (a.name < b.name ? -1 : 1))
      .flatMap((entry) => {
        const path = [...folder, entry.name];
        if (entry.isFile()) return entry.name.endsWith(".json") ? [path] : [];
        const isEntered =
          entry.isDirectory() && !entry.name.endsWith(".lock") && folder.length <= MAX_FOLDER_DEPTH;
        return isEntered ? branchFiles(place, path) : [];
      });
  } catch {
    return [];
  }
}

function rewrite(place: MemoryPlace, segments: string[], next: () => object): Promise<void> {
  return transact(place, FOLDER_LOCK, () => {
    const file = fileIn(place, ...segments);
    const note = next();
    const old = readJsonFile(file);
    const refusal = refusalIn(old);
    if (refusal) throw refusal;
    if (old.state === "damaged" || (old.state === "read" && !isFields(old.value))) setAside(file);
    writeWhole(file, JSON.stringify(note, null, 2), { within: place.repoPath });
  });
}

/** A branch's name as a path, which can't lead out of the folder. */
export function slugOf(branch: string): string {
  return sanitizeSlug(branch)
    .split("/")
    .filter((part) => !["", ".", ".."].includes(part))
    .join("/");
}

/** The path of a branch's file. Throws for a name without a letter or digit, which leaves no slug. */
function branchFile(branch: string): string[] {
  const slug = slugOf(branch);
  if (!slug) throw new Error("Branch slug must be a non-empty string");
  return ["branches", ...`${slug}.json`.split("/")];
}
