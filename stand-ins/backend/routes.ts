/** What the backend's stand-in answers: it keeps its switches, and has never heard a word. */
import { readJsonFile, writeWhole } from "../../src/base/whole-file.ts";
import type { BackendEvent, BackendResult } from "../../src/contract/records/backend.ts";
import { fieldsOf } from "../../src/rules/loose-json.ts";

type Route = (query: URLSearchParams, body: Record<string, unknown>) => object;

/** Routes whose answer nobody reads. */
const ACKNOWLEDGED = [
  "/api/agent-run/reply",
  "/api/audio/refresh",
  "/api/diagnostics/config",
  "/api/dictionary/global",
  "/api/hotkey/capture",
  "/api/hotkey/start",
  "/api/hotkey/trigger",
  "/api/meetings/detection/decline",
  "/api/model/download",
  "/api/permissions/prompt-accessibility",
  "/api/wren/control",
];

export function createRoutes(emit: (event: BackendEvent) => void) {
  // Beside the account's database, so that they outlast a restart.
  const nudgesFile = process.env.ZP_DB_PATH && `${process.env.ZP_DB_PATH}.nudges.json`;
  const stored = nudgesFile ? readJsonFile(nudgesFile) : null;
  const nudges = {
    enabled: true,
    popup: true,
    sound: true,
    ...(stored?.state === "read" && fieldsOf(stored.value)),
  };
  const setNudges: Route = (query) => {
    setFrom(query, nudges);
    if (nudgesFile) writeWhole(nudgesFile, JSON.stringify(nudges));
    return nudges;
  };
  let meetings = 0;

  const routes: Record<string, Route> = {
    ...Object.fromEntries(ACKNOWLEDGED.map((path) => [`POST ${path}`, () => ({ ok: true })])),
    ...keptSwitch("/api/active", { active: false }),
    ...keptSwitch("/api/own-text-field", { focused: false }),
    ...keptSwitch("/api/focus-follow", { enabled: false }),
    ...keptSwitch("/api/continuous", { enabled: false }),
    ...keptSwitch("/api/auto-enter", { enabled: false }),
    ...keptSwitch("/api/mic-auto-level", { enabled: true }, { volume: 75 }),
    ...keptSwitch("/api/noise-reduction", { enabled: false }),
    ...keptSwitch("/api/screen-context", { enabled: false }),

    "GET /api/health": () => ({ ok: true }),
    "GET /api/permissions": () => ({ accessibility: true }),
    "GET /api/screen-ocr-status": () => ({ permission: true }),
    "GET /api/model/status": () => ({
      ready: true,
      present: true,
      onboardingPresent: true,
      gpu: true,
      progress: { active: false },
      speechEngine: { fallback: false },
      appleSpeech: { locale: "en-US" },
    }),

    "GET /api/agent-nudge/config": () => nudges,
    "POST /api/agent-nudge": setNudges,
    "POST /api/agent-nudge/config": setNudges,

    "GET /api/context/wren-selection": () => ({ text: "" }),
    "POST /api/agent-memory/embed": () => ({ vectors: [] }),

    "GET /api/history": () => [],
    "GET /api/stats/daily": () => [],
    "GET /api/meetings/stats/daily": () => [],
    "GET /api/stats/summary": () => ({}),

    "POST /api/meetings/recordings/start": (_query, { call_id }) => {
      const id = `meeting-${++meetings}`;
      emit({
        type: "meeting_started",
        meeting_id: id,
        call_id: typeof call_id === "string" ? call_id : undefined,
      });
      return { id };
    },
  };

  return (route: string, query: URLSearchParams, body: Record<string, unknown> | null): BackendResult => {
    const answer = routes[route];
    return answer
      ? { status: 200, data: answer(query, body ?? {}) }
      : { status: 404, data: { detail: "Not Found" } };
  };
}

/** Read with GET, and set with POST and a query of the same names. */
function keptSwitch(path: string, state: Record<string, boolean>, also: object = {}): Record<string, Route> {
  return {
    [`GET ${path}`]: () => ({ ...state, ...also }),
    [`POST ${path}`]: (query) => ({ ...setFrom(query, state), ...also }),
  };
}

function setFrom(query: URLSearchParams, state: Record<string, boolean>): object {
  for (const [name, value] of query) if (name in state) state[name] = value === "true";
  return state;
}
