/** What comes before the dashboard: sign-in, the first run, the launch window, and what is turned on for the user. */

import { zpDash } from "../../../common/contract/app.ts";
import type { Backend } from "../../backend/index.ts";
import type { Domain } from "../../base/domain.ts";
import type { Host } from "../../base/host.ts";
import type { Cloud } from "../../cloud/index.ts";
import type { Connectors } from "../../connectors/index.ts";
import type { Dictation } from "../../dictation/index.ts";
import type { Notifications } from "../../notifications/index.ts";
import type { Remote } from "../../remote/index.ts";
import type { Terminals } from "../../terminals/index.ts";
import type { WindowDomain } from "../window/index.ts";
import { signOutAccount } from "./account-change.ts";
import { registerFirstRun } from "./first-run.ts";
import { createLaunchGate, type LaunchGate } from "./launch-gate.ts";
import { registerSignInOperations } from "./sign-in-operations.ts";
import { registerUsageSync } from "./usage-sync-operation.ts";

const FIRST_USAGE_SYNC_MS = 4000;
const USAGE_SYNC_MS = 3_600_000;

export interface GateNeeds {
  cloud: Cloud;
  connectors: Pick<Connectors, "signOut">;
  remote: Pick<Remote, "stop">;
  backend: Backend;
  dictation: Dictation;
  notifications: Pick<Notifications, "chooseNotifications">;
  terminals: Terminals;
  window: WindowDomain;
  hidePopover(): void;
  /** Ends the session of use that analytics counts. */
  endSession(reason: "signout"): void;
  /** Sends the error reports that wait. */
  sendReports(): Promise<void>;
}

export interface Gate
  extends Domain,
    Pick<LaunchGate, "launchWindowPending" | "openLaunchWindow" | "syncAndGate"> {
  /** Signs out as when the user asks for it, and so ends on the sign-in screen. */
  signOut(): Promise<void>;
}

export function createGate(host: Host, needs: GateNeeds): Gate {
  const { account, clock, desktop, env, errors } = host;
  const { backend, window } = needs;
  const { mainWindow, router } = window;
  const gate = createLaunchGate({ env, account, backend, router, dictationGate: backend.dictationGate });
  const parts = { ...host, ...needs, gate, mainWindow, router };

  desktop.app.onSecondInstance(() =>
    router.openDashboard(undefined, { userAsked: true, reason: "second-instance" }),
  );
  backend.status.onChange((now) => now === "ready" && void router.recheckSetup());
  account.onFeaturesChanged(() => host.pages.push(zpDash.members.onAppFeaturesChanged, host.features()));

  function syncUsageHourly(): void {
    const sync = () => void gate.syncAndGate().catch((error) => errors.reportError("usage-sync", error));
    host.quit.cancelOnQuit(clock.after(FIRST_USAGE_SYNC_MS, sync));
    host.quit.cancelOnQuit(clock.every(USAGE_SYNC_MS, sync));
  }

  return {
    openLaunchWindow: gate.openLaunchWindow,
    launchWindowPending: gate.launchWindowPending,
    syncAndGate: gate.syncAndGate,
    signOut: () => signOutAccount(parts),

    operations(registry) {
      registerSignInOperations(registry, parts);
      registerFirstRun(registry, parts);
      registerUsageSync(registry, gate.syncAndGate);
      registry.handle(zpDash.members.getAppFeatures, host.features);
    },

    startSteps: { afterWindow: { "usage sync": syncUsageHourly } },
  };
}
