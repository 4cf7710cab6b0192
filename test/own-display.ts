/** A Linux desktop of a test's own: an X server, a window manager and a session bus, and a person's hands on them. */
import { type ChildProcess, execFile, spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { delimiter, join } from "node:path";
import type { Readable } from "node:stream";
import { promisify } from "node:util";
import type { Point } from "../src/common/contract/records/geometry.ts";
import type { Page, Rect } from "../src/platform/desktop.ts";
import { connectToX } from "../src/platform/x11/connection.ts";
import { hasWindowManager } from "../src/platform/x11/window-hints.ts";
import type { Hands } from "./person.ts";
import { until } from "./until.ts";

/** What xdotool calls the keys that the browser calls otherwise. */
const KEY_NAMES: Record<string, string> = {
  ArrowDown: "Down",
  ArrowLeft: "Left",
  ArrowRight: "Right",
  ArrowUp: "Up",
  Control: "ctrl",
  Enter: "Return",
  Meta: "super",
  "=": "equal",
  "-": "minus",
};
/** How long people hold a mouse's button, in seconds. */
const HELD_S = 0.1;
const BUTTONS = { left: 1, right: 3, back: 8, forward: 9 };
const [WHEEL_UP, WHEEL_DOWN] = [4, 5];

export type OwnDisplay = Awaited<ReturnType<typeof openOwnDisplay>>;

/** The reason to skip a test that needs these programs, or false. */
export function lacks(...programs: string[]): string | false {
  const folders = (process.env.PATH ?? "").split(delimiter);
  const missing = programs.filter((program) => !folders.some((folder) => existsSync(join(folder, program))));
  return missing.length > 0 && `needs ${missing.join(", ")}`;
}

export const lacksDisplay = () => lacks("Xvfb", "openbox", "dbus-daemon", "xdotool", "xterm");

/**
 * Opens a session bus that starts nothing. With the system's own settings it would start whatever services
 * the computer has.
 */
export async function openOwnBus() {
  const folder = mkdtempSync(join(tmpdir(), "bus-"));
  const settings = join(folder, "bus.conf");
  writeFileSync(
    settings,
    `<busconfig>
      <type>session</type>
      <listen>unix:path=${folder}/bus</listen>
      <auth>EXTERNAL</auth>
      <policy context="default"><allow send_destination="*"/><allow receive_sender="*"/><allow own="*"/></policy>
    </busconfig>`,
  );
  const options = [`--config-file=${settings}`, "--nofork", "--print-address"];
  const start = () =>
    spawn("dbus-daemon", options, {
      env: { PATH: process.env.PATH, HOME: folder },
      stdio: ["ignore", "pipe", "ignore"],
    });
  let daemon = start();
  const address = await firstLine(daemon.stdout);
  return {
    address,
    /** Ends the bus, and starts another one at the same address. */
    async restart() {
      await end(daemon);
      daemon = start();
      await firstLine(daemon.stdout);
    },
    async close() {
      await end(daemon);
      rmSync(folder, { recursive: true, force: true });
    },
  };
}

/** Opens a display. It has to be closed after the app that runs on it. */
export async function openOwnDisplay() {
  const folder = mkdtempSync(join(tmpdir(), "display-"));
  // A busy computer can hold xdotool up between the press of a key and its release. The server would then
  // repeat the key.
  const withoutRepeat = "-r";
  const server = spawn(
    "Xvfb",
    ["-displayfd", "1", "-screen", "0", "1280x800x24", "-noreset", withoutRepeat],
    { stdio: ["ignore", "pipe", "ignore"] },
  );
  const [number, bus] = await Promise.all([firstLine(server.stdout), openOwnBus()]);
  const env = {
    DISPLAY: `:${number}`,
    WAYLAND_DISPLAY: "",
    DBUS_SESSION_BUS_ADDRESS: bus.address,
    TAMSEL_HEADLESS: "0",
  };
  const options = { env: { PATH: process.env.PATH, HOME: folder, ...env } };
  const programs: ChildProcess[] = [];
  const start = (program: string, ...args: string[]) => {
    programs.push(spawn(program, args, { ...options, stdio: "ignore" }));
    return programs.at(-1)!;
  };
  const run = async (program: string, ...args: (string | number)[]) =>
    (await promisify(execFile)(program, args.map(String), options)).stdout.trim();
  const xdotool = (...args: (string | number)[]) => run("xdotool", ...args);

  // By default the window manager keeps Ctrl+Alt with an arrow key for its desktops. It gets these settings
  // before it starts, since it can miss a request to read them again.
  const withoutKeys = "sed '/<keyboard>/,/<.keyboard>/d' /etc/xdg/openbox/rc.xml > ~/.config/openbox/rc.xml";
  await run("sh", "-c", `mkdir -p ~/.config/openbox && ${withoutKeys}`);
  start("openbox");
  const x = (await connectToX(env.DISPLAY))!;
  await until(() => hasWindowManager(x), "the window manager");

  async function onScreen(page: Page, at: Point): Promise<[number, number]> {
    const [left, top, density] = (await page.run("[screenX, screenY, devicePixelRatio]")) as number[];
    return [Math.round((left! + at.x) * density!), Math.round((top! + at.y) * density!)];
  }

  /** The app's windows that are on the screen. */
  async function windows(): Promise<Rect[]> {
    const found = await xdotool(
      "search",
      "--onlyvisible",
      "--class",
      "Tamsel",
      "getwindowgeometry",
      "%@",
    ).catch(() => "");
    return [...found.matchAll(/Position: (-?\d+),(-?\d+).*\s+Geometry: (\d+)x(\d+)/g)].map((match) => {
      const [x, y, width, height] = match.slice(1).map(Number) as [number, number, number, number];
      return { x, y, width, height };
    });
  }

  const windowOf = (width: number, height: number) =>
    until(
      async () => (await windows()).find((window) => window.width === width && window.height === height),
      `a window of ${width} by ${height}`,
    );

  /**
   * Waits for a card of that width. The pointer is kept where the card will stand, because a card under the
   * pointer stays, however long a look at the windows takes.
   */
  const cardUnder = (x: number, y: number, width: number) =>
    until(async () => {
      await xdotool("mousemove", x, y, "mousemove", x + 1, y);
      return (await windows()).find((window) => window.width === width);
    }, `a card ${width} wide`);

  async function look(page: Page, { width, height, ...at }: Rect): Promise<Buffer> {
    const [left, top] = await onScreen(page, at);
    const picture = await x.request<{ data: Buffer }>((client, done) =>
      client.GetImage(2, x.root, left, top, width, height, 0xffffffff, done),
    );
    return picture!.data;
  }

  return {
    env,
    bus,
    start,

    /** What is on the screen in a part of the app's page, whatever program has drawn it: four bytes a pixel. */
    look,
    /** The colour at a point, as red, green and blue. */
    colourAt: async (page: Page, at: Point) =>
      [...(await look(page, { ...at, width: 1, height: 1 })).subarray(0, 3)].reverse(),

    /**
     * A person's hands on this page. Their keys go where the desktop sends them, and their mouse presses what
     * lies uppermost.
     */
    handsOn(page: Page): Hands {
      const press = (keys: string) =>
        xdotool(
          "key",
          keys.replace(/[^+]+/g, (name) => KEY_NAMES[name] ?? name),
        ).then(() => {});
      const moveTo = async (at: Point) => ["mousemove", ...(await onScreen(page, at))];
      return {
        press,
        type: async (text) => void (await xdotool("type", text)),
        move: async (to) => void (await xdotool(...(await moveTo(to)))),
        async click(at, { button = "left", count = 1 } = {}) {
          const press = held(BUTTONS[button]);
          await xdotool(...(await moveTo(at)), ...Array.from({ length: count }, () => press).flat());
        },
        async wheel(at, { y = 0 }) {
          await xdotool(...(await moveTo(at)), "click", y < 0 ? WHEEL_UP : WHEEL_DOWN);
        },
      };
    },

    run,
    xdotool,
    windows,
    /** Waits for a window of that size. */
    windowOf,
    cardUnder,
    /** Waits for a notice's card, which comes beside the bars and tools of the app's window. */
    noticeCard: () => cardUnder(1000, 190, 372),
    /**
     * Clicks on one of the app's panels. It waits until the panel has its picture there: beside the picture,
     * a click goes through.
     */
    async click(x: number, y: number) {
      await xdotool("mousemove", Math.round(x), Math.round(y));
      await until(async () => {
        const under = /WINDOW=(\d+)/.exec(await xdotool("getmouselocation", "--shell"))![1]!;
        return (await xdotool("search", "--onlyvisible", "--class", "Tamsel")).split("\n").includes(under);
      }, "a panel under the pointer");
      await xdotool(...held(BUTTONS.left));
    },

    /** Another program, which has the keyboard and keeps every key that it gets. */
    async openEditor() {
      const file = join(folder, "typed");
      start("xterm", "-class", "Editor", "-e", `stty -icanon; cat > ${file}`);
      await until(() => existsSync(file), "the other program");
      const window = await until(() => xdotool("search", "--onlyvisible", "--class", "Editor"));
      const hasKeyboard = async () => (await xdotool("getwindowfocus")) === window;
      const activate = () =>
        until(async () => (await hasKeyboard()) || void (await xdotool("windowactivate", window)));
      await activate();
      return { typed: () => readFileSync(file, "utf8"), hasKeyboard, activate };
    },

    /** Saves the whole screen, in a run whose TAMSEL_PICTURES names a folder. */
    async picture(name: string) {
      const pictures = process.env.TAMSEL_PICTURES;
      if (!pictures) return;
      mkdirSync(pictures, { recursive: true });
      await run("import", "-window", "root", join(pictures, `${name}.png`));
    },

    async close() {
      x.close();
      await Promise.all([...programs.map(end), bus.close()]);
      await end(server);
      rmSync(folder, { recursive: true, force: true });
    },
  };
}

const held = (button: number) => ["mousedown", button, "sleep", HELD_S, "mouseup", button];

async function firstLine(output: Readable): Promise<string> {
  return String((await once(output, "data"))[0]).trim();
}

async function end(child: ChildProcess): Promise<void> {
  if (child.exitCode !== null || child.signalCode !== null) return;
  child.kill();
  await once(child, "exit");
}
