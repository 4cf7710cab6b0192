import type { Os } from "../../platform/desktop.ts";

export interface PlatformFeatures {
  /** Windows dictates without the backend program. */
  localBackend: boolean;
  appUpdates: boolean;
}

export function platformFeatures(os: Os): PlatformFeatures {
  return { localBackend: os !== "win32", appUpdates: os === "darwin" };
}
