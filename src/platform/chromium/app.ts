/** The app as one program among others: one copy at a time, in front or behind, and its end. */
import { mkdirSync, rmSync } from "node:fs";
import { connect, createServer, type Server } from "node:net";
import { dirname } from "node:path";
import { setTimeout } from "node:timers/promises";
import { systemLocale } from "../../common/rules/date-locale.ts";
import type { AppWindow, Cancelable, DesktopApp, Look, Os } from "../desktop.ts";
import { lockFile } from "../file-lock.ts";
import { prevented, Signal } from "../signal.ts";
import type { LoginItem } from "../system/login-item.ts";
import type { Records } from "./recorded.ts";

export interface AppParts {
  os: Os;
  version: string;
  isPackaged: boolean;
  resourcesPath: string;
  crashDumpsPath(): string;
  osVersion: string;
  shellVersion(): string;
  /** Starts the browser. */
  whenReady(): Promise<void>;
  processIds(): Promise<number[]>;
  /** Where a second copy of the app finds the first. */
  instanceSocket: string;
  records: Records;
  loginItem: LoginItem;
  setLook(look: Look): void;
  windows(): AppWindow[];
  /** Whether a window of the app has the keyboard. A dialog in a window of its own doesn't count. */
  hasFocus(): boolean;
  /** The window that `focus` brings forward. */
  frontWindow(): { focus(isAsked?: boolean): void } | undefined;
  onPageCreated: DesktopApp["onPageCreated"];
  /** Ends the browser; the process follows. */
  end(): Promise<void>;
  exitProcess?(code: number): void;
}

export interface HostApp extends DesktopApp {
  /** A window took or lost the keyboard. */
  noteFocus(): void;
  /** The user chose the app in the Dock. False if it has been in front for a while, so that they must want something else. */
  noteChoice(): boolean;
  /** Lets another copy of the app start. */
  releaseLock(): void;
}

/**
 * How long to wait while another copy of the app takes the lock. That needs milliseconds, and a copy that
 * hangs must not keep this one from starting.
 */
const LONGEST_TURN_MS = 2000;
const LONGEST_ACTIVATION_MS = 1000;

export function createApp(parts: AppParts): HostApp {
  const { records, exitProcess = (code) => process.exit(code) } = parts;
  const secondInstance = new Signal();
  const beforeQuit = new Signal<[Cancelable]>();
  const activate = new Signal();
  const becameActive = new Signal();
  const resignedActive = new Signal();
  let lock: Server | null = null;
  let active = false;
  let activeSince = 0;
  let ready: Promise<void> | null = null;
  let hiddenWindows: AppWindow[] = [];
  let settling: NodeJS.Timeout | null = null;

  async function end(code: number): Promise<void> {
    await parts.end();
    exitProcess(code);
  }

  return {
    os: parts.os,
    isPackaged: parts.isPackaged,
    version: parts.version,
    execPath: process.execPath,
    resourcesPath: parts.resourcesPath,
    crashDumpsPath: parts.crashDumpsPath,
    shellVersion: parts.shellVersion,
    whenReady: () => (ready ??= parts.whenReady()),
    runtimeVersion: process.versions.node,
    osVersion: () => parts.osVersion,
    regionCode: () => new Intl.Locale(systemLocale()).region ?? "",
    shellProcessIds: parts.processIds,

    async requestSingleInstanceLock() {
      lock ??= await takeInstanceLock(parts.instanceSocket, parts.os, () => secondInstance.emit());
      return lock !== null;
    },
    releaseLock: () => void lock?.close(),
    onSecondInstance: secondInstance.listen,

    quit() {
      if (prevented(beforeQuit)) return;
      for (const window of parts.windows()) window.destroy();
      void end(0);
    },
    exit: (code) => void end(code),
    onBeforeQuit: beforeQuit.listen,

    onPageCreated: parts.onPageCreated,
    // The browser starts its helper processes again by itself and tells nobody.
    onChildGone: () => () => {},

    onActivate: activate.listen,
    noteChoice() {
      // The click itself brings the app to the front.
      if (active && performance.now() - activeSince > LONGEST_ACTIVATION_MS) return false;
      activate.emit();
      return true;
    },
    onDidBecomeActive: becameActive.listen,
    onDidResignActive: resignedActive.listen,
    noteFocus() {
      // While the focus moves between two windows of the app, neither has it for a moment.
      if (settling) return;
      settling = globalThis.setTimeout(() => {
        settling = null;
        const now = parts.hasFocus();
        if (now === active) return;
        active = now;
        activeSince = performance.now();
        (active ? becameActive : resignedActive).emit();
      }, 50);
    },
    isActive: () => active,

    hide() {
      hiddenWindows = parts.windows().filter((window) => window.isVisible());
      for (const window of hiddenWindows) window.hide();
    },
    show() {
      for (const window of hiddenWindows.splice(0)) if (!window.isDestroyed()) window.showInactive();
    },
    focus: ({ steal } = {}) => parts.frontWindow()?.focus(steal),
    // A browser has no place in the Dock of its own.
    setActivationPolicy: () => {},
    showInDock: () => {},
    registerUserDefault: (name, value) => {
      records.userDefaults[name] = value;
    },
    setLook: parts.setLook,
    opensAtLogin: parts.loginItem.isOn,
    setOpensAtLogin: parts.loginItem.set,
  };
}

/** The first copy listens; a later one finds it listening, says so and gives way. */
async function takeInstanceLock(socket: string, os: Os, called: () => void): Promise<Server | null> {
  const refusal = `Tamsel can't write in ${dirname(socket)}. Check that the disk has room, and start it again.`;
  const isFile = os !== "win32";
  try {
    if (isFile) mkdirSync(dirname(socket), { recursive: true, mode: 0o700 });
  } catch (cause) {
    throw new Error(refusal, { cause });
  }
  // Of two copies that start at the same moment, one could take the other's new socket for that of a killed copy.
  const finish = isFile ? await waitForTurn(`${socket}.turn`) : () => {};
  try {
    const first = await listenAt(socket, called);
    if (first || (await reaches(socket))) return first;
    // A copy that was killed leaves its socket file behind.
    if (isFile) rmSync(socket, { force: true });
    const second = await listenAt(socket, called);
    if (second || (await reaches(socket))) return second;
    throw new Error(refusal);
  } finally {
    finish();
  }
}

async function waitForTurn(file: string): Promise<() => void> {
  for (const givesUpAt = performance.now() + LONGEST_TURN_MS; performance.now() < givesUpAt; ) {
    const finish = lockFile(file);
    if (finish) return finish;
    await setTimeout(5);
  }
  return () => {};
}

function listenAt(socket: string, called: () => void): Promise<Server | null> {
  const server = createServer((call) => {
    call.on("error", () => {}).end();
    called();
  });
  return new Promise((resolve) => {
    server.once("error", () => resolve(null));
    server.listen(socket, () => resolve(server));
    server.unref();
  });
}

/** Whether a copy of the app listens there. It takes the call for that of a second copy. */
export function reaches(socket: string): Promise<boolean> {
  return new Promise((resolve) => {
    const call = connect(socket, () => {
      call.end();
      resolve(true);
    });
    call.on("error", () => resolve(false));
  });
}
