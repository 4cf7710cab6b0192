/** What the Shared memory dialog and the reviewer ask of the notes. Each rejects with a sentence for the user. */
import type { ProjectMemory, RetiredNote } from "../../common/contract/records/project.ts";
import { type Fields, textOf } from "../../common/rules/loose-json.ts";
import { isNearDuplicate } from "./recall/words.ts";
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
  graduatedDecisions: "decision",
  deadEnds: "deadend",
} as const;
const PROJECT_LISTS = ["rules", "conventions", "traps", "graduatedDecisions"] as const;
const RETIRE_OVERLAP = 0.8;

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
 * Lines are added and removed one by one, so that a line which somebody else has just added stays. The
 * lessons change before the notes. In the other order, a failure in between would leave lines that look saved
 * and that agents are never told, because the next try would find nothing to add.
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
  const changes = PROJECT_LISTS.map((list) => changeOf(list, before[list]));
  await followInLessons(place, changes, now);
  await updateGlobalMemory(place, now, ({ rules, conventions, traps, graduatedDecisions, typed }) => ({
    rules: edited("rules", rules),
    conventions: edited("conventions", conventions),
    traps: edited("traps", traps),
    graduatedDecisions: edited("graduatedDecisions", graduatedDecisions),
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

type Standing = Omit<RetiredNote, "at">;

/** The project's lines, and behind them the dead ends of a branch. */
export function standingNotes(place: MemoryPlace, branch = ""): Standing[] {
  const global = getGlobalMemory(place);
  const deadEnds = branch ? getBranchMemory(place, branch).deadEnds : [];
  return [
    ...PROJECT_LISTS.flatMap((kind) => global[kind].map((text) => ({ kind, text }))),
    ...deadEnds.map((text) => ({ kind: "deadEnds" as const, text })),
  ];
}

export function retiredNotes(place: MemoryPlace, branch = ""): string[] {
  const ofBranch = branch ? getBranchMemory(place, branch).retired : [];
  return [...getGlobalMemory(place).retired, ...ofBranch].map(({ text }) => text);
}

/** Takes what was shown to be untrue out of the lists, however it is worded there, and notes that it once stood in them. */
export async function retireNotes(
  repoPath: string,
  branch: string,
  untrue: string[],
  now: number,
): Promise<RetiredNote[]> {
  const place = await memoryOf(repoPath);
  const wanted = uniqueList(untrue);
  const gone = standingNotes(place, branch)
    .filter(({ text }) => isNearDuplicate(text, wanted, RETIRE_OVERLAP))
    .map((note) => ({ ...note, at: now }));
  const lines = gone.map(({ text }) => text);
  const removed = Object.fromEntries(Object.keys(LIST_KINDS).map((kind) => [kind, lines]));
  const inBranch = gone.filter(({ kind }) => kind === "deadEnds");
  const inProject = gone.filter(({ kind }) => kind !== "deadEnds");
  if (inProject.length > 0) {
    await writeNotes(repoPath, { branch: "", updates: {}, removed }, now);
    await updateGlobalMemory(place, now, ({ retired }) => ({ retired: [...retired, ...inProject] }));
  }
  if (inBranch.length > 0) {
    await writeNotes(repoPath, { branch, updates: {}, removed }, now);
    await updateBranchMemory(place, branch, now, ({ retired }) => ({ retired: [...retired, ...inBranch] }));
  }
  return gone;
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
