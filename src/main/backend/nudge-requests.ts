/**
 * The requests about the notification switches. Where there is no backend, the main process keeps the switches in a file
 * and answers as the backend would, so that Settings and onboarding ask in one way everywhere.
 */

import type { BackendResult, NotificationSwitches } from "../../common/contract/records/backend.ts";
import { fieldsOf } from "../../common/rules/loose-json.ts";
import { readJsonFile, refusalIn, setAside, writeWhole } from "../base/files/whole-file.ts";
import { messageOf } from "../base/page-registry.ts";
import type { ReportError } from "../base/reporting.ts";
import type { BackendRequester } from "./backend-rpc.ts";

const CONFIG = "/api/agent-nudge/config";
const CHANGEABLE: Record<string, (keyof NotificationSwitches)[]> = {
  "/api/agent-nudge": ["enabled"],
  [CONFIG]: ["popup", "sound"],
};
const DEFAULTS: NotificationSwitches = { enabled: true, popup: true, sound: true };

interface NudgeRequestParts {
  request: BackendRequester;
  /** Null where the backend keeps the switches. */
  file: string | null;
  report: ReportError;
  /** Called with the switches that an answer names, whoever has asked. */
  heard(switches: Partial<NotificationSwitches>): void;
}

/** Any other request goes on to the backend as it is. */
export function createNudgeAwareRequest({
  request,
  file,
  report,
  heard,
}: NudgeRequestParts): BackendRequester {
  return async (method, path, ...more) => {
    if (!Object.hasOwn(CHANGEABLE, path.split("?")[0]!)) return request(method, path, ...more);
    const result = file ? answerFromFile(file, method, path, report) : await request(method, path, ...more);
    if (result.status === 200) heard(switchesIn(result.data));
    return result;
  };
}

function switchesIn(data: unknown): Partial<NotificationSwitches> {
  const { enabled, popup, sound } = fieldsOf(data);
  return Object.fromEntries(
    Object.entries({ enabled, popup, sound }).filter(([, value]) => typeof value === "boolean"),
  );
}

function answerFromFile(file: string, method: string, path: string, report: ReportError): BackendResult {
  const { pathname, searchParams } = new URL(path, "http://backend");
  const found = readJsonFile(file);
  const refusal = refusalIn(found);
  if (refusal) return { status: 500, data: { error: messageOf(refusal) } };
  const stored = { ...DEFAULTS, ...switchesIn(found.state === "read" && found.value) };
  if (method === "GET" && pathname === CONFIG) return { status: 200, data: stored };
  if (method !== "POST") return { status: 404, data: { error: "Not found" } };

  const asked = (CHANGEABLE[pathname] ?? []).filter((key) =>
    /^(true|false)$/.test(searchParams.get(key) ?? ""),
  );
  if (asked.length === 0) return { status: 400, data: { error: "Nothing to change" } };
  for (const key of asked) stored[key] = searchParams.get(key) === "true";
  try {
    if (found.state === "damaged")
      report("agent-notifications", new Error(`${setAside(file)} could not be read.`));
    writeWhole(file, JSON.stringify(stored));
    return { status: 200, data: stored };
  } catch (error) {
    return { status: 500, data: { error: messageOf(error) } };
  }
}
