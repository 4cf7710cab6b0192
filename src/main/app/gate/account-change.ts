/** What follows when someone has signed in or out. The change itself holds whichever of these steps fails. */

import type { Backend } from "../../backend/index.ts";
import type { Analytics } from "../../base/analytics.ts";
import type { ReportError } from "../../base/reporting.ts";
import type { Cloud } from "../../cloud/index.ts";
import type { Connectors } from "../../connectors/index.ts";
import type { Remote } from "../../remote/index.ts";
import type { Terminals } from "../../terminals/index.ts";
import type { MainWindow } from "../window/main-window.ts";
import type { PaneRouter } from "../window/open-dashboard.ts";
import type { LaunchGate } from "./launch-gate.ts";
import { runSteps } from "./steps.ts";

export interface AccountChangeParts {
  cloud: Pick<Cloud, "auth" | "resetCaches">;
  connectors: Pick<Connectors, "signOut">;
  remote: Pick<Remote, "stop">;
  backend: Pick<Backend, "restartBackendForAccountChange" | "setBackendActive">;
  terminals: Pick<Terminals, "stopAgentTerminals">;
  gate: Pick<LaunchGate, "enforceAuthGate" | "syncAndGate">;
  mainWindow: Pick<MainWindow, "activePane" | "destroyPane" | "presentMainWindow">;
  router: Pick<PaneRouter, "openDashboard">;
  /** The menu-bar popover, whose figures are the user's. */
  hidePopover(): void;
  analytics: Analytics;
  endSession(reason: "signout"): void;
  sendReports(): Promise<void>;
  errors: { reportError: ReportError };
}

/** How the user came in, as analytics counts it. */
export type SignInMethod = {
  method: "email" | "google";
  mode: "signup" | "login" | "reset";
  is_new_account?: boolean;
};

export function afterSignIn(parts: AccountChangeParts, signIn: SignInMethod, reason: string): Promise<void> {
  const { cloud, remote, backend, gate, mainWindow } = parts;
  return runSteps(
    "sign-in",
    [
      { name: "caches", run: cloud.resetCaches },
      // A session that lapsed has left its user's phones connected, and its dashboard behind the sign-in screen.
      { name: "phones", run: remote.stop },
      { name: "old dashboard", run: () => mainWindow.destroyPane("dashboard") },
      { name: "backend", run: backend.restartBackendForAccountChange },
      { name: "count", run: () => parts.analytics.track("signin_completed", signIn) },
      { name: "gate", holds: true, run: () => gate.enforceAuthGate({ userAsked: true, reason }) },
      { name: "usage sync", run: gate.syncAndGate },
      { name: "waiting reports", run: parts.sendReports },
      { name: "window", run: () => signIn.method === "google" && presentAfterGoogleSignIn(parts) },
    ],
    parts.errors.reportError,
  );
}

/** The user may have closed the window meanwhile, and with it the page that would have led them on. */
async function presentAfterGoogleSignIn({ mainWindow, router }: AccountChangeParts): Promise<void> {
  const how = { userAsked: true, reason: "google-sign-in" };
  if (mainWindow.activePane()) mainWindow.presentMainWindow(how);
  else await router.openDashboard(undefined, how);
}

/** Chats that run go on: they belong to the projects, not to the account. */
export function signOutAccount({
  cloud,
  connectors,
  remote,
  backend,
  terminals,
  gate,
  mainWindow,
  hidePopover,
  endSession,
  errors,
}: AccountChangeParts): Promise<void> {
  return runSteps(
    "sign-out",
    [
      // This comes first, while the account that the time is counted for is still signed in.
      { name: "time of use", run: () => endSession("signout") },
      { name: "connectors", run: connectors.signOut },
      { name: "phones", run: remote.stop },
      { name: "session", run: cloud.auth.signOut },
      { name: "caches", run: cloud.resetCaches },
      { name: "dictation key", holds: true, run: () => backend.setBackendActive(false, "signed_out") },
      { name: "backend", run: backend.restartBackendForAccountChange },
      { name: "agent terminals", run: terminals.stopAgentTerminals },
      { name: "dashboard", run: () => mainWindow.destroyPane("dashboard") },
      { name: "popover", run: hidePopover },
      {
        name: "gate",
        holds: true,
        run: () => gate.enforceAuthGate({ userAsked: true, reason: "auth-sign-out" }),
      },
    ],
    errors.reportError,
  );
}
