/** Which screen the user must see and whether dictation may listen: at launch, around a sign-in, and every hour. */

import type { Backend, DictationGate } from "../../backend/index.ts";
import type { Account } from "../../base/account.ts";
import type { PresentOptions } from "../../base/host.ts";
import type { Environment } from "../../base/system.ts";
import type { PaneRouter } from "../window/open-dashboard.ts";

export interface LaunchGateParts {
  env: Environment;
  account: Pick<Account, "isBeingDeleted" | "syncUsage">;
  backend: Pick<Backend, "setBackendActive">;
  router: Pick<PaneRouter, "createOnboarding" | "openDashboard">;
  dictationGate(): Promise<DictationGate>;
}

export interface LaunchGate {
  /** Shows sign-in to someone who is signed out. Returns whether the user is signed in. */
  enforceAuthGate(how?: PresentOptions): Promise<boolean>;
  /** Closes dictation when a sign-in has lapsed. It never shows sign-in by itself: the user may be typing. */
  syncAndGate(): Promise<void>;
  openLaunchWindow(): Promise<void>;
  /** True until the first window has been chosen, with or without success. */
  launchWindowPending(): boolean;
}

const AT_LAUNCH = { userAsked: true, reason: "launch" };

export function createLaunchGate({
  env,
  account,
  backend,
  router,
  dictationGate,
}: LaunchGateParts): LaunchGate {
  let isPending = true;

  /** The backend may not be up yet; it is told again when it becomes ready. */
  async function applyGate(): Promise<boolean> {
    const { authed, allowed, reason } = await dictationGate();
    void backend.setBackendActive(allowed, reason);
    return authed;
  }

  async function enforceAuthGate(how?: PresentOptions): Promise<boolean> {
    const isSignedIn = await applyGate();
    if (!isSignedIn) router.createOnboarding({ reason: "auth-gate", ...how });
    return isSignedIn;
  }

  return {
    enforceAuthGate,

    async syncAndGate() {
      if (account.isBeingDeleted()) return;
      const isSignedIn = await account.syncUsage();
      if (account.isBeingDeleted()) return;
      await (isSignedIn ? applyGate() : backend.setBackendActive(false, "signed_out"));
    },

    async openLaunchWindow() {
      try {
        if (!(await enforceAuthGate(AT_LAUNCH))) return;
        if (env.ZP_FORCE_ONBOARDING === "1") router.createOnboarding(AT_LAUNCH);
        else await router.openDashboard(undefined, AT_LAUNCH);
      } finally {
        isPending = false;
      }
    },

    launchWindowPending: () => isPending,
  };
}
