/** The program with which the user picks a part of the screen. */

import type { Os } from "../../platform/desktop.ts";
import type { Program } from "../base/programs/run-program.ts";

/** In the order in which they are tried. Each takes the file to write as its last argument. */
const LINUX_PROGRAMS = {
  "gnome-screenshot": ["--area", "--file"],
  spectacle: ["--region", "--background", "--nonotify", "--output"],
  maim: ["--select"],
  scrot: ["--select"],
  // Picking a part with `import` freezes the screen, and the menu that was just closed would still be on it.
  // So it takes the whole screen, after a pause.
  import: ["-silent", "-pause", "1", "-window", "root"],
};

/** `find` answers a program's path, or nothing when it is not installed. */
export function captureProgram(
  os: Os,
  env: NodeJS.ProcessEnv,
  find: (name: string) => string,
): Program | undefined {
  if (os === "darwin") return { command: "/usr/sbin/screencapture", args: ["-i", "-x"] };
  // Most of them read the X server, which under Wayland has only a black picture.
  if (os !== "linux" || env.WAYLAND_DISPLAY) return undefined;
  return Object.entries(LINUX_PROGRAMS)
    .map(([name, args]) => ({ command: find(name), args }))
    .find(({ command }) => command);
}
