/** What the backend's stand-in plays. Without a scenario it is a healthy backend that hears nothing. */
import { readFileSync, watch } from "node:fs";
import { dirname } from "node:path";
import type { BackendEvent, BackendResult } from "../../src/common/contract/records/backend.ts";
import type { PlayedCall } from "./meetings/played-call.ts";
import type { PlayedDictation } from "./played-dictation.ts";
import type { PlayedWindow } from "./played-window.ts";

export const BACKEND_PROGRAM = "zenpod-backend";

/** The variable that names the scenario's file. */
export const BACKEND_SCENARIO = "TAMSEL_STAND_IN_BACKEND";

export interface BackendScenario {
  /** Tells a scenario that is played again from one that is only read again. */
  take?: number;
  /** 0 stops the heartbeat. */
  heartbeatMs?: number;
  /** The backend ends with this code or by this signal, `afterMs` after it has read the scenario. */
  end?: ({ code: number } | { signal: NodeJS.Signals }) & { afterMs?: number };
  ignoreTerminate?: boolean;
  /** How late every answer comes. */
  answerAfterMs?: number | "never";
  /** Answers in place of the usual ones, by route: "GET /api/health". */
  answers?: Record<string, BackendResult | "never">;
  /** Blank and garbled lines come before every message, and the message itself in two pieces. */
  garbage?: boolean;
  /** Sent once, when the scenario is read. */
  events?: BackendEvent[];

  /** Dictated one after another, as soon as the dictation key may listen. */
  dictations?: PlayedDictation[];
  /** What is said when the app itself starts a dictation, as the message box does. */
  spoken?: PlayedDictation;
  /** What every transcribed audio file holds. */
  transcript?: { text: string; duration_sec: number };
  /** The text selected in the app in front. */
  selection?: { text: string; truncated?: boolean };

  /** The call that can be recorded. */
  call?: PlayedCall;

  /** The window that agents can read and use on a Mac. */
  mac?: PlayedWindow;
}

/**
 * Returns a function that gives the scenario as it is now. `changed` is called with the first scenario and
 * with each later one.
 */
export function followScenario(changed: (scenario: BackendScenario) => void): () => BackendScenario {
  const file = process.env[BACKEND_SCENARIO];
  let text: string | undefined;
  let scenario: BackendScenario = {};

  function current(): BackendScenario {
    const now = read(file);
    if (now === text) return scenario;
    text = now;
    scenario = JSON.parse(now);
    changed(scenario);
    return scenario;
  }

  // This watches the folder, because a file that is replaced takes its watcher along.
  if (file) watch(dirname(file), current);
  current();
  return current;
}

function read(file: string | undefined): string {
  try {
    return file ? readFileSync(file, "utf8") : "{}";
  } catch {
    return "{}";
  }
}
