/** A chat's jobs as the app sees them. */
import { createHash } from "node:crypto";
import { rmSync } from "node:fs";
import type { ChatAddress } from "../../common/contract/records/chat.ts";
import type { Host } from "../base/host.ts";
import { projectDir } from "../projects/index.ts";
import {
  cancelJob,
  isLinkedRoot,
  jobFolder,
  listJobs,
  listJobsBefore,
  listUnreportedJobs,
  markAll,
} from "./records/job-folder.ts";
import { registerBackground } from "./records/job-index.ts";
import { isActive, isSpent, type Job } from "./records/job-record.ts";
import { processSpace } from "./records/process-space.ts";

const KEPT_MS = 30 * 24 * 60 * 60_000;

export type ChatJobs = ReturnType<typeof chatJobs>;

export function chatJobs(
  { account }: Pick<Host, "account">,
  indexDir: string,
  { repoPath, chatId }: ChatAddress,
) {
  const root = projectDir(repoPath, "jobs", chatId.replaceAll(/[^\w-]/g, "_"));
  // A record in a project may have come with a clone, and must never start or hold up a turn. Whoever made the
  // repository can't know this value.
  const owner = createHash("sha256")
    .update(`job\0${account.deviceId()}\0${chatId}`)
    .digest("hex")
    .slice(0, 24);

  /** A folder without a readable record says nothing of its own, so it is listed whoever made it. */
  const isOwn = (job: Job) => job.owner === owner || job.unrecorded;
  const list = (): Job[] => listJobs(root).filter(isOwn);

  /** No report is owed for these any more. */
  function markReported(jobs: readonly Job[]): void {
    const fresh = jobs.filter((job) => !job.reported && !job.background);
    markAll(root, fresh, "reported");
  }

  return {
    root,
    list,
    listUnreported: (): Job[] => listUnreportedJobs(root).filter(isOwn),
    markReported,
    /** What the chat's `tamsel-job` goes by. */
    variables: {
      TAMSEL_JOB_ROOT: root,
      TAMSEL_JOB_OWNER: owner,
      TAMSEL_BACKGROUND_INDEX: indexDir,
      TAMSEL_JOB_PROCESS_SPACE: processSpace(),
    },
    /** For a chat that is deleted. Its background tasks go on without it. Answers whether nothing is left. */
    removeEnded(): boolean {
      if (isLinkedRoot(root)) return true;
      const running = listJobs(root).filter(isActive);
      if (running.length === 0) rmSync(root, { recursive: true, force: true });
      else
        for (const { key } of listJobs(root).filter((job) => !isActive(job)))
          rmSync(jobFolder(root, key), { recursive: true, force: true });
      return running.length === 0;
    },
    /** Their commands and logs have served. */
    removeOld(now: number): void {
      for (const job of listJobsBefore(root, now - KEPT_MS).filter(isOwn))
        if (isSpent(job)) rmSync(jobFolder(root, job.key), { recursive: true, force: true });
    },
    addToIndex: ({ key }: Job) => registerBackground(indexDir, root, key),
    /** Leaves background tasks alone. Answers how many jobs were told to stop. */
    cancelAll(isMeant: (job: Job) => boolean = () => true): number {
      const jobs = list().filter((job) => !job.background && isMeant(job));
      markReported(jobs);
      return jobs.filter(isActive).map(({ key }) => cancelJob(root, key)).length;
    },
  };
}
