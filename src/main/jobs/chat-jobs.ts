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

  /** No report is owed for these any more. */
  function markReported(jobs: readonly Job[]): void {
    const fresh = jobs.filter((job) => !job.reported && !job.background);
    markAll(root, fresh, "reported");
  }

  return {
    root,
    list: (): Job[] => listJobs(root),
    listUnreported: (): Job[] => listUnreportedJobs(root),
    markReported,
    /** What the chat's `tamsel-job` goes by. */
    variables: {
      TAMSEL_JOB_ROOT: root,
      TAMSEL_JOB_PROJECT: repoPath,
      TAMSEL_BACKGROUND_INDEX: indexDir,
      TAMSEL_JOB_PROCESS_SPACE: processSpace(),
    },
    /** For a chat that is deleted. Its background tasks go on without it. Answers whether nothing is left. */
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
    /** Their commands and logs have served. */
    removeOld(now: number): void {
      for (const job of listJobsBefore(root, now - KEPT_MS)) if (isSpent(job)) remove(job.key);
    },
    /** Leaves background tasks alone. Answers the jobs that hear of it now. */
    cancelAll(isMeant: (job: Job) => boolean = () => true): Job[] {
      const jobs = listJobs(root).filter((job) => !job.background && isMeant(job));
      markReported(jobs);
      const isNew = ({ key }: Job) => !hasMarker(jobFolder(root, key), "cancel");
      return jobs.filter((job) => isActive(job) && isNew(job)).map(({ key }) => cancelJob(root, key));
    },
  };
}
