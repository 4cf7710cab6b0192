/** What is turned on for this user, and what that hides. */
import type { AppFeatures } from "../../common/contract/records/app.ts";

/**
 * Reads the features that the main process has sent, or null if it is no record. An older one may leave some
 * out.
 */
export function normalizeFeatures(sent: unknown): AppFeatures | null {
  if (typeof sent !== "object" || sent === null || Array.isArray(sent) || "error" in sent) return null;
  const features: Partial<Record<keyof AppFeatures, unknown>> = sent;
  const reason = features.dictationUnavailableReason;
  return {
    meetings: features.meetings === true,
    wren: features.wren === true,
    dictation: features.dictation === true,
    dictationOffered: features.dictationOffered !== false,
    dictationUnavailableReason: typeof reason === "string" ? reason.trim() : "",
  };
}

/** The classes of the page's body by which style rules hide and show things. */
export function featureMarkers({
  meetings,
  dictation,
  dictationOffered,
}: AppFeatures): Record<string, boolean> {
  return {
    "meetings-off": !meetings,
    "dictation-off": !dictation,
    "dictation-unsupported": !dictationOffered,
    "meetings-need-dictation": meetings && !dictation,
  };
}
