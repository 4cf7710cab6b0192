/** Everything that pages may call. Each entry is registered by itself, so one that fails costs only its own. */
import { join } from "node:path";
import { registerBackendRelay } from "../../backend/backend-relay.ts";
import { zpAgent } from "../../contract/zp-agent.ts";
import { zpDash } from "../../contract/zp-dash.ts";
import { zpWindowsDictation } from "../../contract/zp-windows-dictation.ts";
import { registerDictationChoice } from "../../dictation/dictation-choice.ts";
import { registerDictationKeyOperations } from "../../dictation/dictation-key-operations.ts";
import { registerDictionaryShortcutOperations } from "../../dictation/dictionary-shortcut-operations.ts";
import { registerMeetingLinks } from "../../meetings/meeting-links.ts";
import { registerMeetingsFolder } from "../../meetings/meetings-folder.ts";
import { trackAppClick } from "../../reports/click-analytics.ts";
import { registerPageReports } from "../../reports/page-reports.ts";
import { noUpdates, registerUpdateOperations } from "../../updates/update-operations.ts";
import type { AppParts } from "../app-parts.ts";
import { registerFirstRun } from "../gate/first-run.ts";
import { registerSignInOperations } from "../gate/sign-in-operations.ts";
import { registerLoginItem } from "../settings/login-item.ts";
import { registerSettingsSwitches } from "../settings/settings-switches.ts";
import { registerThemeOperations } from "../window/looks/theme-operations.ts";
import { registerChatNavigationCapture } from "../window/menu/chat-navigation-capture.ts";
import { registerWindowOperations } from "../window/window-operations.ts";
import { registerClipboardOperations } from "./clipboard-operations.ts";
import { openUrl } from "./open-url.ts";
import type { RegisterOperations } from "./page-operations.ts";
import { registerUsageSync } from "./usage-sync-operation.ts";

/**
 * Used when `TAMSEL_MEET_HOST` is unset or empty, since `||` treats both alike.
 */
const MEET_HOST = "meet.google.com";

/**
 * Builds the list without registering anything; `registerPageOperations` later calls the entries
 * one by one, each in its own try. Work that can fail therefore belongs inside an entry: what is
 * evaluated while the list is built, such as `parts.agents.registerOperations`, would throw past
 * that protection and cost every operation.
 */
export function appOperations(parts: AppParts): RegisterOperations[] {
  // Several functions of these parts are passed on bare, such as `backend.backendRequest` and
  // `parts.gate.syncAndGate`, so they have to work without their object as `this`. The window
  // entry also spreads `mainWindow`, which copies own properties and leaves out methods of a
  // prototype, and then sets `mainWindow` to the function that looks up the window.
  const { desktop, env, clock, mainWindow, backend } = parts;
  // Read once for the whole list: `os` decides the first entry, `resourcesPath` leads to the fonts
  // for the clipboard operations, and `version` goes to the update operations.
  const { os, version, resourcesPath } = desktop.app;

  // The first entry declares the Windows dictation request as unavailable on other systems. On
  // Windows the `||` stops at true, and the entry registers nothing. Keep the order in mind when
  // adding entries: an observer placed on the registry sees just what is registered after it.
  return [
    (registry) => os === "win32" || registry.notOnThisComputer(zpWindowsDictation.members.request),
    (registry) =>
      registerPageReports(registry, {
        errors: parts.errors,
        analytics: { trackClick: (click) => trackAppClick(parts.analytics, click) },
        appTheme: parts.theme.get,
      }),
    (registry) =>
      registerBackendRelay(registry, {
        request: backend.backendRequest,
        dictationGate: parts.dictationGate,
        // The relay can only switch the key off through this callback, because `false` is fixed
        // here and the relay supplies no more than the reason.
        pauseDictationKey: (reason) => backend.setBackendActive(false, reason),
      }),
    (registry) => registerWindowOperations(registry, { ...mainWindow, mainWindow: mainWindow.window }),
    (registry) => registerSignInOperations(registry, parts),
    (registry) => registerFirstRun(registry, parts),
    (registry) => registerSettingsSwitches(registry, parts.settings),
    (registry) => registerLoginItem(registry, desktop.app),
    (registry) => registerDictationChoice(registry, parts),
    (registry) => registerDictationKeyOperations(registry, parts),
    (registry) => registerDictionaryShortcutOperations(registry, parts.dictionaryShortcut),
    (registry) => registerMeetingsFolder(registry, parts.home),
    (registry) => registry.handle(zpDash.members.helpFaqs, parts.cloud.fetchFaqs),
    (registry) => registerThemeOperations(registry, parts.themeSchedule),
    (registry) => registry.handle(zpDash.members.getAppFeatures, parts.features),
    (registry) => registry.onNotice(zpDash.members.chatSwitchDone, parts.chatSwitch.chatSwitchDone),
    (registry) => registerChatNavigationCapture(registry, { clock, windows: desktop.windows }),
    parts.agents.registerOperations,
    (registry) => registerUsageSync(registry, parts.gate.syncAndGate),
    (registry) =>
      registerClipboardOperations(registry, {
        clipboard: desktop.clipboard,
        fontFolder: join(resourcesPath, "fonts"),
      }),
    (registry) =>
      registerMeetingLinks(registry, { shell: desktop.shell, meetHost: env.TAMSEL_MEET_HOST || MEET_HOST }),
    (registry) => registry.handle(zpAgent.members.openUrl, (_sender, url) => openUrl(desktop.shell, url)),
    (registry) => registerUpdateOperations(registry, { version, updater: noUpdates }),
  ];
}
