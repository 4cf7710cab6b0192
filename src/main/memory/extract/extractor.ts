/**
 * The memory pass of one conversation. Once enough work has gathered, one short model run reads it and proposes
 * lessons and tasks. Nothing of it is shown, and a failure costs only the pass.
 */
import { existsSync } from "node:fs";
import { basename, join, relative, resolve } from "node:path";
import { fieldsOf, numberOf } from "../../../common/rules/loose-json.ts";
import type { Redactor } from "../../../common/rules/redactor.ts";
import { withoutTokens } from "../../../common/rules/reports/scrubbing.ts";
import { mayLookUp } from "../../base/files/network-paths.ts";
import { readJsonFile, writeWhole } from "../../base/files/whole-file.ts";
import type { Host } from "../../base/host.ts";
import type { WorkStep } from "../../chats/index.ts";
import { isInside } from "../../projects/index.ts";
import { countWords } from "../recall/words.ts";
import type { Candidate } from "../store/lesson.ts";
import { fileIn, type MemoryPlace, memoryOf } from "../store/place.ts";
import type { TaskSource } from "../store/task.ts";
import { listTasks, recordTasks } from "../store/tasks.ts";
import { uniqueList } from "../store/texts.ts";
import { fileLesson, jsonIn, provenLessons, tasksIn } from "./answer.ts";
import { extractionPrompt } from "./prompt.ts";
import { renderTurns } from "./transcript.ts";

export const EXTRACT_TIMEOUT_MS = 90_000;
const MAX_STATE_FILES = 80;
const RECENT_TASKS_SHOWN = 5;

export interface Conversation {
  repoPath: string;
  /** Names the file of its counts. */
  key: string;
  /** Asked when it is needed, because a chat may be named or moved while a pass runs. Null once it is gone. */
  facts(): { source: TaskSource; cwd: string; redact: Redactor } | null;
  /** The last so many steps. They are asked for when a pass begins: most conversations never have one. */
  lastSteps(count: number): WorkStep[];
  runModel(prompt: string): Promise<{ ok: boolean; texts: string[] }>;
  /** The stored lessons that the conversation might repeat or overturn. */
  neighbours(place: MemoryPlace, text: string): Promise<Candidate[]>;
}

type State = ReturnType<typeof stateOf>;

export class MemoryExtractor {
  readonly #host: Pick<Host, "clock" | "home">;
  readonly #conversation: Conversation;
  /** What the pass that runs has been given. */
  #given: WorkStep[] = [];
  #last: Promise<unknown> = Promise.resolve();

  constructor(host: Pick<Host, "clock" | "home">, conversation: Conversation) {
    this.#host = host;
    this.#conversation = conversation;
  }

  /** Steps that come during a pass are counted after it. Answers whether a pass was filed. */
  onTurnEnd(steps: WorkStep[]): Promise<boolean> {
    const turn = this.#last.then(() => steps.length > 0 && this.#count(steps)).catch(() => false);
    this.#last = turn;
    return turn;
  }

  /** Nothing is learnt from what the user has taken back. */
  forget(taken: WorkStep[]): void {
    const texts = new Set(taken.map(({ text }) => text));
    this.#given = this.#given.filter(({ text }) => !text || !texts.has(text));
  }

  async #count(steps: WorkStep[]): Promise<boolean> {
    const { repoPath, key, facts } = this.#conversation;
    const place = await memoryOf(repoPath);
    const now = facts();
    if (!now) return false;
    const file = fileIn(place, "extract", `${key.replaceAll(/[^\w.-]/g, "-")}.json`);
    const stored = readJsonFile(file);
    const state = stateOf(stored.state === "read" && stored.value);
    for (const { role, text, toolCalls, files = [] } of steps) {
      state.turnsSince++;
      state.userTurnsSince += role === "user" ? 1 : 0;
      state.wordsSince += countWords(text);
      state.toolCallsSince += toolCalls;
      const paths = files.map((path) => now.redact(this.#storedPath(path, now.cwd)));
      state.filesSince = uniqueList([...state.filesSince, ...paths], MAX_STATE_FILES);
    }
    writeWhole(file, JSON.stringify(state, null, 2), { within: repoPath });
    if (!shouldExtract(state)) return false;
    this.#given = this.#conversation.lastSteps(state.turnsSince);
    const isFiled = await this.#pass(place, state.filesSince).finally(() => {
      this.#given = [];
    });
    if (!isFiled) return false;

    const fresh = stateOf({ extractions: state.extractions + 1, lastAt: this.#host.clock.now() });
    writeWhole(file, JSON.stringify(fresh, null, 2), { within: repoPath });
    return true;
  }

  /** False when the model said nothing. The counts then stay, so the next turn's end tries again. */
  async #pass(place: MemoryPlace, written: string[]): Promise<boolean> {
    const { repoPath, facts, runModel, neighbours: pickNeighbours } = this.#conversation;
    const before = facts();
    if (!before) return false;
    // Lessons are told to the agents of every maker, so no token may get into them.
    const read = (redact: Redactor) => withoutTokens(redact(renderTurns(this.#given)));
    const transcript = read(before.redact);
    const asked = this.#given.flatMap(({ role, text }) => (role === "user" ? text : []));
    const neighbours = await pickNeighbours(place, [...asked, ...written].join(" "));
    const recentTasks = await listTasks(place, RECENT_TASKS_SHOWN, before.source.sessionId);
    const projectName = basename(repoPath);
    const { ok, texts } = await runModel(
      extractionPrompt({ projectName, transcript, neighbours, recentTasks, files: written }),
    );
    const after = facts();
    if (!after || (!ok && texts.length === 0)) return false;

    const { source, cwd, redact } = after;
    const answer = redact.deep(jsonIn(withoutTokens(texts.join("\n"))));
    const now = this.#host.clock.now();
    // A path that the model invented must not become a lesson's scope.
    const isReal = (path: string) =>
      written.includes(this.#storedPath(path, cwd)) ||
      (mayLookUp(path) && [cwd, repoPath].some((folder) => existsSync(this.#absolutePath(path, folder))));

    const from = { source: "extractor", chatId: source.sessionId, agentName: source.agentName, now } as const;
    for (const lesson of provenLessons(answer, read(redact))) {
      const target = neighbours.some(({ id }) => id === lesson.id) ? lesson.id : "";
      await fileLesson(place, { ...lesson, files: lesson.files.filter(isReal) }, target, from);
    }

    const tasks = tasksIn(answer);
    for (const task of tasks)
      task.files = task.files.filter(isReal).map((path) => this.#storedPath(path, cwd));
    const [only, ...further] = tasks.filter(({ status }) => status !== "abandoned");
    if (only?.files.length === 0 && further.length === 0) only.files = written;
    await recordTasks(place, tasks, source, now);
    return true;
  }

  /** A path as a lesson has it: from the project's folder on, if it lies inside. */
  #storedPath(path: string, cwd: string): string {
    const { repoPath } = this.#conversation;
    const absolute = this.#absolutePath(path, cwd);
    return (isInside(absolute, repoPath) && relative(repoPath, absolute)) || absolute;
  }

  #absolutePath(path: string, cwd: string): string {
    return /^~(?:\/|$)/.test(path) ? join(this.#host.home, path.slice(1)) : resolve(cwd, path);
  }
}

/** One pass for each real piece of work: after enough talk, after an edit amid other steps, or after a long turn. */
function shouldExtract({ userTurnsSince, toolCallsSince, wordsSince, filesSince }: State): boolean {
  return (
    (userTurnsSince >= 5 && toolCallsSince >= 3 && wordsSince >= 200) ||
    (filesSince.length >= 1 && userTurnsSince >= 1 && toolCallsSince >= 5) ||
    toolCallsSince >= 40
  );
}

function stateOf(stored: unknown) {
  const fields = fieldsOf(stored);
  return {
    turnsSince: numberOf(fields.turnsSince),
    userTurnsSince: numberOf(fields.userTurnsSince),
    wordsSince: numberOf(fields.wordsSince),
    toolCallsSince: numberOf(fields.toolCallsSince),
    filesSince: uniqueList(fields.filesSince, MAX_STATE_FILES),
    extractions: numberOf(fields.extractions),
    lastAt: numberOf(fields.lastAt),
  };
}
