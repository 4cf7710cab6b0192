import { within } from "../../base/clock.ts";
import type { RunningCounts } from "../../base/domain.ts";
import type { AppParts } from "../app-parts.ts";
import type { Step } from "./steps.ts";

const AGENTS_WAIT_MS = 2000;

/** What would stop if the app quit now. */
export function currentRunningCounts({ agents, backend }: AppParts): RunningCounts {
  const { meetingRecordingId, dictationState } = backend.activity();
  return {
    ...agents.runningCounts(),
    meeting: meetingRecordingId !== null,
    dictation: dictationState !== "idle",
  };
}

/** What could start new work goes first. Saving the chats and ending the backend follow these: see `quit.ts`. */
export function quitSteps({ agents, clock, dictionaryShortcut, themeSchedule, timers }: AppParts): Step[] {
  return [
    { name: "English learning and podcasts" },
    { name: "analytics checkpoint" },
    { name: "last usage" },
    { name: "repeats and schedules" },
    { name: "connectors" },
    { name: "own text field sync" },
    { name: "jobs and background tasks" },
    { name: "agent tool sockets" },
    { name: "remote access" },
    // A stopped turn still writes its last words and its closing row, and the chats are saved only after them.
    {
      name: "running turns",
      holds: true,
      run: () => within(clock, AGENTS_WAIT_MS, agents.stopTurns(), undefined),
    },
    // They run in process groups of their own, so nothing else would end them with the app.
    {
      name: "agent processes",
      holds: true,
      run: () => within(clock, AGENTS_WAIT_MS, agents.close(), undefined),
    },
    {
      name: "timers",
      run() {
        for (const cancel of timers.splice(0)) cancel();
      },
    },
    { name: "theme schedule", run: themeSchedule.stop },
    { name: "battery warnings" },
    { name: "sleep preventer" },
    { name: "meeting reminders" },
    { name: "diagnostic uploader" },
    { name: "dictionary shortcut", run: dictionaryShortcut.unregister },
    { name: "terminals and dev servers" },
    { name: "last analytics" },
  ];
}
