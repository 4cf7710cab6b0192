import type { Answer, Done } from "./answers.ts";
import { byId, packed, request } from "./operations.ts";
import type { BackgroundTask, HelperAgentView, JobStatus } from "./records/chat-work.ts";

/** Long commands, and the list of all that runs in the background. */
export const jobOperations = {
  /** Ends a wait on jobs without cancelling them, so that a message can go through. */
  chatRelease: request<[payload: { chatId: string }], { ok: boolean; released: boolean }>(),
  /** Follows the jobs that an earlier run of the app left behind. */
  jobWatchScan: request<[payload: { repoPaths: string[] }], { ok: true; watching: number } | { ok: false }>(),
  backgroundTasks: request<[], Answer<{ tasks: BackgroundTask[]; agents: HelperAgentView[] }>>(),
  stopBackgroundTask: byId.answers<Done>(),
  stopAllBackgroundTasks: request<[], Answer<{ stopped: number }>>(),
  restartBackgroundTask: byId.answers<Answer<{ status: JobStatus }>>(),
  backgroundTaskLog: byId.answers<Answer<{ text: string }>>(),
  /** Without a list every ended row goes. Returns how many did. */
  clearEndedBackgroundTasks: packed((ids?: string[]): { ids?: string[] } =>
    Array.isArray(ids) ? { ids } : {},
  ).answers<Answer<{ cleared: number; agents: number }>>(),
};
