/**
 * What every domain stands on. `app/` makes the one host; what a domain needs of other domains is handed over beside
 * it.
 */
import type { AppFeatures, DashboardView } from "../../common/contract/records/app.ts";
import type { SmallWindowName } from "../../common/contract/small-windows.ts";
import type { AppWindow, Desktop, Os, Page } from "../../platform/desktop.ts";
import type { Account } from "./account.ts";
import type { Analytics } from "./analytics.ts";
import type { AppPages } from "./app-pages.ts";
import type { CancelTimer, Clock } from "./clock.ts";
import type { ErrorReports } from "./error-reports.ts";
import type { FlagFiles } from "./flag-files.ts";
import type { RunPlainly } from "./programs/run-program.ts";
import type { Log } from "./reporting.ts";
import type { SecretStore } from "./secret-store.ts";
import type { SettingsStore } from "./settings-store.ts";
import type { PrepareSmallWindow, SmallWindow } from "./small-window.ts";
import type { Environment } from "./system.ts";

/** The part of the host that needs no account and no window, and so exists first. */
export interface Services {
  readonly os: Os;
  readonly env: Environment;
  readonly home: string;
  readonly dataDir: string;
  /** Empty when no folder takes logs. */
  readonly logDir: string;
  /** True for a copy started only to check a change: it has no Dock tile and never takes the front. */
  readonly isQuietLaunch: boolean;
  readonly clock: Clock;
  readonly log: Log;
  /** For short runs of outside programs: to start one here would hold up every window. */
  readonly run: RunPlainly;
  readonly errors: ErrorReports;
  readonly settings: SettingsStore;
  readonly flags: FlagFiles;
  readonly secrets: SecretStore;
  readonly desktop: Desktop;
  readonly pages: AppPages;
}

/** Making a domain only wires it up: `features` and `mainWindow` answer once start-up has begun. */
export interface Host extends Services {
  readonly account: Account;
  readonly analytics: Analytics;
  /** What is turned on for this user on this computer, worked out anew for every question. */
  features(): AppFeatures;
  readonly mainWindow: MainWindowAccess;
  /** Each call gives a window of its own, so a domain keeps the one it got. */
  smallWindow(name: SmallWindowName, prepare?: PrepareSmallWindow): SmallWindow;
  readonly quit: Quit;
}

export interface MainWindowAccess {
  /** Null while no window is open. */
  window(): AppWindow | null;
  /** The dashboard's page, shown or not. */
  dashboard(): Page | null;
  /** Shows sign-in or onboarding instead to a user who is not that far. False when the app is closing. */
  openDashboard(view?: DashboardView, how?: PresentOptions): Promise<boolean>;
}

export interface PresentOptions {
  /** Only the user's own action may bring the window to the front. */
  userAsked?: boolean;
  /** A word for the log. */
  reason?: string;
}

export interface Quit {
  /** For a shutdown, a signal or an update, where nobody is there to be asked. */
  quitWithoutAsking(): void;
  /** Quitting has been decided, for good. Nothing is started again from then on. */
  isQuitting(): boolean;
  /**
   * Whether the app is quitting. Not while it stays open for chats that could not be saved, so that the user can copy
   * them.
   */
  isClosing(): boolean;
  /** Lets a timer run until the quit's `release` phase. */
  cancelOnQuit(timer: CancelTimer): void;
}
