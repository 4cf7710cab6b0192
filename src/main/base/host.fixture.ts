/** A host for the tests of a domain: real stores in one folder, nobody signed in, and no window. */
import { join } from "node:path";
import type { Desktop, Page } from "../../platform/desktop.ts";
import { Signal } from "../../platform/signal.ts";
import type { Analytics } from "./analytics.ts";
import { systemClock } from "./clock.ts";
import { collectedReports } from "./errors.fixture.ts";
import { createFlagFiles } from "./flag-files.ts";
import type { Host } from "./host.ts";
import { runProgram } from "./programs/run-program.ts";
import type { SecretStore } from "./secret-store.ts";
import { createSettingsStore } from "./settings-store.ts";
import { hostOs } from "./system.ts";

/** A test names only those members of the desktop that its domain uses. */
type SomeDesktop = { [Room in keyof Desktop]?: Partial<Desktop[Room]> };

export const noAnalytics: Analytics = { track() {} };

/** A secret store that only pretends to encrypt. */
export const openSecrets: SecretStore = {
  unlock: async () => true,
  unlockQuietly: async () => true,
  isLocked: () => false,
  encrypt: (text) => text,
  decrypt: (text) => text,
  onRefused: () => () => {},
};

/** The app asks the user's shell for its variables in most tests, and a usual one starts five programs to tell them. */
const quickShell = join(import.meta.dirname, "quick-shell.fixture.sh");

export type HostChanges = Partial<Omit<Host, "desktop">> & { desktop?: SomeDesktop };

export function hostIn(folder: string, { desktop = {}, ...changes }: HostChanges = {}): Host {
  const { dataDir = join(folder, "data"), clock = systemClock, errors = collectedReports().errors } = changes;
  const { reportError } = errors;
  return {
    os: hostOs(),
    env: { HOME: folder, SHELL: quickShell, PATH: process.env.PATH },
    home: folder,
    dataDir,
    logDir: "",
    isQuietLaunch: false,
    clock,
    log() {},
    run: runProgram,
    errors,
    settings: createSettingsStore(dataDir, reportError),
    flags: createFlagFiles({ dataDir, clock, reportError }),
    secrets: openSecrets,
    desktop: desktop as Desktop,
    pages: {
      all: () => [],
      push() {},
      pushTo: (page, operation, ...[payload]) => page.send(operation.channel, payload),
      onLoaded: new Signal<[Page]>().listen,
    },
    account: {
      currentUser: () => null,
      isSignedIn: async () => false,
      syncUsage: async () => false,
      features: () => null,
      onFeaturesChanged: new Signal().listen,
      isBeingDeleted: () => false,
      deviceId: () => "test-device",
    },
    analytics: noAnalytics,
    features: () => ({
      meetings: false,
      dictation: false,
      dictationOffered: false,
      dictationUnavailableReason: "",
    }),
    mainWindow: { window: () => null, dashboard: () => null, openDashboard: async () => false },
    smallWindow: (name) => ({
      current: () => null,
      ensure() {
        throw new Error(`This host has no windows. Give it a \`smallWindow\` of the test's own for ${name}.`);
      },
      show() {},
      isShown: () => false,
      hide() {},
      release() {},
    }),
    quit: { quitWithoutAsking() {}, isQuitting: () => false, isClosing: () => false, cancelOnQuit() {} },
    ...changes,
  };
}
