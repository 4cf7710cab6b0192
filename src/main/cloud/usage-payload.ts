/** What the usage sync says of this computer and of its last days. Only the fields named here ever leave it. */
import { machine } from "node:os";
import { type Fields, numberOf, recordsOf, textOf } from "../../common/rules/loose-json.ts";
import type { Os } from "../../platform/desktop.ts";

const SYSTEMS = { darwin: "macos", win32: "windows", linux: "linux" };
const PROCESSORS = Object.entries({
  arm64: ["arm64", "aarch64"],
  x64: ["x86_64", "amd64", "x64"],
  ia32: ["i386", "i686", "x86"],
  arm: ["arm", "armv7l", "armv8l"],
});

const DICTATION_FIELDS = ["words", "dictations", "edits", "editedWords", "editedChars"];
const AGENT_FIELDS = [
  "agentTurns",
  "agentChats",
  "agentProjects",
  "agentInputTokens",
  "agentOutputTokens",
  "agentTurnSec",
  "agentClaudeTurns",
  "agentCodexTurns",
  "agentAgyTurns",
  "agentGrokTurns",
];
const MEETING_FIELDS = ["meetings", "meetingSec", "meetingsFailed"];
/** A day on which none of these happened is not sent. */
const ACTIVITY = ["words", "dictations", "edits", "agentTurns", "meetings"];

export function machineFacts(os: Os) {
  return {
    operatingSystem: SYSTEMS[os],
    cpuArchitecture: PROCESSORS.find(([, types]) => types.includes(machine().toLowerCase()))?.[0] ?? null,
  };
}

/** A source that is no list was not read. Its fields are left out, since zeros would erase what the cloud has. */
export function usageDaysPayload(sources: {
  dictation: unknown;
  agents: unknown;
  meetings: unknown;
}): Fields[] {
  const [dictation, agents, meetings] = [sources.dictation, sources.agents, sources.meetings].map(byDate);
  if (!dictation) return [];
  const dates = new Set([dictation, agents, meetings].flatMap((rows) => [...(rows?.keys() ?? [])]));
  return [...dates]
    .sort()
    .map(
      (date): Fields => ({
        date,
        ...counts(dictation.get(date), DICTATION_FIELDS),
        durationSec: numberOf(dictation.get(date)?.durationSec),
        lastDictationAt: textOf(dictation.get(date)?.lastDictationAt) || null,
        ...(agents && counts(agents.get(date), AGENT_FIELDS)),
        ...(meetings && counts(meetings.get(date), MEETING_FIELDS)),
      }),
    )
    .filter((day) => ACTIVITY.some((field) => numberOf(day[field]) > 0));
}

function byDate(rows: unknown): Map<string, Fields> | null {
  if (!Array.isArray(rows)) return null;
  return new Map(recordsOf(rows).flatMap((row) => (row.date ? [[textOf(row.date), row]] : [])));
}

function counts(row: Fields | undefined, fields: string[]): Fields {
  return Object.fromEntries(fields.map((field) => [field, Math.max(0, Math.trunc(numberOf(row?.[field])))]));
}
