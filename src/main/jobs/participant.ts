/** How jobs take part in chats: every turn runs as a job turn, and a chat works for as long as a job is owed to it. */
import { createHash } from "node:crypto";
import type { ChatAddress } from "../../common/contract/records/chat.ts";
import type { RunningJob } from "../../common/contract/records/chat-work.ts";
import type { StopScope } from "../../common/contract/turns.ts";
import { isStopped } from "../../common/rules/chats/going-on.ts";
import { jobName } from "../../common/rules/chats/job-name.ts";
import { within } from "../base/clock.ts";
import type { Host } from "../base/host.ts";
import type { Chats, Cut } from "../chats/index.ts";
import { isReadOnly } from "../clis/index.ts";
import type { Notifications } from "../notifications/index.ts";
import type { Tools } from "../tools/index.ts";
import { resumeLine, type Turn, type TurnHooks, type TurnParticipant, type Turns } from "../turns/index.ts";
import type { ChatJobs } from "./chat-jobs.ts";
import type { JobWatch } from "./job-watch.ts";
import { createJobProgress } from "./progress/job-progress.ts";
import { deadlineOf, isActive, isReady } from "./records/job-record.ts";
import { threadInstructions } from "./turn/instructions.ts";
import { InterimNotes } from "./turn/interim-notes.ts";
import { AgentJobTurn } from "./turn/job-turn.ts";
import { sharedTimer } from "./turn/shared-timer.ts";
import { settledLine } from "./turn/turn-notes.ts";

const POLL_MS = 2000;
const RELEASE_LIMIT_MS = 10_000;
const SUMMARY_TIMEOUT_MS = 90_000;

interface ParticipantParts extends Pick<Notifications, "notifyAgentChat"> {
  chats: Chats;
  turns: Turns;
  watch: JobWatch;
  jobsOf(address: ChatAddress): ChatJobs;
  commandsOf: Tools["offered"];
}

export function createJobParticipant(
  host: Host,
  { chats, turns, watch, jobsOf, commandsOf, notifyAgentChat }: ParticipantParts,
) {
  const { clock, log } = host;
  const jobTurns = new Map<string, AgentJobTurn>();
  const poll = sharedTimer(clock, POLL_MS);
  const progress = createJobProgress(host);
  const hasReport = (chatId: string) =>
    chats.stateOf(chatId, "background-wait")?.items.some(({ report }) => report);

  function begin(turn: Turn): TurnHooks {
    const { address, chat, cli, knows } = turn;
    const { chatId } = address;
    // A turn waits for the chat's jobs, and then has the agent go on with its task. But after a Stop, a
    // report only tells of its own jobs, and every other job gets its own report.
    const onlyTells = turn.trigger === "background_continuation" && isStopped(chat.messages);
    let stamp = "";
    turn.onDispose(() => jobTurns.delete(chatId));
    return {
      wrap(agent) {
        const jobs = jobsOf(address);
        const onlyReads = isReadOnly(turn.settings.mode);
        const commands = commandsOf({ onlyReads });
        const instructions = threadInstructions({ cli, onlyReads, root: jobs.root, commands });
        stamp = createHash("sha256").update(instructions).digest("hex");
        const jobTurn = new AgentJobTurn({
          agent,
          jobs,
          // A report on a background agent ends the wait for a job, as a message of the user's does.
          poll: (look) => poll(() => (hasReport(chatId) && jobTurn.release()) || look()),
          instructions,
          notes: new InterimNotes(turn, chats),
          sessionId: chat.sessionId,
          isTold: knows.told.jobs?.[0] === stamp,
          concerns: (job) => !onlyTells && watch.concerns(address, job, turn.errands),
          onStart: (job) => watch.noteStart(address, job, turn.errands),
          onUntold(jobs) {
            // If a schedule waits for this turn, it tells of the end itself.
            if (turn.errands.some(({ isAwaited }) => !isAwaited))
              notifyAgentChat(address, "question", "", settledLine(jobs));
          },
          canSchedule: commands.some(({ name }) => name === "tamsel-schedule"),
          redact: turn.redact,
          isQuitting: host.quit.isQuitting,
          onResume: (reason, attempt) => log(resumeLine({ chatId, reason, attempt })),
        });
        jobTurns.set(chatId, jobTurn);
        return jobTurn;
      },
      told: () => (jobTurns.get(chatId)?.isThreadTold ? [stamp] : undefined),
      // The other participants are to find the jobs in the record of what goes on.
      beforeClosingRow: () => void watch.watch(address),
    };
  }

  function runningJobs(address: ChatAddress): RunningJob[] {
    const jobs = jobsOf(address);
    const active = jobs.list().filter((job) => isActive(job) && !job.background);
    const { chatId } = address;
    if (active.length > 0 && !turns.isAnswering(chatId) && !watch.watching(chatId)) watch.watch(address);
    const redact = (text: string) => turns.redactorFor(address)(text);
    const lines = progress.observe(
      { root: jobs.root, redact, summarize: (prompt) => summarize(address, prompt) },
      active,
    );
    return active.map((job) => ({
      key: job.key,
      label: job.label,
      status: job.status as RunningJob["status"],
      startedAt: job.startedAt ?? 0,
      lastOutputAt: job.lastOutputAt ?? 0,
      deadlineAt: deadlineOf(job),
      ready: isReady(job) || undefined,
      progress: lines.get(job.key),
    }));
  }

  async function summarize(address: ChatAddress, prompt: string) {
    const pass = await turns.cheapPass({
      kind: "job-progress",
      on: address,
      prompt,
      timeoutMs: SUMMARY_TIMEOUT_MS,
    });
    const { ok, texts, error, tokens = { input: 0, output: 0 } } = pass;
    return { text: (ok && texts.at(-1)) || "", tokens, error: ok ? "" : error || "the run did not finish" };
  }

  function stop(address: ChatAddress, ends: StopScope) {
    if (ends === "answer") return undefined;
    const turn = jobTurns.get(address.chatId);
    if (turn && ends === "all") turn.cancelsJobs = true;
    const stopped = jobsOf(address).cancelAll(ends === "all" ? undefined : isReady);
    watch.watch(address);
    if (stopped.length === 0) return undefined;
    const text = `Stopped: ${stopped.map(jobName).join(", ")}.`;
    chats.addRow(address, { role: "assistant", kind: "note", text: turns.redactorFor(address)(text) });
    return { stopped: true, cancelling: stopped.length };
  }

  /** Removes a deleted chat's jobs too: what they ran and printed may be why the user has deleted it. */
  function removeWhenEnded(address: ChatAddress): void {
    const jobs = jobsOf(address);
    // What still runs when the app quits is removed at the next start.
    const cancel = clock.every(POLL_MS, () => jobs.removeEnded() && cancel());
    if (jobs.removeEnded()) cancel();
  }

  /**
   * Cancels the jobs of deleted messages, since no agent will hear of them. When a message is sent again,
   * they go on: its agent is told of them and waits for them.
   */
  function chatCut(address: ChatAddress, { dropped, isKept }: Cut): void {
    if (isKept) return;
    const [first, last] = [dropped[0]!.at, dropped.at(-1)!.at];
    jobsOf(address).cancelAll(({ startedAt = 0 }) => startedAt >= first && startedAt <= last);
    watch.watch(address);
  }

  /** Ends the turn's wait for its jobs. Answers once the chat takes a new message. */
  async function release(chatId: string): Promise<{ ok: boolean; released: boolean }> {
    if (!jobTurns.get(chatId)?.release()) return { ok: false, released: false };
    const { promise: left, resolve } = Promise.withResolvers<boolean>();
    const stopListening = chats.onChatEvent((event) => {
      if (event.chatId === chatId && event.kind === "activity" && !event.startedAt) resolve(true);
    });
    return { ok: await within(clock, RELEASE_LIMIT_MS, left, false).finally(stopListening), released: true };
  }

  const participant: TurnParticipant = {
    name: "jobs",
    begin,
    // The job turn resumes a run that was cut short, and tells of the cut only when that fails too.
    launch: () => ({ options: { deferIncomplete: true } }),
    processesOf: runningJobs,
    stop,
    chatCut,
    chatDeleted(address) {
      stop(address, "all");
      removeWhenEnded(address);
    },
  };
  return { participant, release };
}
