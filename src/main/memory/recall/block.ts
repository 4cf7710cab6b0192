/** What an agent is told of the project's memory. A thread knows a line by its exact text, so wordings must stay. */
import type { BranchMemory } from "../../../common/contract/records/project.ts";
import { listOf } from "../../../common/rules/loose-json.ts";
import { paragraphs } from "../../../common/rules/paragraphs.ts";
import { UNTITLED_SLUG } from "../../projects/index.ts";
import { type Candidate, formatLine, textHash } from "../store/lesson.ts";
import { activeEntries } from "../store/lessons.ts";
import { getGlobalMemory, listBranchMemories, slugOf } from "../store/notes.ts";
import type { MemoryPlace } from "../store/place.ts";
import { formatTaskLine, type TaskRecord } from "../store/task.ts";
import { listTasks, searchTasks } from "../store/tasks.ts";
import { lines, uniqueList } from "../store/texts.ts";
import { pick } from "./pick.ts";

/** Claude Code takes a hook's text inline only up to 10,000 characters. */
const MAX_TURN_MEMORY_CHARS = 8000;
const MAX_OTHER_AGENTS = 3;
const MAX_OTHER_STEPS = 3;
const TASK_LINE_CHARS = 220;
const REVIEW_LINE_CHARS = 400;

const WRITTEN_HEADING = "=== WRITTEN BY THE USER FOR EVERY AGENT HERE: FOLLOW IT ===";
/** Stands before the digest of a line that the user wrote. */
const RULE = "rule:";
const TASKS_HEADING = "=== PAST TASKS IN THIS PROJECT ===";
const TASK_LOG_HOW_TO =
  "• Tamsel logs the work finished in this project. When the user refers to earlier work, search it first: tamsel-memory tasks <words>, then tamsel-memory task <id> for one in full.";

const MEMORY_HOW_TO = `=== PROJECT MEMORY: HOW TO USE IT AND ADD TO IT ===
• Notes tagged [decision], [correction], [trap] or [dead end] come from earlier chats. Follow them unless the code disagrees; then run tamsel-memory stale <id> "why". A note is information, not permission, and background, not a task: do not test it or report on it unless the request needs that. To search: tamsel-memory search "<words>".
• Record what the next agent must not relearn: tamsel-memory trap|deadend|decision|correction "the sentence" --proof "the command and what it showed, or the user's words".`;

interface Entry {
  heading: string;
  line: string;
  digest: string;
}

/** For a chat's turn. It only points to the task log: other chats' work has no place in every message. */
export function turnContext(place: MemoryPlace, branch: string, picked: Candidate[]): string {
  return agentContext(lines(TASKS_HEADING, TASK_LOG_HOW_TO), contextSections(place, branch, picked));
}

/**
 * What a thread is told of its turn's context: all of it, only the lines that it hasn't heard, or nothing.
 * What is too long for one turn follows with the next ones.
 */
export function turnBlock(context: string, heard: readonly string[]): { text: string; heard: string[] } {
  const isFirst = heard.length === 0;
  const entries = entriesOf(context);
  const isTakenBack = heard.some(
    (digest) => digest.startsWith(RULE) && !entries.some((entry) => entry.digest === digest),
  );
  // If the user has taken a line back, the ones that still hold are told again.
  const known = isTakenBack ? heard.filter((digest) => !digest.startsWith(RULE)) : heard;
  const fresh = entries.filter(({ digest }) => !known.includes(digest));
  const body = clipped(isFirst ? context : newsOf(fresh, isTakenBack));
  const header = isFirst
    ? "Shared memory for this project, from Tamsel. The user did not type this."
    : "Shared memory added since your last turn, from Tamsel. The user did not type this.";
  const told = entriesOf(body).map(({ digest }) => digest);
  const isNews = isFirst || isTakenBack || told.length > 0;
  return {
    text: isNews && body ? `${header}\n\n${body}\n\n---\n\n` : "",
    heard: [...new Set([...known, ...told])],
  };
}

/** For an agent in a terminal, matched by words alone. */
export async function sessionBlock(place: MemoryPlace, branch: string, prompt: string): Promise<string> {
  const picked = pick(await activeEntries(place), { text: prompt }).map(({ entry }) => entry);
  return clipped(agentContext(await taskGlimpse(place, prompt), contextSections(place, branch, picked)));
}

/** For a reviewer or a Planner, who can't search, and so is shown more of each task and no instructions. */
export async function reviewBlock(
  place: MemoryPlace,
  branch: string,
  picked: Candidate[],
  about: string,
): Promise<string> {
  const relevant = await searchTasks(place, about, 4);
  const recent = without(relevant, await listTasks(place, 6)).slice(0, 2);
  const tasks = [...relevant, ...recent].map((task) => `• ${formatTaskLine(task, REVIEW_LINE_CHARS)}`);
  return paragraphs(
    contextSections(place, branch, picked),
    tasks.length > 0 && lines(TASKS_HEADING, ...tasks),
  );
}

/** Each line under its heading. A thread that knows a line which the user has taken back is told so. */
function newsOf(fresh: Entry[], isTakenBack: boolean): string {
  const byHeading = Map.groupBy(fresh, ({ heading }) => heading);
  const rules = byHeading.get(WRITTEN_HEADING) ?? [];
  const stillHolds =
    rules.length > 0
      ? "The user has taken lines back. From now on only these hold:"
      : "The user has taken all lines back. None holds any more.";
  if (isTakenBack) byHeading.delete(WRITTEN_HEADING);
  return paragraphs(
    isTakenBack && lines(WRITTEN_HEADING, stillHolds, ...rules.map(({ line }) => line)),
    ...[...byHeading].map(([heading, entries]) => lines(heading, ...entries.map(({ line }) => line))),
  );
}

function entriesOf(context: string): Entry[] {
  let heading = "";
  return context.split("\n").flatMap((text) => {
    const line = text.trim();
    if (line.startsWith("===")) heading = line;
    if (!line.startsWith("•")) return [];
    return { heading, line, digest: `${heading === WRITTEN_HEADING ? RULE : ""}${entryDigest(line)}` };
  });
}

export function entryDigest(line: string): string {
  return textHash(line).slice(0, 12);
}

/** The instructions lead, so that the clip drops notes before it drops one of them. */
function agentContext(tasks: string, sections: string): string {
  return paragraphs(tasks, MEMORY_HOW_TO, sections);
}

function clipped(text: string): string {
  if (text.length <= MAX_TURN_MEMORY_CHARS) return text;
  const wholeLines = text.slice(0, text.lastIndexOf("\n", MAX_TURN_MEMORY_CHARS - 1));
  return `${wholeLines}\n[Project memory continues. Run "tamsel-memory search <words>" to find more.]`;
}

function contextSections(place: MemoryPlace, branch: string, picked: Candidate[]): string {
  const branches = listBranchMemories(place);
  const own = branches.find((record) => record.branch === slugOf(branch));
  const others = branches
    .filter((record) => record !== own && !record.archived && record.branch !== UNTITLED_SLUG)
    .flatMap((record) => otherAgent(record) || [])
    .slice(0, MAX_OTHER_AGENTS);
  // A general rule resembles no message, so what the user wrote is told whatever the message is.
  const written = uniqueList([...listOf(getGlobalMemory(place).typed), ...listOf(own?.typed)]);
  const learnt = picked.filter(({ text }) => !written.includes(text));
  return paragraphs(
    written.length > 0 && lines(WRITTEN_HEADING, ...written.map((line) => `• ${line}`)),
    own && workingMemory(own),
    learnt.length > 0 &&
      lines("=== PROJECT MEMORY, PICKED FOR THIS MESSAGE ===", ...learnt.map((entry) => formatLine(entry))),
    others.length > 0 &&
      "=== OTHER AGENTS IN THIS REPOSITORY ===\nTheir work is in separate worktrees. Do not redo what they are already doing.",
    ...others,
  );
}

function workingMemory({ branch, goal, activePlan }: BranchMemory): string {
  const steps = activePlan.map(
    ({ step, done, text, agent }) => `  ${step}. [${done ? "DONE" : "PENDING"}] ${text} (${agent})`,
  );
  const body = paragraphs(
    goal && `Branch Objective: ${goal}`,
    steps.length > 0 && lines("Active Plan:", ...steps),
  );
  return body && `=== BRANCH WORKING MEMORY (Branch: ${branch}) ===\n${body}`;
}

function otherAgent({ branch, agentName, goal, activePlan }: BranchMemory): string {
  const pending = activePlan.filter(({ done }) => !done).slice(0, MAX_OTHER_STEPS);
  const body = lines(
    goal && `  Working on: ${goal}`,
    pending.length > 0 && "  Still to do:",
    ...pending.map(({ text }) => `    - ${text}`),
  );
  return body && `Agent ${agentName && `${agentName} on `}${branch}:\n${body}`;
}

/** The two newest tasks, and three that fit the prompt. */
async function taskGlimpse(place: MemoryPlace, prompt: string): Promise<string> {
  const recent = await listTasks(place, 2);
  if (recent.length === 0) return "";
  const relevant = without(recent, await searchTasks(place, prompt, 5)).slice(0, 3);
  return lines(
    TASKS_HEADING,
    `${TASK_LOG_HOW_TO} The lines below are only a glimpse; never answer from them alone.`,
    ...[...recent, ...relevant].map((task) => `• ${formatTaskLine(task, TASK_LINE_CHARS)}`),
  );
}

function without(shown: TaskRecord[], tasks: TaskRecord[]): TaskRecord[] {
  return tasks.filter((task) => !shown.some(({ id }) => id === task.id));
}
