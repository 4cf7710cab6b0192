/** The dictation domain on a computer of two displays, whose windows and backend only note what is done to them. */
import type { TestContext } from "node:test";
import { turnedClock } from "../../../test/clock.ts";
import { scratchFolder } from "../../../test/folders.ts";
import type { BackendEvent, BackendResult } from "../../common/contract/records/backend.ts";
import { createScreen } from "../../platform/chromium/computer.ts";
import type { AppWindow, Display, Os, PowerEvent } from "../../platform/desktop.ts";
import { Signal } from "../../platform/signal.ts";
import { type HostChanges, hostIn } from "../base/host.fixture.ts";
import { callsFrom } from "../base/page-calls.fixture.ts";
import { notedWindows } from "../base/small-window.fixture.ts";
import { createDictation, type DictationNeeds } from "./index.ts";

const displayAt = (id: number, x: number): Display => {
  const bounds = { x, y: 0, width: 1000, height: 800 };
  return { id, bounds, workArea: bounds, scaleFactor: 1 };
};

export async function openDictation(
  t: TestContext,
  { os = "linux", env = {} }: { os?: Os; env?: HostChanges["env"] } = {},
) {
  const clock = turnedClock();
  const { windows, smallWindow } = notedWindows();
  const world = {
    displays: [displayAt(1, 0), displayAt(2, 1000)],
    chosen: true,
    battery: null as number | null | undefined,
    hasWindow: false,
    status: "starting" as "starting" | "ready",
    answers: {} as Record<string, BackendResult | Promise<BackendResult>>,
    clipboard: "",
    hasPanels: true,
    clickNotification: () => {},
    everybodysWords: null as { entries: unknown[] } | null,
  };
  const did: string[] = [];
  const lines: string[] = [];
  const power: Partial<Record<PowerEvent, () => void>> = {};
  const signals = {
    event: new Signal<[BackendEvent]>(),
    status: new Signal<["starting" | "ready"]>(),
    signIn: new Signal<[boolean]>(),
    never: new Signal<never[]>(),
  };
  const never = signals.never.listen;
  const mainWindow = {
    isVisible: () => world.hasWindow,
    isDestroyed: () => false,
    isFullScreen: () => false,
    isFocused: () => false,
    isMinimized: () => false,
    hide: () => void Object.assign(world, { hasWindow: false }),
  } as unknown as AppWindow;

  const host = hostIn(scratchFolder(t), {
    os,
    env,
    clock,
    log: (line) => lines.push(line),
    smallWindow,
    features: () => ({
      meetings: false,
      dictation: world.chosen,
      dictationOffered: true,
      dictationUnavailableReason: "",
    }),
    mainWindow: { window: () => mainWindow, dashboard: () => null, openDashboard: async () => true },
    desktop: {
      app: {
        os,
        isPackaged: false,
        resourcesPath: "/nowhere/build",
        whenReady: async () => {},
        isActive: () => true,
        hide: () => did.push("hide the app"),
        onActivate: never,
        onDidBecomeActive: never,
        onDidResignActive: never,
      },
      windows: { canShowPanels: async () => world.hasPanels, onFocus: never, onBlur: never },
      screen: createScreen(
        () => world.displays,
        () => () => {},
        async () => ({ x: 5, y: 5 }),
      ),
      power: {
        on: (event, listener) => Object.assign(power, { [event]: listener }) && (() => {}),
        batteryPercent: async () => world.battery,
      },
      notifications: {
        isSupported: () => true,
        show({ body }, clicked) {
          did.push(body);
          world.clickNotification = clicked;
        },
      },
      shortcuts: {
        register: async (keys) => did.push(`take ${keys}`) > 0,
        unregister: (keys) => void did.push(`leave ${keys}`),
      },
      clipboard: {
        async writeText(text) {
          if (text === "refused") throw new Error("The clipboard is taken.");
          world.clipboard = text;
        },
      },
    },
  });
  host.flags.markOnboarded({ dictation: true });

  const dictation = createDictation(host, {
    // Only dictation on Windows uses these.
    ...({} as Pick<DictationNeeds, "logins" | "shell">),
    isPopoverShown: () => false,
    cloud: { fetchGlobalDictionary: async () => world.everybodysWords },
    backend: {
      backendPermissionStatus: async () => ({ accessibility: true }),
      waitForBackendPermissionCheck: async () => true,
      activity: () => ({ dictationState: "idle", meetingRecordingId: null, modelDownloadInProgress: false }),
      async backendRequest(method, path) {
        if (!path.includes("status")) did.push(`${method} ${path}`);
        return world.answers[path] ?? { status: 200, data: { ready: true } };
      },
      onEvent: signals.event.listen,
      onSignInChecked: signals.signIn.listen,
      restartBackend: () => did.push("restart"),
      setDictationKey: async () => ({ status: 200 }),
      status: {
        current: () => world.status,
        snapshot: () => ({ type: "backend_ready" }),
        onChange: signals.status.listen,
      },
    },
  });
  const calls = (kind: "overlay" | "card" | "dashboard" | "critical-battery") =>
    callsFrom(kind, (registry) => dictation.operations!(registry));

  return {
    dictation,
    clock,
    world,
    windows,
    did,
    lines,
    calls,
    power: (event: PowerEvent) => power[event]!(),
    hear: (event: BackendEvent) => signals.event.emit(event),
    signIn: (isSignedIn: boolean) => signals.signIn.emit(isSignedIn),
    /** Does everything that has to happen before the pill may show. */
    async becomeReady() {
      dictation.startSteps!.afterWindow!.windows!();
      dictation.startSteps!.afterWindow!["battery warning"]!();
      world.status = "ready";
      signals.status.emit("ready");
      signals.signIn.emit(true);
      await clock.turn(3000);
    },
  };
}
