/** Asks for the permissions that a recording needs, and reads afterwards what the user has decided. */
import type { MeetingsModel } from "./model.ts";

const PANE_OPENS_MS = 1200;

export async function allowMicrophone(model: MeetingsModel): Promise<void> {
  await window.zpDash.requestMic().catch(() => {});
  await model.readPermissions();
}

export async function openCaptureSettings(model: MeetingsModel): Promise<void> {
  await window.zpDash.openMeetingCaptureSettings().catch(() => {});
  await new Promise((resolve) => setTimeout(resolve, PANE_OPENS_MS));
  await model.readPermissions();
}

/** A permission that has not been read yet is neither granted nor missing. */
export const isGranted = (permission: string): boolean => permission === "granted";
export const isMissing = (permission: string): boolean => !isGranted(permission) && permission !== "unknown";
