/**
 * Follows the jobs of chats whose turn is over, and hands each outcome on once. It has no timer while it follows none.
 */

import type { ChatAddress } from "../../common/contract/records/chat.ts";
import type { CancelTimer, Clock } from "../base/clock.ts";
import type { ReportError } from "../base/reporting.ts";
import type { Errand, Work, WorkRecord } from "../turns/index.ts";
import type { ChatJobs } from "./chat-jobs.ts";
import { awaited, isOwed, type Job } from "./records/job-record.ts";

const POLL_MS = 5000;

interface WatchParts {
  clock: Clock;
  reportError: ReportError;
  work: Pick<WorkRecord, "begin" | "close">;
  jobsOf(address: ChatAddress): ChatJobs;
  /** Whether a turn runs in the chat. That turn follows the chat's jobs itself. */
  isBusy(chatId: string): boolean;
  /** Has a turn tell of them. It is not waited for: that turn may wait hours for a job of its own. */
  onSettled(address: ChatAddress, settled: Job[], errands: Errand[]): Promise<void>;
  onChange(chatId: string, running: boolean): void;
}

export type JobWatch = ReturnType<typeof createJobWatch>;

export function createJobWatch(parts: WatchParts) {
  const { clock, reportError, work, jobsOf, isBusy, onSettled, onChange } = parts;
  /** The followed jobs of each chat, by their keys. */
  const watched = new Map<string, { address: ChatAddress; jobs: Map<string, Work> }>();
  /** The jobs that were handed on, so that none is reported twice if its marker can't be written. */
  const handedOn = new Set<string>();
  /** The errands of the jobs that a running turn has started, by chat and key. */
  const started = new Map<string, Map<string, readonly Errand[]>>();
  const idOf = ({ chatId }: ChatAddress, { key, startedAt }: Job) => `${chatId}/${key}/${startedAt}`;
  let cancelTimer: CancelTimer | undefined;
  let isStopped = false;

  /** Takes up the jobs that still run, and those that ended while nobody looked. Answers whether there are any. */
  function watch(address: ChatAddress): boolean {
    const owed = owedJobs(address).filter((job) => !job.unrecorded);
    follow(address, owed);
    started.delete(address.chatId);
    return watched.has(address.chatId);
  }

  function owedJobs(address: ChatAddress): Job[] {
    // A cancelled job is the user's own doing, and no news to them.
    return jobsOf(address)
      .listUnreported()
      .filter((job) => isOwed(job) && job.status !== "cancelled" && !handedOn.has(idOf(address, job)));
  }

  function follow(address: ChatAddress, jobs: Job[]): void {
    const { chatId } = address;
    const before = watched.has(chatId);
    const known = watched.get(chatId)?.jobs ?? new Map<string, Work>();
    const followed = new Map(
      (isStopped ? [] : jobs).map((job) => [job.key, known.get(job.key) ?? begin(address, job)]),
    );
    if (followed.size > 0) watched.set(chatId, { address, jobs: followed });
    else watched.delete(chatId);
    if (watched.size > 0) cancelTimer ??= clock.every(POLL_MS, poll);
    else {
      cancelTimer?.();
      cancelTimer = undefined;
    }
    if (before !== watched.has(chatId)) onChange(chatId, !before);
    for (const [key, entry] of known) if (!followed.has(key)) work.close(entry, { isTold: true });
  }

  function begin(address: ChatAddress, job: Job): Work {
    const { chatId } = address;
    const errands = started.get(chatId)?.get(job.key) ?? [];
    return work.begin({ chatId, kind: "job", errands });
  }

  function poll(): void {
    for (const { address, jobs } of [...watched.values()]) {
      try {
        if (!isBusy(address.chatId)) check(address, jobs);
      } catch (error) {
        reportError("job-watch", error);
      }
    }
  }

  function check(address: ChatAddress, followed: Map<string, Work>): void {
    const jobs = owedJobs(address).filter(({ key }) => followed.has(key));
    const ended = jobs.filter((job) => !awaited(job));
    // Jobs of other errands get a report of their own, at the next look.
    const settled = ended.filter((job) => concerns(address, job, followed.get(ended[0]!.key)?.errands ?? []));
    for (const job of settled) handedOn.add(idOf(address, job));
    if (settled.length > 0) tell(address, settled, followed);
    follow(
      address,
      jobs.filter((job) => !settled.includes(job)),
    );
  }

  /** Whether a turn for these errands tells of the job. What somebody waits for is told to them alone. */
  function concerns({ chatId }: ChatAddress, { key }: Job, errands: readonly Errand[]): boolean {
    const own = watched.get(chatId)?.jobs.get(key)?.errands ?? [];
    return (
      own.some((errand) => errands.includes(errand)) ||
      ![...own, ...errands].some(({ isAwaited }) => isAwaited)
    );
  }

  /** Has the jobs reported. They stay in the record of what goes on until that report is over. */
  function tell(address: ChatAddress, settled: Job[], followed: Map<string, Work>): void {
    const told = settled.flatMap(({ key }) => followed.get(key) ?? []);
    for (const { key } of settled) followed.delete(key);
    const errands = [...new Set(told.flatMap((entry) => entry.errands))];
    onSettled(address, settled, errands)
      .catch((error) => reportError("job-report", error))
      .finally(() => {
        for (const entry of told) work.close(entry, { isTold: true });
      });
  }

  return {
    watch,
    concerns,
    /** Called when a turn has started the job. */
    noteStart({ chatId }: ChatAddress, { key }: Job, errands: readonly Errand[]): void {
      const keys = started.get(chatId) ?? new Map<string, readonly Errand[]>();
      started.set(chatId, keys.set(key, errands));
    },
    poll,
    watching: (chatId: string) => watched.has(chatId),
    count: () => watched.size,
    /** Ends the watch for good. */
    stop() {
      isStopped = true;
      cancelTimer?.();
    },
  };
}
