/**
 * Follows the jobs of chats whose turn is over, and hands each outcome on once. It has no timer while it follows none.
 */

import type { ChatAddress } from "../../common/contract/records/chat.ts";
import type { CancelTimer, Clock } from "../base/clock.ts";
import type { ReportError } from "../base/reporting.ts";
import type { ChatJobs } from "./chat-jobs.ts";
import { awaited, isOwed, type Job } from "./records/job-record.ts";

const POLL_MS = 5000;

interface WatchParts {
  clock: Clock;
  reportError: ReportError;
  jobsOf(address: ChatAddress): ChatJobs;
  /** A turn runs, which follows the chat's jobs itself. */
  isBusy(chatId: string): boolean;
  /** Makes the chat busy before it returns. It is not waited for: its turn may wait hours for a job of its own. */
  onSettled(address: ChatAddress, settled: Job[]): Promise<void>;
  onChange(chatId: string, running: boolean): void;
}

export type JobWatch = ReturnType<typeof createJobWatch>;

export function createJobWatch({ clock, reportError, jobsOf, isBusy, onSettled, onChange }: WatchParts) {
  const watched = new Map<string, { address: ChatAddress; keys: string[] }>();
  /** Keeps a marker that could not be written from starting one report after another. */
  const handedOn = new Set<string>();
  const idOf = ({ chatId }: ChatAddress, { key, startedAt }: Job) => `${chatId}/${key}/${startedAt}`;
  let cancelTimer: CancelTimer | undefined;
  let isStopped = false;

  /** Takes up the jobs that still run, and those that ended while nobody looked. Answers whether there are any. */
  function watch(address: ChatAddress): boolean {
    const owed = owedJobs(address).filter((job) => !job.unrecorded);
    follow(address, owed);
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
    if (jobs.length > 0 && !isStopped) watched.set(chatId, { address, keys: jobs.map(({ key }) => key) });
    else watched.delete(chatId);
    if (watched.size > 0) cancelTimer ??= clock.every(POLL_MS, poll);
    else {
      cancelTimer?.();
      cancelTimer = undefined;
    }
    if (before !== watched.has(chatId)) onChange(chatId, !before);
  }

  function poll(): void {
    for (const { address, keys } of [...watched.values()]) {
      try {
        if (!isBusy(address.chatId)) check(address, keys);
      } catch (error) {
        reportError("job-watch", error);
      }
    }
  }

  function check(address: ChatAddress, keys: string[]): void {
    const jobs = owedJobs(address).filter(({ key }) => keys.includes(key));
    const settled = jobs.filter((job) => !awaited(job));
    for (const job of settled) handedOn.add(idOf(address, job));
    // The report comes first, or a closed tab that waits for the chat's work would be let go before it.
    if (settled.length > 0) onSettled(address, settled).catch((error) => reportError("job-report", error));
    follow(address, jobs.filter(awaited));
  }

  return {
    watch,
    poll,
    unwatch: (address: ChatAddress) => follow(address, []),
    watching: (chatId: string) => watched.has(chatId),
    count: () => watched.size,
    /** Ends the watch for good. */
    stop() {
      isStopped = true;
      cancelTimer?.();
    },
  };
}
