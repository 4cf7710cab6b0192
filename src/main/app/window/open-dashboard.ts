/** Decides which pane answers a request to show the app. */

import { zpDash } from "../../../common/contract/app.ts";
import { zp } from "../../../common/contract/onboarding.ts";
import type { DashboardView } from "../../../common/contract/records/app.ts";
import type { Page } from "../../../platform/desktop.ts";
import type { Account } from "../../base/account.ts";
import type { Analytics } from "../../base/analytics.ts";
import type { FlagFiles } from "../../base/flag-files.ts";
import type { PresentOptions } from "../../base/host.ts";
import type { PageRegistry } from "../../base/page-registry.ts";
import type { SettingsStore } from "../../base/settings-store.ts";
import type { Dictation } from "../../dictation/index.ts";
import { consumePermissionIdentityReview } from "../settings/permission-review.ts";
import type { MainWindow } from "./main-window.ts";

export interface PaneRouterParts {
  mainWindow: Pick<MainWindow, "activePane" | "attachPane" | "destroyPane" | "pane" | "presentMainWindow">;
  registry: Pick<PageRegistry, "push">;
  account: Pick<Account, "isSignedIn">;
  dictation: Pick<Dictation, "support" | "unfinishedSetup">;
  flags: Pick<FlagFiles, "onboardedFlow">;
  settings: SettingsStore;
  analytics: Analytics;
  /** A page calls its operations as soon as it loads, so none is made before they are registered. */
  windowIpcReady: Promise<void>;
  isClosing(): boolean;
}

export interface PaneRouter {
  /** Shows sign-in or onboarding instead to someone who is not that far. False when the app is closing. */
  openDashboard(view?: DashboardView, how?: PresentOptions): Promise<boolean>;
  /** `updateMode` pins the pane to the speech model's one-time update. */
  createOnboarding(how?: PresentOptions & { updateMode?: boolean }): void;
  isUpdateMode(): boolean;
  /** For a dashboard that opened before the backend program could say what an older set-up lacks. */
  recheckSetup(): Promise<void>;
}

export function createPaneRouter(parts: PaneRouterParts): PaneRouter {
  const { mainWindow, registry, dictation } = parts;
  let isUpdateMode = false;
  /** The pane that waits for the speech model. */
  let updatePage: Page | null = null;

  async function openDashboard(view?: DashboardView, options?: PresentOptions): Promise<boolean> {
    await parts.windowIpcReady;
    const lack = await whatIsLacking();
    // Asked last: the app may have begun to quit during either wait.
    if (parts.isClosing()) return false;

    const how = { reason: "dashboard", ...options };
    if (lack) createOnboarding({ ...how, updateMode: lack === "speech-model" });
    else showDashboard(view, how);
    return true;
  }

  async function recheckSetup(): Promise<void> {
    const isDue = () => !parts.isClosing() && mainWindow.activePane() === "dashboard";
    if (!isDue()) return;
    const lack = await whatIsLacking();
    // A user who only has to sign in again isn't interrupted.
    if (isDue() && (lack === "permissions" || lack === "speech-model"))
      createOnboarding({ reason: "post-ready-routing", updateMode: lack === "speech-model" });
  }

  async function whatIsLacking() {
    if (!(await parts.account.isSignedIn())) return "sign-in";
    const flow = parts.flags.onboardedFlow();
    if (flow === 0) return "onboarding";
    // Since the second flow dictation is optional, and never keeps the user from the dashboard.
    return flow === 1 && dictation.support().supported ? dictation.unfinishedSetup() : null;
  }

  function showDashboard(asked: DashboardView | undefined, how: PresentOptions): void {
    isUpdateMode = false;
    parts.analytics.track("app_opened");
    const page = mainWindow.attachPane("dashboard");
    const view = asked ?? (consumePermissionIdentityReview(parts.settings) ? "settings" : undefined);
    if (view) registry.push(page, zpDash.members.onShowView, view);
    mainWindow.presentMainWindow(how);
  }

  function createOnboarding({
    updateMode = false,
    ...how
  }: PresentOptions & { updateMode?: boolean } = {}): void {
    if (parts.isClosing()) return;
    isUpdateMode = updateMode;
    // A pane that waits for the speech model can't go back to sign-in, so it is made anew.
    if (!updateMode && updatePage && updatePage === mainWindow.pane("onboarding"))
      mainWindow.destroyPane("onboarding");
    // A new pane asks for the mode itself, before its first paint.
    const existing = mainWindow.pane("onboarding");
    const page = mainWindow.attachPane("onboarding");
    if (updateMode) updatePage = page;
    mainWindow.presentMainWindow({ reason: "onboarding", ...how });
    if (existing && updateMode) registry.push(existing, zp.members.onUpdateMode);
  }

  return { openDashboard, createOnboarding, recheckSetup, isUpdateMode: () => isUpdateMode };
}
