/**
 * What the app has of the desktop outside its own windows. Each thing takes the best way that this computer offers (the
 * X server, the session's bus, a program of the system, the browser), and its code is read on first use.
 */
import { homedir } from "node:os";
import { join } from "node:path";
import type { Bus } from "../dbus/connection.ts";
import type { LastingBus } from "../dbus/lasting-bus.ts";
import type { Notify } from "../dbus/services.ts";
import type { TrayItem } from "../dbus/tray.ts";
import type {
  Notifications,
  Os,
  Point,
  Power,
  Screen,
  Sound,
  SystemNotification,
  Trays,
} from "../desktop.ts";
import { Signal } from "../signal.ts";
import { nameWindows } from "../system/desktop-entry.ts";
import type { LoginItem } from "../system/login-item.ts";
import type { BrowserHost } from "./browser-host.ts";
import { createSound } from "./computer.ts";
import { trayPlace } from "./displays.ts";
import { acceleratorPattern } from "./keys/accelerators.ts";
import type { RecordedTray, Records } from "./recorded.ts";

/**
 * How many notifications stay open. Many desktops keep each one until it is clicked, and what waits for that
 * click is kept as long. So the oldest is closed.
 */
const MAX_NOTIFICATIONS = 50;

export interface SurroundingsOptions {
  os: Os;
  env?: Readonly<Record<string, string | undefined>>;
  browser: { display: boolean; xDisplay?: string | undefined };
  pagesFolder: string;
  /** False only records sounds, the login item and keeping awake. */
  outside: boolean;
  log?(line: string): void;
}

export interface Surroundings {
  readonly tray: Trays;
  readonly notifications: Notifications;
  readonly globalKeys: GlobalKeys;
  readonly power: Pick<Power, "keepAwake" | "batteryPercent">;
  readonly sound: Sound;
  readonly loginItem: LoginItem;
  cursor(): Promise<Point | null>;
  readonly pickPicture: Screen["pickPicture"];
  hasScreenReader(): Promise<boolean>;
  close(): void;
}

interface GlobalKeys {
  areGlobal(): Promise<boolean>;
  /** False only when the system refuses the key. */
  grab(accelerator: string, pressed: () => void): Promise<boolean>;
  release(accelerator: string): void;
}

export function createSurroundings(
  options: SurroundingsOptions,
  host: BrowserHost,
  records: Records,
): Surroundings {
  const { os, env = {}, outside, log = () => {} } = options;
  // Under Wayland the X server sees the pointer and the keys only while they are in one of its own windows.
  const inputServer = async () => (env.WAYLAND_DISPLAY ? null : host.xDisplay.connect());
  const toPoints = ({ x, y }: Point) => {
    const { scaleFactor } = host.displays()[0]!;
    return { x: x / scaleFactor, y: y / scaleFactor };
  };

  let connection: Promise<LastingBus | null> | undefined;
  const lastingBus = () => (connection ??= sessionBus(options));
  const bus = async () => (await lastingBus())?.current() ?? null;

  const tray: Trays = {
    create(trayOptions) {
      const clicked = new Signal<[Point | null]>();
      const record: RecordedTray = { menu: [], click: (at) => clicked.emit(at) };
      records.trays.push(record);
      let item: TrayItem | undefined;
      void lastingBus().then(async (found) => {
        if (!found) return;
        const { serveTrayItem } = await import("../dbus/tray.ts");
        found.onConnected((connected) => {
          // Under Wayland nobody knows where the pointer is.
          item = serveTrayItem(connected, trayOptions, async (at) =>
            clicked.emit((await cursor()) ?? (at && trayPlace(at, host.displays()))),
          );
          item.setMenu(record.menu);
        });
      });
      return {
        isShown: () => item?.isShown() ?? false,
        setMenu(items) {
          record.menu = items;
          item?.setMenu(items);
        },
        onClick: clicked.listen,
      };
    },
  };

  async function cursor(): Promise<Point | null> {
    const x = await inputServer();
    const found = await x?.request<{ rootX: number; rootY: number }>((client, done) =>
      client.QueryPointer(x.root, done),
    );
    return found ? toPoints({ x: found.rootX, y: found.rootY }) : null;
  }

  async function pickPicture(): Promise<string | null> {
    const found = await bus();
    if (!found) throw new Error("This desktop has no box for pictures of the screen.");
    return (await import("../dbus/services.ts")).pickScreenshot(found);
  }

  async function hasScreenReader(): Promise<boolean> {
    const found = await bus();
    if (!found) return false;
    const services = await import("../dbus/services.ts");
    return services.hasScreenReader(found).catch(() => false);
  }

  const notifiers = new WeakMap<Bus, Notify>();
  async function notifier(): Promise<Notify | undefined> {
    const found = await bus();
    if (!found) return undefined;
    const { createNotifier } = await import("../dbus/services.ts");
    if (!notifiers.has(found))
      notifiers.set(found, createNotifier(found, join(options.pagesFolder, "icon.svg"), MAX_NOTIFICATIONS));
    return notifiers.get(found);
  }

  async function notify(notification: SystemNotification, onClick: () => void): Promise<void> {
    const overBus = await notifier();
    const isShown = await overBus?.(notification, onClick).then(
      () => true,
      () => false,
    );
    if (!isShown && (await notifyInBrowser(host, notification))) onClick();
  }

  function keepAwake(): () => void {
    records.keptAwake++;
    const holds = outside ? hold() : [];
    let isHeld = true;
    return () => {
      if (!isHeld) return;
      isHeld = false;
      records.keptAwake--;
      for (const held of holds)
        held.then(
          (release) => release?.(),
          () => {},
        );
    };
  }

  function hold(): Promise<(() => void) | null>[] {
    const programs = import("../system/power.ts");
    const sleep = programs.then(({ blockSleep }) =>
      blockSleep(os, env, (why) => log(`Sleep can't be blocked: ${why}`)),
    );
    const display = Promise.all([bus(), programs, import("../dbus/services.ts")]).then(
      ([found, { AWAKE_REASON }, { keepDisplayOn }]) => found && keepDisplayOn(found, AWAKE_REASON),
    );
    return [sleep, display].map((held) => held.catch(() => null));
  }

  const home = env.HOME ?? homedir();
  const command = [process.execPath, ...process.execArgv, ...process.argv.slice(1)];
  const systemLoginItem = async () =>
    (await import("../system/login-item.ts")).createLoginItem({ os, env, home, command });

  // On an X server, the window itself says which app it belongs to.
  if (os === "linux" && options.browser.display && !options.browser.xDisplay && outside)
    host.onWindowAhead.listen((id) =>
      nameWindows(id, { home, env, command, icon: join(options.pagesFolder, "icon.svg") }),
    );
  const speakers = createSound(host.service);

  return {
    tray,
    cursor,
    pickPicture,
    hasScreenReader,
    globalKeys: createGlobalKeys(os, inputServer),
    notifications: {
      isSupported: () => true,
      show(notification, click) {
        if (!outside) records.notifications.push({ ...notification, click });
        notify(notification, click).catch(() => {});
      },
      settings: async () => records.notificationSettings,
    },
    power: {
      keepAwake,
      batteryPercent: async () => (outside ? (await import("../system/power.ts")).batteryPercent(os) : null),
    },
    sound: { play: async (wav) => void (outside ? await speakers.play(wav) : records.sounds.push(wav)) },
    loginItem: {
      isOn: async () => (outside ? (await systemLoginItem()).isOn() : records.opensAtLogin),
      async set(on) {
        if (outside) await (await systemLoginItem()).set(on);
        records.opensAtLogin = on;
      },
    },
    close: () => void connection?.then((found) => found?.close()),
  };
}

async function sessionBus({ os, env = {}, browser }: SurroundingsOptions): Promise<LastingBus | null> {
  const address =
    env.DBUS_SESSION_BUS_ADDRESS ?? (env.XDG_RUNTIME_DIR && `unix:path=${env.XDG_RUNTIME_DIR}/bus`);
  if (os !== "linux" || !browser.display || !address) return null;
  return (await import("../dbus/lasting-bus.ts")).keepBusConnected(address);
}

/** Shows a notification under the browser's name. Resolves when it goes, with whether it was clicked. */
async function notifyInBrowser(
  host: BrowserHost,
  { title, body, silent = false }: SystemNotification,
): Promise<unknown> {
  return (await host.service()).run(`new Promise((done) => {
    const note = new Notification(...${JSON.stringify([title, { body, silent }])});
    const shown = (globalThis.shown ??= new Map());
    const end = (isClicked) => {
      shown.delete(note);
      done(isClicked);
    };
    note.onclick = () => end(true);
    note.onclose = note.onerror = () => end(false);
    // One that isn't shown yet can't be closed.
    note.onshow = () => {
      shown.set(note, end);
      if (shown.size <= ${MAX_NOTIFICATIONS}) return;
      const [[oldest, endOldest]] = shown;
      oldest.close();
      endOldest(false);
    };
  })`);
}

function createGlobalKeys(os: Os, server: BrowserHost["xDisplay"]["connect"]): GlobalKeys {
  const grabs = new Map<string, Promise<(() => void) | null>>();
  // One after the other: a key that is given up and taken again must not lose the later grab to the earlier release.
  let last: Promise<unknown> = Promise.resolve();

  async function take(accelerator: string, pressed: () => void): Promise<(() => void) | null> {
    const x = await server();
    if (!x) return () => {};
    const held = acceleratorPattern(accelerator, os);
    const { grabKey } = await import("../x11/grab-key.ts");
    return held && grabKey(x, held.key!, held, pressed);
  }

  return {
    areGlobal: async () => (await server()) !== null,
    async grab(accelerator, pressed) {
      const grabbed = last.then(() => take(accelerator, pressed));
      last = grabbed;
      grabs.set(accelerator, grabbed);
      return (await grabbed) !== null;
    },
    release(accelerator) {
      const grabbed = grabs.get(accelerator);
      grabs.delete(accelerator);
      last = last.then(async () => (await grabbed)?.());
    },
  };
}
