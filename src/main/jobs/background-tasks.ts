/** The jobs and background tasks of every project. A page names one only by an id that this list gave it. */
import { renameSync, rmSync } from "node:fs";
import { basename, join } from "node:path";
import { stripVTControlCharacters } from "node:util";
import type { ChatAddress } from "../../common/contract/records/chat.ts";
import type { BackgroundTask, JobStatus } from "../../common/contract/records/chat-work.ts";
import { jobName } from "../../common/rules/chats/job-name.ts";
import type { Clock } from "../base/clock.ts";
import { attempt } from "../base/thrown.ts";
import type { RunningServer } from "../preview/index.ts";
import { isFolder } from "../projects/index.ts";
import { cancelJob, jobFolder, tailJob } from "./records/job-folder.ts";
import { forgetBackground, type IndexedJob, listBackground } from "./records/job-index.ts";
import { addressOf } from "./records/job-place.ts";
import { isActive, isReady } from "./records/job-record.ts";
import { type JobRuntime, startJob } from "./records/job-start.ts";

/** The list is read every few seconds, and the names in it seldom change. */
const TITLES_KEPT_MS = 30_000;

interface TaskParts {
  indexDir: string;
  clock: Clock;
  listChats(repoPath: string): Promise<{ id: string; title: string }[]>;
  runtimeFor(address: ChatAddress): JobRuntime;
  redactorFor(address: ChatAddress): (text: string) => string;
}

export function createBackgroundTasks({ indexDir, clock, listChats, runtimeFor, redactorFor }: TaskParts) {
  const titles = new Map<string, { at: number; chats: ReturnType<typeof listChats> }>();
  const running = () => listBackground(indexDir).filter(isActive);

  function find(id: string): IndexedJob {
    const task = listBackground(indexDir).find((task) => task.id === id);
    if (!task) throw new Error("That background task is gone.");
    return task;
  }

  async function titleOf({ repoPath, chatId }: ChatAddress): Promise<string> {
    let read = titles.get(repoPath);
    if (!read || clock.steady() - read.at > TITLES_KEPT_MS) {
      read = { at: clock.steady(), chats: listChats(repoPath).catch(() => []) };
      titles.set(repoPath, read);
    }
    return (await read.chats).find(({ id }) => id === chatId)?.title ?? "";
  }

  async function viewOf(task: IndexedJob): Promise<BackgroundTask> {
    const { id, key, status, background, url = "", startedAt = 0, endedAt = 0, exitCode = null } = task;
    const address = addressOf(task.root);
    return {
      id,
      key,
      status,
      url,
      startedAt,
      endedAt,
      exitCode,
      ...address,
      ...(background
        ? { kind: "background", label: "", command: task.command ?? "", cwd: task.cwd ?? "" }
        : { kind: "job", label: jobName(task), command: "", cwd: "" }),
      running: isActive(task),
      ready: isReady(task),
      error: task.error ?? "",
      projectName: basename(address.repoPath),
      chatTitle: await titleOf(address),
    };
  }

  /**
   * The last run's record and log are kept until the new one has started. Only the command that the row shows is run:
   * its check was written by an agent that may have been in a sandbox, and here it would run outside, unseen.
   */
  async function restart(id: string): Promise<JobStatus> {
    const task = find(id);
    const { root, key, command, url, cwd } = task;
    if (!command || !cwd) throw new Error("That task has no command to run again.");
    if (!task.background) throw new Error("Start a chat job again from its chat.");
    if (isActive(task)) throw new Error("That task is still running.");
    if (!isFolder(cwd)) throw new Error(`The folder of that task is gone: ${cwd}`);
    const runtime = runtimeFor(addressOf(root));
    const folder = jobFolder(root, key);
    const aside = join(root, `.${key}.before`);
    remove(aside);
    renameSync(folder, aside);
    try {
      const { status } = await startJob(root, { key, command, url, cwd, background: true }, runtime);
      remove(aside);
      return status;
    } catch (error) {
      remove(folder);
      renameSync(aside, folder);
      throw error;
    }
  }

  return {
    list: () => Promise.all(listBackground(indexDir).map(viewOf)),
    running,
    titleOf,
    restart,
    stop(id: string): void {
      const { root, key } = find(id);
      cancelJob(root, key);
    },
    /** Asks each task to end, also after one that can't be asked. Answers how many were asked. */
    stopEach: (tasks: IndexedJob[]) => tasks.filter(tryCancel).length,
    log(id: string): string {
      const { root, key } = find(id);
      return redactorFor(addressOf(root))(stripVTControlCharacters(tailJob(root, key)));
    },
    /** Takes ended rows off the list, and leaves their folders. */
    clearEnded(ids?: readonly string[]): number {
      const ended = listBackground(indexDir).filter(
        (task) => !isActive(task) && (ids?.includes(task.id) ?? true),
      );
      for (const { id } of ended) forgetBackground(indexDir, id);
      return ended.length;
    },
  };
}

/** The row of a dev server that the user has started in the preview. It belongs to no chat. */
export function serverRow({ id, command, cwd, url, isStarting, startedAt }: RunningServer): BackgroundTask {
  return {
    id,
    key: id,
    kind: "background",
    label: "",
    command,
    cwd,
    url,
    status: isStarting ? "starting" : "running",
    running: true,
    ready: !isStarting,
    startedAt,
    endedAt: 0,
    exitCode: null,
    error: "",
    repoPath: cwd,
    projectName: basename(cwd),
    chatId: "",
    chatTitle: "",
  };
}

function tryCancel({ root, key }: IndexedJob): boolean {
  return attempt(() => cancelJob(root, key)) !== undefined;
}

function remove(folder: string): void {
  rmSync(folder, { recursive: true, force: true });
}
