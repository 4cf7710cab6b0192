/** The computer around the windows: displays, clipboard, links, sound, power. */
import { spawn } from "node:child_process";
import { dirname } from "node:path";
import type {
  Clipboard,
  Display,
  Listen,
  Os,
  Pictures,
  Point,
  Power,
  PowerEvent,
  Rect,
  Screen,
  Shell,
  Sound,
} from "../desktop.ts";
import { Signal } from "../signal.ts";
import type { Records } from "./recorded.ts";
import { IDLE_MS, type Service, type ServiceEvent } from "./service.ts";

export function createScreen(
  displays: () => Display[],
  onChange: Screen["onChange"],
  cursor: Screen["cursor"],
): Omit<Screen, "picture" | "pickPicture"> {
  const distance = (display: Display, { x, y }: Point) => {
    const { bounds } = display;
    const dx = Math.max(bounds.x - x, 0, x - (bounds.x + bounds.width));
    const dy = Math.max(bounds.y - y, 0, y - (bounds.y + bounds.height));
    return Math.hypot(dx, dy);
  };
  const shared = ({ bounds }: Display, rect: Rect) => {
    const width = Math.min(bounds.x + bounds.width, rect.x + rect.width) - Math.max(bounds.x, rect.x);
    const height = Math.min(bounds.y + bounds.height, rect.y + rect.height) - Math.max(bounds.y, rect.y);
    return Math.max(width, 0) * Math.max(height, 0);
  };
  const best = (rate: (display: Display) => number) =>
    displays().reduce((chosen, display) => (rate(display) > rate(chosen) ? display : chosen));
  return {
    primary: () => displays()[0]!,
    all: () => [...displays()],
    nearestPoint: (point) => best((display) => -distance(display, point)),
    matching: (rect) => best((display) => shared(display, rect)),
    cursor,
    onChange,
  };
}

export function createClipboard(service: () => Promise<Service>): Clipboard {
  return {
    async writeText(text) {
      await (await service()).run(`navigator.clipboard.writeText(${JSON.stringify(text)})`);
    },
    async writeImage(png) {
      const data = Buffer.from(png.buffer, png.byteOffset, png.byteLength).toString("base64");
      return (await (
        await service()
      ).run(`(async () => {
        const bytes = Uint8Array.from(atob("${data}"), (character) => character.charCodeAt(0));
        const blob = new Blob([bytes], { type: "image/png" });
        const picture = await createImageBitmap(blob).catch(() => null);
        if (!picture) return false;
        await navigator.clipboard.write([new ClipboardItem({ "image/png": blob })]);
        return true;
      })()`)) as boolean;
    },
  };
}

export function createPictures(service: () => Promise<Service>): Pictures {
  return {
    async redraw(picture, as) {
      const address = await (await service()).run(`(async ({ maxEdge, type, quality, part }) => {
        const text = atob("${Buffer.from(picture).toString("base64")}");
        const bytes = new Uint8Array(text.length);
        for (let at = 0; at < text.length; at++) bytes[at] = text.charCodeAt(at);
        const whole = new Blob([bytes]);
        const picture = await (part
          ? createImageBitmap(whole, part.x, part.y, part.width, part.height)
          : createImageBitmap(whole));
        const scale = Math.min(1, maxEdge / Math.max(picture.width, picture.height));
        const canvas = document.createElement("canvas");
        for (const side of ["width", "height"]) canvas[side] = Math.max(1, Math.round(picture[side] * scale));
        const pen = canvas.getContext("2d", { willReadFrequently: true });
        // What is see-through would turn black in a JPEG, and dark writing with it.
        pen.fillStyle = type === "image/jpeg" ? "white" : "transparent";
        pen.fillRect(0, 0, canvas.width, canvas.height);
        pen.imageSmoothingQuality = "high";
        pen.drawImage(picture, 0, 0, canvas.width, canvas.height);
        picture.close();
        return canvas.toDataURL(type, quality);
      })(${JSON.stringify(as)})`);
      return Buffer.from(String(address).split(",")[1]!, "base64");
    },
  };
}

export interface ShellParts {
  os: Os;
  /** False records what would have been opened instead of opening it. */
  outside: boolean;
  records: Records;
  run?: (program: string, args: string[]) => Promise<void>;
}

export interface HostShell extends Shell {
  /**
   * Opens an address, or a new window, in the user's own copy of a browser that the app runs too. A Mac's `open` could
   * hand that to the app's copy again, unless it is to start another one, which passes it on to the user's if there is one.
   */
  openInOwnCopy(browser: string, url?: string): Promise<void>;
}

/** `explorer` and `start` get the address as one argument of a program, never as a line for a shell. */
export function createShell({ os, outside, records, run = runProgram }: ShellParts): HostShell {
  const open = async (what: string, program: string, args: string[]) => {
    if (outside) await run(program, args);
    else records.opened.push(what);
  };
  const opener = { darwin: "open", win32: "explorer.exe", linux: "xdg-open" }[os];
  return {
    async openExternal(url, { activate = true } = {}) {
      const { href } = new URL(url);
      await open(url, opener, os === "darwin" && !activate ? ["-g", href] : [href]);
    },
    openPath: (path) => open(path, opener, [path]),
    openInOwnCopy(browser, url) {
      const words = url ? [url] : [];
      const [bundle] = /^.+?\.app(?=\/Contents\/)/.exec(browser) ?? [];
      if (!bundle) return open(url ?? browser, browser, words);
      return open(url ?? bundle, opener, ["-n", "-a", bundle, "--args", ...words]);
    },
    reveal(path) {
      if (os === "darwin") return open(path, opener, ["-R", path]);
      if (os === "win32") return open(path, opener, [`/select,${path}`]);
      return open(path, opener, [dirname(path)]);
    },
  };
}

/** Openers hand over and end; one that is still there after this long shows a window of its own. */
const OPENER_MS = 3000;

function runProgram(program: string, args: string[]): Promise<void> {
  return new Promise((resolve, reject) => {
    const child = spawn(program, args, { stdio: "ignore", detached: true });
    const settled = setTimeout(resolve, OPENER_MS);
    const fail = (cause: unknown) =>
      reject(new Error("No program on this computer could open it.", { cause }));
    child.once("error", fail);
    child.once("exit", (code) => {
      clearTimeout(settled);
      // Windows' explorer answers 1 although it opened what it was asked to.
      if (code === 0 || program === "explorer.exe") resolve();
      else fail(`${program} ended with ${code}`);
    });
    child.unref();
  });
}

/** The browser reaches the speakers on every system, where the players of the command line differ or are missing. */
export function createSound(service: () => Promise<Service>): Sound {
  return {
    async play(wav) {
      const data = Buffer.from(wav.buffer, wav.byteOffset, wav.byteLength).toString("base64");
      await (await service()).run(`(async () => {
        const bytes = Uint8Array.from(atob("${data}"), (character) => character.charCodeAt(0));
        const buffer = await new OfflineAudioContext(1, 1, 48000).decodeAudioData(bytes.buffer);
        const output = new AudioContext();
        const source = new AudioBufferSourceNode(output, { buffer });
        source.connect(output.destination);
        source.start();
        // An open output keeps the sound card awake. The wait also ends one that never got to play.
        setTimeout(() => output.close(), buffer.duration * 1000 + 1000);
      })()`);
    },
  };
}

/** How often the clock is looked at, and how large a hole in it means that the computer slept. */
const BEAT_MS = 5_000;
const SLEEP_MS = 20_000;

export function createPower(
  noticed: Listen<[notice: ServiceEvent]>,
  sessionEnded: Listen<[]>,
  now = Date.now,
): Pick<Power, "idleSeconds" | "on"> {
  const signals = new Map<PowerEvent, Signal>();
  let idleSince: number | null = null;
  let locked = false;
  const emit = (event: PowerEvent) => signals.get(event)?.emit();

  sessionEnded(() => emit("shutdown"));

  let last = now();
  setInterval(() => {
    const slept = now() - last > SLEEP_MS;
    last = now();
    if (slept) emit("resume");
  }, BEAT_MS).unref();

  function note({ idle, screenLocked }: { idle: boolean; screenLocked: boolean }): void {
    idleSince = idle ? (idleSince ?? now() - IDLE_MS) : null;
    if (screenLocked !== locked) emit(screenLocked ? "lock-screen" : "unlock-screen");
    locked = screenLocked;
  }

  noticed((notice) => {
    if (notice.kind === "idle") note(notice);
  });

  return {
    idleSeconds: () => (idleSince === null ? 0 : Math.round((now() - idleSince) / 1000)),
    on(event, listener) {
      const signal = signals.get(event) ?? new Signal();
      signals.set(event, signal);
      return signal.listen(listener);
    },
  };
}
