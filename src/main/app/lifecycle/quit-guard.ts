/** The question before a quit that would stop something. */

import type { MessageOptions } from "../../../platform/desktop.ts";
import type { Domains, RunningCounts } from "../../base/domain.ts";

const COUNTED = [
  { kind: "agents", one: "agent is", more: "agents are", doing: "working on a reply." },
  { kind: "reviews", one: "review is", more: "reviews are", doing: "running." },
  { kind: "terminals", one: "agent terminal is", more: "agent terminals are", doing: "open." },
  { kind: "commands", one: "command is", more: "commands are", doing: "running in the terminal." },
  { kind: "tasks", one: "background task is", more: "background tasks are", doing: "running." },
  { kind: "servers", one: "dev server is", more: "dev servers are", doing: "running." },
] as const;

const CANCEL = 0;
const QUIT_ANYWAY = 1;

/** What would stop if the app quit now. */
export function currentRunningCounts(domains: Domains): RunningCounts {
  const total: RunningCounts = {};
  for (const domain of Object.values(domains)) {
    const counts = domain.running?.() ?? {};
    for (const { kind } of COUNTED) total[kind] = (total[kind] ?? 0) + (counts[kind] || 0);
    total.meeting ||= counts.meeting;
    total.dictation ||= counts.dictation;
    total.jobs ||= counts.jobs;
  }
  return total;
}

/**
 * Work that a restart can wait for, since it ends by itself. Servers, background tasks and terminals may run for weeks.
 */
export function hasWorkToFinish(domains: Domains): boolean {
  const { agents, reviews, meeting } = currentRunningCounts(domains);
  return Boolean(agents || reviews || meeting);
}

/** The microphone is in use, by a meeting or a dictation. */
export function isRecording(domains: Domains): boolean {
  const { meeting, dictation } = currentRunningCounts(domains);
  return Boolean(meeting || dictation);
}

/** `ask` answers the index of the chosen button. It isn't called when nothing runs. */
export async function confirmQuit(
  counts: RunningCounts,
  ask: (prompt: MessageOptions) => Promise<number>,
): Promise<boolean> {
  const prompt = quitPrompt(counts);
  return prompt === null || (await ask(prompt)) === QUIT_ANYWAY;
}

function quitPrompt(counts: RunningCounts): MessageOptions | null {
  const bullets = runningLines(counts).map((line) => `• ${line}`);
  if (bullets.length === 0) return null;
  return {
    type: "warning",
    message: "Quit Tamsel?",
    detail: [
      "Quitting now stops everything that is running:",
      "",
      ...bullets,
      ...(counts.jobs ? ["", "Only long jobs go on."] : []),
    ].join("\n"),
    buttons: ["Cancel", "Quit anyway"],
    defaultId: CANCEL,
    cancelId: CANCEL,
  };
}

function runningLines(counts: RunningCounts): string[] {
  const counted = COUNTED.flatMap(({ kind, one, more, doing }) => {
    const count = counts[kind] ?? 0;
    return count > 0 ? [`${count} ${count === 1 ? one : more} ${doing}`] : [];
  });
  return [
    ...(counts.meeting ? ["A meeting is being recorded. The recording would be cut short."] : []),
    ...counted,
    ...(counts.dictation ? ["A dictation is in progress."] : []),
  ];
}
