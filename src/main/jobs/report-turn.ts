/** The turn in which the agent tells the user of jobs that ended after its answer. */

import type { ChatAddress } from "../../common/contract/records/chat.ts";
import type { Chats } from "../chats/index.ts";
import type { Notifications } from "../notifications/index.ts";
import type { Errand, Turns } from "../turns/index.ts";
import type { ChatJobs } from "./chat-jobs.ts";
import type { Job } from "./records/job-record.ts";
import { settledReport } from "./records/job-report.ts";
import { settledLine } from "./turn/turn-notes.ts";

interface ReportParts extends Pick<Notifications, "notifyAgentChat"> {
  chats: Chats;
  turns: Turns;
  jobs: ChatJobs;
  isQuitting(): boolean;
}

export async function reportSettled(
  parts: ReportParts,
  address: ChatAddress,
  { settled, errands }: { settled: Job[]; errands: Errand[] },
): Promise<void> {
  const { chats, turns, jobs, notifyAgentChat } = parts;
  if (!chats.hasChat(address)) return;
  const news = settledLine(settled);
  const { summary, note } = settledReport(jobs.root, settled, { redact: turns.redactorFor(address) });
  const text = `Tamsel: these jobs in this chat ended, or came up as ready servers, after your last answer:\n${summary}\nRead their status and logs as needed, and continue the user's request from these results, unless it waits for their answer. ${note} Tell the user the result: what finished, what failed, was interrupted, timed out or was stopped as stuck, what you fixed and started again, and what needs the user's decision.`;
  const display = `${news} Asking the agent to report.`;

  const outcome = await turns.report({ ...address, origin: "job", text, display }, errands);
  // A busy chat's turn tells its agent of every job, and after a quit the next start reports them.
  if ((outcome.refused && outcome.busy) || (!outcome.ok && parts.isQuitting())) return;
  const now = jobs.list();
  jobs.markReported(now.filter((job) => settled.some(({ key }) => key === job.key)));
  if (!outcome.refused) {
    // A row in the chat says why there is no report. That the jobs have ended is news all the same.
    if (!outcome.ok && !outcome.stopped) notifyAgentChat(address, "question", "", news);
    return;
  }

  chats.addRow(address, {
    role: "assistant",
    kind: "error",
    text: `${news} Tamsel could not ask the agent to report it. Send a message to check it.`,
  });
  notifyAgentChat(address, "question", news);
}
