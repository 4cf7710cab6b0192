import type { JobRecord } from "../records/job-record.ts";

/** The first that fits counts. Only the kind is told, and nothing of the command. */
const KINDS: [RegExp, string][] = [
  [/\btamsel-transcribe\b/, "transcription"],
  [/\b(?:curl|wget|aria2c|git clone|git pull|docker pull)\b/, "download"],
  [/\b(?:install|npm ci|pip|brew|apt(?:-get)?)\b/, "install"],
  [/\b(?:test|tests|pytest|jest|vitest|playwright)\b/, "test"],
  [/\b(?:build|make|compile|tsc|webpack|xcodebuild)\b/, "build"],
];

export function jobKind({ command, keepRunning }: Pick<JobRecord, "command" | "keepRunning">): string {
  if (keepRunning) return "server";
  return KINDS.find(([words]) => words.test(command))?.[1] ?? "other";
}
