import type { Agents } from "../agents/index.ts";
import type { DictationGate } from "../backend/dictation-gate.ts";
import type { Backend } from "../backend/index.ts";
import type { Account } from "../base/account.ts";
import type { Analytics } from "../base/analytics.ts";
import type { AppPages } from "../base/app-pages.ts";
import type { CancelTimer, Clock } from "../base/clock.ts";
import type { ErrorReports } from "../base/error-reports.ts";
import type { FlagFiles } from "../base/flag-files.ts";
import type { PageRegistry } from "../base/page-registry.ts";
import type { Log } from "../base/reporting.ts";
import type { SecretStore } from "../base/secret-store.ts";
import type { SettingsStore } from "../base/settings-store.ts";
import type { Environment } from "../base/system.ts";
import type { Cloud } from "../cloud/index.ts";
import type { AppFeatures } from "../contract/records/app.ts";
import type { DictionaryShortcutKeeper } from "../dictation/dictionary-shortcut.ts";
import type { Dictation } from "../dictation/index.ts";
import type { Desktop } from "../platform/desktop.ts";
import type { LaunchGate } from "./gate/launch-gate.ts";
import type { Quit } from "./lifecycle/quit.ts";
import type { ThemeScheduler } from "./window/looks/theme-schedule.ts";
import type { ThemeStore } from "./window/looks/theme-store.ts";
import type { MainWindow } from "./window/main-window.ts";
import type { ChatSwitchKeys } from "./window/menu/chat-switch-keys.ts";
import type { PaneRouter } from "./window/open-dashboard.ts";

/** What everything else stands on. */
export interface Footing {
  readonly desktop: Desktop;
  readonly env: Environment;
  readonly clock: Clock;
  readonly home: string;
  readonly dataDir: string;
  /** Empty when no folder takes logs. */
  readonly logDir: string;
  readonly log: Log;
  readonly errors: ErrorReports;
  readonly registry: PageRegistry;
  readonly pages: AppPages;
  readonly settings: SettingsStore;
  readonly flags: FlagFiles;
  readonly secrets: SecretStore;
  /** A copy started only to check a change: it has no Dock tile and never takes the front. */
  readonly isQuietLaunch: boolean;
  /** Timers that run until the app quits. */
  readonly timers: CancelTimer[];
}

/** Who the person is, and what is turned on for them. */
export interface Person {
  readonly cloud: Cloud;
  readonly account: Account;
  readonly analytics: Analytics;
  readonly dictation: Dictation;
  features(): AppFeatures;
  dictationGate(): Promise<DictationGate>;
}

/** Every long-lived object of the main process. `app.ts` makes them; start-up, quit and the operations use them. */
export interface AppParts extends Footing, Person {
  readonly theme: ThemeStore;
  readonly themeSchedule: ThemeScheduler;
  readonly mainWindow: MainWindow;
  readonly router: PaneRouter;
  readonly chatSwitch: ChatSwitchKeys;
  readonly dictionaryShortcut: DictionaryShortcutKeeper;
  readonly agents: Agents;
  readonly backend: Backend;
  readonly gate: LaunchGate;
  readonly quit: Quit;
  /** The page operations are registered: windows may open. */
  letPagesIn(): void;
}
