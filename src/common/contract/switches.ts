/**
 * The switches of Settings. A row's name is its key in `settings.json`, and all else follows from it: `agentSendNow`
 * has the operations `getAgentSendNow` and `setAgentSendNow`, and the page's event "zp-agent-send-now-change".
 */
import { request } from "./operations.ts";

export interface Switch {
  /** Holds unless a true or false is stored. */
  byDefault: boolean;
  /** What is stored when a page sends something else than true or false, where that is not the default. */
  whenUnclear?: boolean;
  /** The setter answers true for "done" in place of the stored value. */
  answersDone?: boolean;
}

const ROWS = {
  shareCrashReports: { byDefault: true, answersDone: true },
  liveTranscript: { byDefault: true, answersDone: true },
  agentCaffeinate: { byDefault: true },
  agentMeetings: { byDefault: true },
  agentSelectionCopy: { byDefault: true },
  agentSendNow: { byDefault: false },
  agentNewButton: { byDefault: true },
  agentNewWorktree: { byDefault: false },
  agentModePicker: { byDefault: true, whenUnclear: false },
  agentApprovalPicker: { byDefault: false },
  agentChatsInProjects: { byDefault: false },
  agentCodeChanges: { byDefault: true, whenUnclear: false },
  agentBackupModel: { byDefault: true, whenUnclear: false },
} satisfies Record<string, Switch>;

export type SwitchName = keyof typeof ROWS;

export const SWITCHES: Readonly<Record<SwitchName, Switch>> = ROWS;
export const SWITCH_NAMES = Object.keys(ROWS) as SwitchName[];

export function switchDefaults(): Record<SwitchName, boolean> {
  const entries = SWITCH_NAMES.map((name) => [name, SWITCHES[name].byDefault]);
  return Object.fromEntries(entries);
}

const capitalized = (name: SwitchName) => (name[0]!.toUpperCase() + name.slice(1)) as Capitalize<SwitchName>;

export const getterOf = (name: SwitchName) => `get${capitalized(name)}` as const;
export const setterOf = (name: SwitchName) => `set${capitalized(name)}` as const;

/** The window event, with `{ enabled }` as its detail, by which a page tells all its parts of a change. */
export function changeEventOf(name: SwitchName): string {
  return `zp-${name.replaceAll(/[A-Z]/g, "-$&").toLowerCase()}-change`;
}

export const readSwitch = request<[], boolean>();
/** Fails when the value can't be saved. */
export const writeSwitch = request<[enabled: boolean], boolean>();

/** The members of `zpDash` for all rows. */
export const switchOperations = Object.fromEntries(
  SWITCH_NAMES.flatMap((name) => [
    [getterOf(name), readSwitch],
    [setterOf(name), writeSwitch],
  ]),
) as Record<ReturnType<typeof getterOf>, typeof readSwitch> &
  Record<ReturnType<typeof setterOf>, typeof writeSwitch>;
