/** What dictation lacks on a computer that the first onboarding set up, which promised it to everybody. */

import { fieldsOf } from "../../../common/rules/loose-json.ts";
import type { Desktop } from "../../../platform/desktop.ts";
import type { Backend } from "../../backend/index.ts";

const STATUS_MS = 2000;

export type UnfinishedSetup = "permissions" | "speech-model" | null;

export interface SetupCheckParts {
  permissions: Pick<Desktop["permissions"], "mediaAccess">;
  backend: Pick<Backend, "backendPermissionStatus" | "backendRequest" | "waitForBackendPermissionCheck">;
}

/** What can't be found out counts as there, so that nobody is sent back to set-up for nothing. */
export async function unfinishedSetup({ permissions, backend }: SetupCheckParts): Promise<UnfinishedSetup> {
  if (permissions.mediaAccess("microphone") !== "granted") return "permissions";
  if (!(await backend.waitForBackendPermissionCheck())) return null;
  const { accessibility } = await backend.backendPermissionStatus().catch(() => ({ accessibility: true }));
  if (!accessibility) return "permissions";

  const { status, data } = await backend.backendRequest("GET", "/api/model/status", null, STATUS_MS);
  const { appleSpeech, present, ready } = fieldsOf(status === 200 && data);
  const { macos_ok, available } = fieldsOf(appleSpeech);
  return macos_ok === true && available === true && !present && !ready ? "speech-model" : null;
}
