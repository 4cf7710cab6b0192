/** The main window with its panes, its looks and its menu. */
import { randomUUID } from "node:crypto";
import { join } from "node:path";
import { zpDash } from "../../../common/contract/app.ts";
import { pageReports } from "../../../common/contract/page-reports.ts";
import type { AppTheme } from "../../../common/contract/records/app.ts";
import { getTheme } from "../../../common/rules/looks/agent-appearance.ts";
import type { Domain } from "../../base/domain.ts";
import type { Host } from "../../base/host.ts";
import { modesArgument } from "../../clis/index.ts";
import type { Cloud } from "../../cloud/index.ts";
import type { Dictation } from "../../dictation/index.ts";
import { registerThemeOperations } from "./looks/theme-operations.ts";
import { createThemeSchedule } from "./looks/theme-schedule.ts";
import { createThemeStore } from "./looks/theme-store.ts";
import { hostLook } from "./looks/window-looks.ts";
import { createMainWindow, type MainWindow } from "./main-window.ts";
import { buildApplicationMenu } from "./menu/application-menu.ts";
import { registerChatNavigation } from "./menu/chat-navigation.ts";
import { type ChatSwitchKeys, createChatSwitchKeys } from "./menu/chat-switch-keys.ts";
import { createPaneRouter, type PaneRouter } from "./open-dashboard.ts";
import { cloudArgs, onboardingArgs } from "./pane-arguments.ts";
import { registerWindowOperations } from "./window-operations.ts";

const TOOLTIP_DELAY_MS = 400;

export interface WindowNeeds {
  cloud: Pick<Cloud, "config">;
  dictation: Pick<Dictation, "support" | "unfinishedSetup">;
  /** For what is drawn outside the app's own pages. */
  themeChanged(): void;
}

export interface WindowDomain extends Domain {
  readonly mainWindow: MainWindow;
  readonly router: PaneRouter;
  theme(): AppTheme;
}

export function createWindow(host: Host, { cloud, dictation, themeChanged }: WindowNeeds): WindowDomain {
  const { os, clock, desktop, pages, settings } = host;
  const registry = { push: pages.pushTo };
  const operationsRegistered = Promise.withResolvers<void>();

  const theme = createThemeStore(settings);
  const themeSchedule = createThemeSchedule({
    clock,
    settings,
    theme,
    publish: (schedule) => pages.push(zpDash.members.onThemeScheduleChanged, schedule),
  });
  const runArgument = `--zp-app-run=${randomUUID()}`;
  const mainWindow = createMainWindow({
    desktop,
    theme,
    log: host.log,
    isQuietLaunch: host.isQuietLaunch,
    bridgesFolder: join(desktop.app.resourcesPath, "bridges"),
    paneArguments: (name) =>
      name === "dashboard"
        ? [runArgument, modesArgument(), ...cloudArgs(cloud)]
        : onboardingArgs({ cloud, dictation }),
  });
  const router = createPaneRouter({
    mainWindow,
    registry,
    dictation,
    settings,
    flags: host.flags,
    account: host.account,
    analytics: host.analytics,
    windowIpcReady: operationsRegistered.promise.then(desktop.app.whenReady),
    isClosing: host.quit.isClosing,
  });
  const chatSwitch = createChatSwitchKeys({ os, windows: desktop.windows, mainWindow, registry });

  theme.onChange((now) => {
    announceTheme(host, now);
    themeChanged();
  });
  desktop.app.onActivate(themeSchedule.tick);
  desktop.power.on("resume", themeSchedule.tick);

  return {
    mainWindow,
    router,
    theme: theme.get,

    operations(registry) {
      const { window, glass, alignButtons } = mainWindow;
      registerWindowOperations(registry, { mainWindow: window, glass, alignButtons });
      registerThemeOperations(registry, themeSchedule);
      registry.handle(pageReports.members.appTheme, () => theme.get());
      registry.onNotice(zpDash.members.chatSwitchDone, chatSwitch.chatSwitchDone);
      registerChatNavigation(registry, {
        os,
        clock,
        windows: desktop.windows,
        shortcuts: desktop.shortcuts,
      });
    },

    startSteps: {
      prepare: {
        Dock: () => os === "darwin" && setUpDock(host),
        "theme schedule": themeSchedule.start,
        "native theme": () => desktop.app.setLook(hostLook(theme.get())),
      },
      serve: {
        "application menu": () => installMenu(host, chatSwitch),
        "allow panes": operationsRegistered.resolve,
      },
    },
    quitSteps: { release: { "theme schedule": themeSchedule.stop } },
  };
}

function announceTheme({ analytics, desktop, pages }: Host, theme: AppTheme): void {
  const { tone } = getTheme(theme);
  desktop.app.setLook(hostLook(theme));
  pages.push(pageReports.members.toneChanged, tone);
  pages.push(pageReports.members.appThemeChanged, theme);
  analytics.track("setting_changed", {
    setting_key: "theme",
    value_enum: theme,
    trigger: "user",
    entry_point: "dashboard",
  });
}

function setUpDock({ desktop: { app }, isQuietLaunch }: Host): void {
  app.registerUserDefault("NSInitialToolTipDelay", TOOLTIP_DELAY_MS);
  // Earlier versions kept the app out of the Dock, and the system remembers that until it is told otherwise.
  if (isQuietLaunch) app.setActivationPolicy("accessory");
  else app.showInDock();
}

function installMenu({ os, desktop, pages, mainWindow }: Host, chatSwitch: ChatSwitchKeys): void {
  const menu = buildApplicationMenu(os, {
    openSettings: () => mainWindow.openDashboard("settings", { userAsked: true, reason: "menu-settings" }),
    toggleRadio: () => pages.push(zpDash.members.onRadioToggle, undefined),
    stepChatSwitch: chatSwitch.stepChatSwitch,
  });
  desktop.menu.setApplication(menu);
}
