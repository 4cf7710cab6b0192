/** A chat's jobs as the app sees them. */
import { rmSync } from "node:fs";
import type { ChatAddress } from "../../common/contract/records/chat.ts";
import {
  cancelJob,
  hasMarker,
  jobFolder,
  listJobs,
  listJobsBefore,
  listUnreportedJobs,
  markAll,
} from "./records/job-folder.ts";
import { type JobFolders, rootOf } from "./records/job-place.ts";
import { isActive, isSpent, type Job } from "./records/job-record.ts";
import { processSpace } from "./records/process-space.ts";

const KEPT_MS = 30 * 24 * 60 * 60_000;

export type ChatJobs = ReturnType<typeof chatJobs>;

export function chatJobs({ jobsDir, indexDir }: JobFolders, { repoPath, chatId }: ChatAddress) {
  const root = rootOf(jobsDir, chatId);
  const remove = (key: string) => rmSync(jobFolder(root, key), { recursive: true, force: true });

  /** From now on, no report is owed for these jobs. */
  function markReported(jobs: readonly Job[]): void {
    const fresh = jobs.filter((job) => !job.reported && !job.background);
    markAll(root, fresh, "reported");
  }

  return {
    root,
    list: (): Job[] => listJobs(root),
    listUnreported: (): Job[] => listUnreportedJobs(root),
    markReported,
    /** The variables by which the agent's `tamsel-job` finds the chat's jobs. */
    variables: {
      TAMSEL_JOB_ROOT: root,
      TAMSEL_JOB_PROJECT: repoPath,
      TAMSEL_BACKGROUND_INDEX: indexDir,
      TAMSEL_JOB_PROCESS_SPACE: processSpace(),
    },
    /** Removes the jobs of a deleted chat, except those that still run. Answers whether nothing is left. */
    removeEnded(): boolean {
      const jobs = listJobs(root);
      const running = jobs.filter(isActive);
      if (running.length > 0) {
        for (const job of jobs) if (!isActive(job)) remove(job.key);
        return false;
      }
      rmSync(root, { recursive: true, force: true });
      return true;
    },
    /** Removes old jobs whose end nobody still has to hear of. */
    removeOld(now: number): void {
      for (const job of listJobsBefore(root, now - KEPT_MS)) if (isSpent(job)) remove(job.key);
    },
    /** Cancels jobs, but never background tasks. Answers those that were not cancelled before. */
    cancelAll(isMeant: (job: Job) => boolean = () => true): Job[] {
      const jobs = listJobs(root).filter((job) => !job.background && isMeant(job));
      markReported(jobs);
      const isNew = ({ key }: Job) => !hasMarker(jobFolder(root, key), "cancel");
      return jobs.filter((job) => isActive(job) && isNew(job)).map(({ key }) => cancelJob(root, key));
    },
  };
}
