import type { AppParts } from "../app-parts.ts";
import type { RunningCounts } from "./quit-guard.ts";
import type { Step } from "./steps.ts";

/** What would stop if the app quit now. */
export function currentRunningCounts({ backend }: AppParts): RunningCounts {
  const { meetingRecordingId, dictationState } = backend.activity();
  return { meeting: meetingRecordingId !== null, dictation: dictationState !== "idle" };
}

/** What could start new work goes first. Saving the chats and ending the backend follow these: see `quit.ts`. */
export function quitSteps({ dictionaryShortcut, themeSchedule, timers }: AppParts): Step[] {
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
    { name: "agents" },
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
