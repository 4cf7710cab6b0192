/** What the Shared memory dialog and the reviewer ask of the notes. Each rejects with a sentence for the user. */
import type { ProjectMemory } from "../contract/records/project.ts";
import { type Fields, textOf } from "../rules/loose-json.ts";
import { type Kind, normalizeEntry } from "./store/lesson.ts";
import { addEntry, listEntries, setStatus } from "./store/lessons.ts";
import {
  getBranchMemory,
  getGlobalMemory,
  listBranchMemories,
  updateBranchMemory,
  updateGlobalMemory,
} from "./store/notes.ts";
import { type MemoryPlace, memoryOf } from "./store/place.ts";
import { uniqueList } from "./store/texts.ts";

const LIST_KINDS = {
  rules: "decision",
  conventions: "decision",
  traps: "trap",
  deadEnds: "deadend",
} as const;

export interface Edit {
  /** Empty for the project's own notes. */
  branch: string;
  updates: Fields;
  removed: Fields;
}

export async function readNotes(repoPath: string): Promise<ProjectMemory> {
  const place = await memoryOf(repoPath);
  return { global: getGlobalMemory(place), branches: listBranchMemories(place) };
}

export async function branchGoal(repoPath: string, branch: string): Promise<string> {
  return branch && getBranchMemory(await memoryOf(repoPath), branch).goal;
}

/** Lines are added and removed by name, so that one which somebody else added meanwhile stays. */
export async function writeNotes(
  repoPath: string,
  { branch, updates, removed }: Edit,
  now: number,
): Promise<void> {
  const place = await memoryOf(repoPath);
  const changes: LineChange[] = [];
  function edited(list: keyof typeof LIST_KINDS, stored: string[]): string[] {
    const gone = uniqueList(removed[list]);
    const next = uniqueList([...stored.filter((line) => !gone.includes(line)), ...uniqueList(updates[list])]);
    changes.push({ kind: LIST_KINDS[list], gone, added: next.filter((line) => !stored.includes(line)) });
    return next;
  }

  if (branch)
    await updateBranchMemory(place, branch, now, ({ goal, deadEnds }) => ({
      goal: textOf(updates.goal ?? goal).trim(),
      deadEnds: edited("deadEnds", deadEnds),
    }));
  else
    await updateGlobalMemory(place, now, ({ rules, conventions, traps }) => ({
      rules: edited("rules", rules),
      conventions: edited("conventions", conventions),
      traps: edited("traps", traps),
    }));
  await followInLessons(place, changes, now);
}

export async function graduateBranch(repoPath: string, branch: string, now: number): Promise<void> {
  const place = await memoryOf(repoPath);
  const { goal, branch: slug } = getBranchMemory(place, branch);
  if (goal)
    await updateGlobalMemory(place, now, ({ graduatedDecisions }) => ({
      graduatedDecisions: uniqueList([...graduatedDecisions, `Landed on branch ${slug}: ${goal}`]),
    }));
  await updateBranchMemory(place, branch, now, () => ({ archived: true, archivedAt: now }));
}

interface LineChange {
  kind: Kind;
  added: string[];
  gone: string[];
}

/** Agents are told lessons and not these lists, so a line that the user types is a lesson for as long as it stands. */
async function followInLessons(place: MemoryPlace, changes: LineChange[], now: number): Promise<void> {
  const gone = changes.flatMap(({ kind, gone }) => gone.map((text) => normalizeEntry({ kind, text })?.text));
  for (const { id, text } of await listEntries(place, ["active", "needs_check", "legacy"], 100_000))
    if (gone.includes(text)) await setStatus(place, id, "archived", "removed by the user", now);

  const proof = "The user wrote it in Shared memory.";
  for (const lesson of changes.flatMap(({ kind, added }) =>
    added.map((text) => normalizeEntry({ kind, text, proof })),
  ))
    if (lesson && !(await addEntry(place, lesson, { source: "user", now })))
      throw new Error(
        "Your notes are saved, but the memory database can't be written, so agents won't be told them.",
      );
}
