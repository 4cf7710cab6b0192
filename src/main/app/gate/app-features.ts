/** What is turned on for this user on this computer. Worked out anew for every question. */

import type { AppFeatures } from "../../../common/contract/records/app.ts";
import type { Account } from "../../base/account.ts";
import type { FlagFiles } from "../../base/flag-files.ts";
import type { DictationSupport } from "../../dictation/index.ts";

export interface FeatureFacts {
  account: Pick<Account, "features">;
  flags: Pick<FlagFiles, "onboardedFlow" | "onboardedWithDictation">;
}

export function currentAppFeatures(
  { account, flags }: FeatureFacts,
  support: DictationSupport,
  /** Dictation on Windows, which needs no backend program and has a switch of its own. */
  onWindows?: { isChosen(): boolean } | null,
): AppFeatures {
  if (onWindows) {
    const dictation = onWindows.isChosen();
    return { meetings: false, dictation, dictationOffered: true, dictationUnavailableReason: "" };
  }
  const granted = account.features();
  // The first onboarding showed Meetings to everyone whose chip could run them, and they keep it.
  const keepsMeetings = flags.onboardedFlow() === 1 && (support.supported || support.reason !== "chip");
  return {
    meetings: keepsMeetings || (support.supported && granted?.meetings === true),
    dictation: support.supported && flags.onboardedWithDictation(),
    dictationOffered: support.supported,
    dictationUnavailableReason: support.supported ? "" : support.message,
    // Wren can talk on any system. Only to see the screen and to work other apps it needs a Mac, and says so.
    wren: granted?.wren === true,
  };
}
