/** What is turned on for this person, and what that hides. */
import type { AppFeatures } from "../../contract/records/app.ts";
import type { ScreenName } from "./screens.ts";

/** Null for anything that is no record. An older main process names fewer features. */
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

/** Dictation that is merely turned off stays in reach: its screen is where it is turned on. */
export function isHidden(screen: ScreenName, features: AppFeatures | null): boolean {
  if (!features) return false;
  return (
    (screen === "meetings" && !features.meetings) || (screen === "dictation" && !features.dictationOffered)
  );
}

/** The classes of the page's body that styles hide and show things by. */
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

/** The feature that a person meets by opening a screen, as analytics names it. */
export function exposedFeature(screen: ScreenName, features: AppFeatures | null): string | null {
  if (screen === "help") return "support";
  if (screen === "meetings") return features?.meetings && features.dictation ? screen : null;
  if (screen === "dictation") return features?.dictation ? screen : null;
  return screen === "agents" || screen === "connectors" ? screen : null;
}
