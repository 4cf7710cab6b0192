/** What the Shared memory dialog and the reviewer ask of the notes. Each rejects with a sentence for the user. */
import type { ProjectMemory } from "../../common/contract/records/project.ts";
import { type Fields, textOf } from "../../common/rules/loose-json.ts";
import { type Kind, typedLesson } from "./store/lesson.ts";
import { followNotes } from "./store/lessons.ts";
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

/**
 * Lines are added and removed by name, so that one which somebody else added meanwhile stays. The lessons change first:
 * notes that agents are not told would look saved, and the next try would find nothing left to add.
 */
export async function writeNotes(
  repoPath: string,
  { branch, updates, removed }: Edit,
  now: number,
): Promise<void> {
  const place = await memoryOf(repoPath);
  const edited = (list: keyof typeof LIST_KINDS, stored: string[]) => {
    const gone = uniqueList(removed[list]);
    return uniqueList([...stored.filter((line) => !gone.includes(line)), ...uniqueList(updates[list])]);
  };
  const withTyped = (stored: string[] = [], changes: LineChange[]) =>
    uniqueList([...stored, ...changes.flatMap(({ added }) => added)]).filter(
      (line) => !changes.some(({ gone }) => gone.includes(line)),
    );
  const changeOf = (list: keyof typeof LIST_KINDS, stored: string[]): LineChange => ({
    kind: LIST_KINDS[list],
    gone: uniqueList(removed[list]),
    added: edited(list, stored).filter((line) => !stored.includes(line)),
  });

  if (branch) {
    const changes = [changeOf("deadEnds", getBranchMemory(place, branch).deadEnds)];
    await followInLessons(place, changes, now);
    await updateBranchMemory(place, branch, now, ({ goal, deadEnds, typed }) => ({
      goal: textOf(updates.goal ?? goal).trim(),
      deadEnds: edited("deadEnds", deadEnds),
      typed: withTyped(typed, changes),
    }));
    return;
  }
  const before = getGlobalMemory(place);
  const lists = ["rules", "conventions", "traps"] as const;
  const changes = lists.map((list) => changeOf(list, before[list]));
  await followInLessons(place, changes, now);
  await updateGlobalMemory(place, now, ({ rules, conventions, traps, typed }) => ({
    rules: edited("rules", rules),
    conventions: edited("conventions", conventions),
    traps: edited("traps", traps),
    typed: withTyped(typed, changes),
  }));
}

export async function graduateBranch(repoPath: string, branch: string, now: number): Promise<void> {
  const place = await memoryOf(repoPath);
  const { goal, branch: slug } = getBranchMemory(place, branch);
  if (goal) {
    const decision = `Landed on branch ${slug}: ${goal}`;
    await followInLessons(place, [{ kind: "decision", gone: [], added: [decision] }], now);
    await updateGlobalMemory(place, now, ({ graduatedDecisions }) => ({
      graduatedDecisions: uniqueList([...graduatedDecisions, decision]),
    }));
  }
  await updateBranchMemory(place, branch, now, () => ({ archived: true, archivedAt: now }));
}

interface LineChange {
  kind: Kind;
  added: string[];
  gone: string[];
}

/** Agents search lessons and not these lists, so a line that the user types is a lesson for as long as it stands. */
async function followInLessons(place: MemoryPlace, changes: LineChange[], now: number): Promise<void> {
  const lessons = (of: "added" | "gone") =>
    changes.flatMap(({ kind, [of]: lines }) => lines.flatMap((text) => typedLesson(kind, text) ?? []));
  const [deleted, typed] = [lessons("gone").map(({ text }) => text), lessons("added")];
  if (deleted.length + typed.length > 0 && !(await followNotes(place, { deleted, typed }, now)))
    throw new Error("The memory can't be written, so nothing was saved. Check that the disk has room.");
}
