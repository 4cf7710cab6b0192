import type { Account } from "../base/account.ts";
import type { FlagFiles } from "../base/flag-files.ts";

export type PauseReason = "signed_out" | "onboarding" | "paused";

/** Whether the dictation key may listen. */
export interface DictationGate {
  authed: boolean;
  allowed: boolean;
  /** What the backend program is told when dictation is off. */
  reason: PauseReason;
}

export interface GateFacts {
  account: Pick<Account, "isSignedIn">;
  flags: Pick<FlagFiles, "isOnboarded">;
  dictationChosen(): boolean;
}

export async function dictationGateState({
  account,
  flags,
  dictationChosen,
}: GateFacts): Promise<DictationGate> {
  if (!(await account.isSignedIn())) return { authed: false, allowed: false, reason: "signed_out" };
  if (!flags.isOnboarded()) return { authed: true, allowed: false, reason: "onboarding" };
  return { authed: true, allowed: dictationChosen(), reason: "paused" };
}
