/** Which of the system's permissions the features that are turned on need. Only macOS asks for any. */
import type { AppFeatures, PermissionStatus } from "../../common/contract/records/app.ts";
import { onMac } from "./platform-words.ts";

/** Until the features are known, every one counts as on. */
export function permissionNeeds(features: AppFeatures | null): Record<keyof PermissionStatus, boolean> {
  const { dictation = true, meetings = true, wren = false } = features ?? {};
  return {
    microphone: onMac() && (dictation || meetings || wren),
    accessibility: onMac() && dictation,
    screen: onMac() && (dictation || meetings),
  };
}

export function anyPermissionNeeded(features: AppFeatures | null): boolean {
  return Object.values(permissionNeeds(features)).includes(true);
}
