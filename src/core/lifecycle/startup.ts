/**
 * What happens at the start, in order, while the desktop is still getting ready. The window waits for every step
 * before its own, so a step starts its slow work and leaves it running; one that needs a window awaits `whenReady`.
 */
import { within } from "../../base/clock.ts";
import { platformFeatures } from "../../base/platform-features.ts";
import { zpDash } from "../../contract/zp-dash.ts";
import { trackFirstLaunchOnce } from "../../reports/launch-analytics.ts";
import { startRendererMemoryTrim } from "../../reports/renderer-memory-trim.ts";
import { getTheme } from "../../rules/looks/agent-appearance.ts";
import type { AppParts } from "../app-parts.ts";
import { appOperations } from "../operations/app-operations.ts";
import { registerPageOperations } from "../operations/page-operations.ts";
import { restoreLoginItem } from "../settings/login-item.ts";
import { preparePermissionIdentityReview } from "../settings/permission-review.ts";
import { buildApplicationMenu } from "../window/menu/application-menu.ts";
import type { Step } from "./steps.ts";

/**
 * Milliseconds, handed to macOS as the `NSInitialToolTipDelay` default in `settleOnMac`.
 */
const TOOLTIP_DELAY_MS = 400;
/**
 * Upper bound on what the "dictation support" step may cost the launch, since that step holds back
 * the ones after it.
 */
const DICTATION_PROBE_LAUNCH_WAIT_MS = 1500;
const FIRST_USAGE_SYNC_MS = 4000;
/**
 * One hour: 60 × 60 × 1000 ms.
 */
const USAGE_SYNC_MS = 3_600_000;

/**
 * The array order is the start order, so moving an entry changes what the later ones can rely on.
 * Functions handed over bare, such as `parts.themeSchedule.start` and `backend.ensureBackend`,
 * lose their object on the way and must not depend on `this`.
 */
export function startupSteps(parts: AppParts): Step[] {
  const { desktop, clock, backend, timers } = parts;
  const { app } = desktop;
  const { localBackend } = platformFeatures(app.os);

  return [
    { name: "notification switches" },
    { name: "dictation probe", run: () => parts.dictation.probe() },
    { name: "analytics spool" },
    { name: "activity tick" },
    { name: "analytics checkpoints" },
    { name: "dev servers of the last run" },
    { name: "crash dumps" },
    { name: "login item", run: () => restoreLoginItem(app, parts.dataDir) },
    { name: "dashboard memory trim", run: () => trimDashboardMemory(parts) },
    { name: "notification tones" },
    { name: "Dock", run: () => settleOnMac(parts) },
    { name: "dictation display" },
    {
      name: "permission review",
      run: () => preparePermissionIdentityReview(app, parts.settings, parts.flags),
    },
    // Before any window, so that the first paint has the right tone.
    { name: "theme schedule", run: parts.themeSchedule.start },
    { name: "native theme", run: () => app.setTone(getTheme(parts.theme.get()).tone) },
    { name: "first launch", run: () => trackFirstLaunchOnce({ ...parts, app }) },
    // Onboarding and the backend both start with this answer.
    {
      name: "dictation support",
      holds: true,
      // Because this step holds the rest, a probe that hangs would hang the launch. After 1500 ms
      // the wait ends with `undefined` and the next steps go on without an answer.
      run: () => within(clock, DICTATION_PROBE_LAUNCH_WAIT_MS, parts.dictation.probe(), undefined),
    },
    { name: "application menu", run: () => installMenu(parts) },
    { name: "page operations", run: () => answerPages(parts) },
    { name: "remote access" },
    { name: "voice agent" },
    {
      name: "dictionary shortcut",
      // The chain stops at the first falsy value, so the shortcut is resumed just on macOS and
      // just when dictation offers `quickAdd`.
      run: () => app.os === "darwin" && parts.dictation.quickAdd && parts.dictionaryShortcut.resume(),
    },
    { name: "tray" },
    { name: "dictation windows" },
    { name: "battery warnings" },
    { name: "sleep preventer" },
    { name: "meeting reminders" },
    { name: "agents", run: parts.agents.start },
    { name: "agent tool sockets" },
    { name: "power recovery", run: () => backend.registerPowerRecovery(desktop.power) },
    { name: "diagnostic uploader" },
    // Before the backend, which would open that account's database.
    { name: "unfinished account deletion" },
    { name: "backend", run: backend.ensureBackend },
    { name: "launch window", run: () => app.whenReady().then(parts.gate.openLaunchWindow) },
    { name: "hourly usage snapshot" },
    { name: "usage sync", run: () => syncUsageHourly(parts) },
    { name: "diagnostic campaign" },
    { name: "backend watch", run: () => localBackend && timers.push(backend.startWatch()) },
    { name: "update check" },
  ];
}

/**
 * Hands the trim two functions instead of values, so that it can read the window and the idle time
 * afresh whenever it decides. What it returns joins the shared `timers` list.
 */
function trimDashboardMemory({ desktop, clock, log, mainWindow, timers }: AppParts): void {
  // This step comes before the launch window, so there may be no window yet; looking it up on each
  // call also copes with one that is replaced later.
  const windowState = () => {
    const window = mainWindow.window();
    // Without a window the falsy value itself is returned, not an object. A minimized window
    // counts as not shown even if the system still calls it visible.
    return window && { shown: window.isVisible() && !window.isMinimized(), focused: window.isFocused() };
  };
  const idleSeconds = () => desktop.power.idleSeconds();
  timers.push(
    startRendererMemoryTrim({ clock, log, dashboard: mainWindow.dashboard, windowState, idleSeconds }),
  );
}

/**
 * A quiet launch takes the accessory policy, under which macOS shows no Dock tile; any other
 * launch asks for the tile explicitly.
 */
function settleOnMac({ desktop: { app }, isQuietLaunch }: AppParts): void {
  if (app.os !== "darwin") return;
  app.registerUserDefault("NSInitialToolTipDelay", TOOLTIP_DELAY_MS);
  // Earlier versions hid the tile, and the system remembers that until it is told otherwise.
  if (isQuietLaunch) app.setActivationPolicy("accessory");
  else app.showInDock();
}

/**
 * Connects the menu's commands to the parts that carry them out. The callbacks look up the router
 * and the pages on a click, so the menu can be installed before any window exists.
 */
function installMenu({ desktop, pages, router, chatSwitch }: AppParts): void {
  const menu = buildApplicationMenu(desktop.app.os, {
    openSettings: () => router.openDashboard("settings", { userAsked: true, reason: "menu-settings" }),
    toggleRadio: () => pages.push(zpDash.members.onRadioToggle, undefined),
    stepChatSwitch: chatSwitch.stepChatSwitch,
  });
  desktop.menu.setApplication(menu);
}

/**
 * The receiver is set and the operations are registered in one synchronous run, so no page call
 * can be handled between the two. `letPagesIn` is called last, once every entry has been tried.
 */
function answerPages(parts: AppParts): void {
  const { desktop, registry, errors } = parts;
  desktop.bridge.setReceiver(registry.receiver);
  registerPageOperations({
    registry,
    operations: appOperations(parts),
    reportError: errors.reportError,
    ready: parts.letPagesIn,
  });
}

function syncUsageHourly({ clock, errors, gate, timers }: AppParts): void {
  // A timer doesn't wait for the promise, so a failure is caught here and reported; otherwise it
  // would surface as an unhandled rejection. The next round still comes.
  const sync = () => void gate.syncAndGate().catch((error) => errors.reportError("usage-sync", error));
  // Both timers count from this step, so the early sync after 4 seconds doesn't push back the
  // hourly rounds. Both go into `timers` with the app's other ones.
  timers.push(clock.after(FIRST_USAGE_SYNC_MS, sync), clock.every(USAGE_SYNC_MS, sync));
}
