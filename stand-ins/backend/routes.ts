/** What the backend's stand-in answers. It keeps its switches and lists, and hears nothing without a scenario. */

import type { BackendEvent, BackendResult } from "../../src/common/contract/records/backend.ts";
import { fieldsOf } from "../../src/common/rules/loose-json.ts";
import { readJsonFile, writeWhole } from "../../src/main/base/files/whole-file.ts";
import { createDictationHalf } from "./dictation.ts";
import { type Half, keptSwitch, type Program, Refusal, type Route, setFrom } from "./half.ts";
import { keepLists } from "./lists.ts";
import { createMacHalf } from "./mac.ts";
import { createMeetingsHalf } from "./meetings.ts";
import type { BackendScenario } from "./scenario.ts";

const HALVES: ((program: Program) => Half)[] = [createDictationHalf, createMeetingsHalf, createMacHalf];

/** Routes whose answer nobody reads. */
const ACKNOWLEDGED = [
  "/api/audio/refresh",
  "/api/diagnostics/config",
  "/api/permissions/prompt-accessibility",
];

export interface Routes {
  answer(route: string, query: URLSearchParams, body: Record<string, unknown> | null): BackendResult;
  play(scenario: BackendScenario): void;
}

export function createRoutes(parts: {
  emit(event: BackendEvent): void;
  scenario(): BackendScenario;
}): Routes {
  // The files lie beside the account's database, so that they outlast a restart.
  const beside = (name: string) => process.env.ZP_DB_PATH && `${process.env.ZP_DB_PATH}.${name}.json`;
  const nudgesFile = beside("nudges");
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
  const program = { ...parts, lists: keepLists(beside("lists")) };
  const halves = HALVES.map((create) => create(program));

  const routes: Record<string, Route> = {
    ...Object.fromEntries(ACKNOWLEDGED.map((path) => [`POST ${path}`, () => ({ ok: true })])),
    "GET /api/health": () => ({ ok: true }),
    "GET /api/permissions": () => ({ accessibility: true }),
    "GET /api/screen-ocr-status": () => ({ permission: true }),
    ...keptSwitch("/api/screen-context", { enabled: false }),

    "GET /api/agent-nudge/config": () => nudges,
    "POST /api/agent-nudge": setNudges,
    "POST /api/agent-nudge/config": setNudges,

    "POST /api/agent-memory/embed": () => ({ vectors: [] }),
    ...Object.assign({}, ...halves.map((half) => half.routes)),
  };

  return {
    answer(route, query, body) {
      const cut = route.lastIndexOf("/");
      const own = routes[route] ?? halves.map((half) => half.routeFor?.(route)).find(Boolean);
      const [answer, id] = own
        ? [own, ""]
        : [routes[`${route.slice(0, cut)}/:id`], decodeURIComponent(route.slice(cut + 1))];
      if (!answer) return { status: 404, data: { detail: "Not Found" } };
      try {
        return { status: 200, data: answer(query, body ?? {}, id) };
      } catch (error) {
        if (error instanceof Refusal) return { status: error.status, data: { detail: error.message } };
        throw error;
      }
    },
    play(scenario) {
      for (const half of halves) half.play?.(scenario);
    },
  };
}
