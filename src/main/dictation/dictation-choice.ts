/** Turning dictation on and off after set-up. The user's words, expansions and history stay either way. */

import type { Answer } from "../../common/contract/answers.ts";
import { zpDash } from "../../common/contract/app.ts";
import type { AppFeatures } from "../../common/contract/records/app.ts";
import type { Backend } from "../backend/index.ts";
import type { Analytics } from "../base/analytics.ts";
import type { AppPages } from "../base/app-pages.ts";
import type { FlagFiles } from "../base/flag-files.ts";
import { type PageRegistry, refusalOf } from "../base/page-registry.ts";
import type { WindowsDictation } from "./on-windows/index.ts";

export interface DictationChoiceParts {
  flags: Pick<FlagFiles, "isOnboarded" | "saveDictationChoice">;
  features(): AppFeatures;
  backend: Pick<Backend, "activity" | "restartBackend">;
  pages: Pick<AppPages, "push">;
  analytics: Analytics;
  /** On Windows, dictation has a switch of its own. */
  windows?: Pick<WindowsDictation, "setChosen"> | null;
}

const ON = {
  event: "dictation_enabled",
  message: "Setting up dictation...",
  reason: "dictation-enabled",
} as const;
const OFF = {
  event: "dictation_disabled",
  message: "Turning dictation off...",
  reason: "dictation-disabled",
} as const;

export function registerDictationChoice(registry: PageRegistry, parts: DictationChoiceParts): void {
  const { flags, features, backend } = parts;
  registry.handle(zpDash.members.enableDictation, () => choose(true));
  registry.handle(zpDash.members.disableDictation, () => choose(false));

  async function choose(isWanted: boolean): Promise<Answer<AppFeatures>> {
    if (parts.windows) {
      try {
        await parts.windows.setChosen(isWanted);
      } catch (error) {
        return refusalOf(error);
      }
      parts.analytics.track((isWanted ? ON : OFF).event, {});
      return { ok: true, ...features() };
    }
    const obstacle = obstacleTo(isWanted);
    if (obstacle) return { ok: false, error: obstacle };
    if (!flags.saveDictationChoice(isWanted))
      return { ok: false, error: "Could not save the choice. Try again." };

    const { event, message, reason } = isWanted ? ON : OFF;
    parts.analytics.track(event, {});
    // The backend reads the choice as it starts, and only then loads its models or leaves their memory free.
    backend.restartBackend(message, reason);
    parts.pages.push(zpDash.members.onAppFeaturesChanged, features());
    return { ok: true, ...features() };
  }

  function obstacleTo(isWanted: boolean): string | null {
    const { dictationOffered, dictationUnavailableReason } = features();
    if (!flags.isOnboarded()) return "Finish setting up Tamsel first.";
    if (isWanted && !dictationOffered)
      return dictationUnavailableReason || "Dictation does not run on this Mac.";
    const { meetingRecordingId, dictationState } = backend.activity();
    const isRecording = meetingRecordingId !== null || dictationState !== "idle";
    return isRecording ? "Stop the current recording or dictation first." : null;
  }
}
