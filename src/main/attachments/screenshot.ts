/** The program with which the user picks a part of the screen. */

import type { Os } from "../../platform/desktop.ts";
import type { Program } from "../base/programs/run-program.ts";

/** In the order in which they are tried. Each takes the file to write as its last argument. */
const LINUX_PROGRAMS = {
  "gnome-screenshot": ["--area", "--file"],
  spectacle: ["--region", "--background", "--nonotify", "--output"],
  maim: ["--select"],
  scrot: ["--select"],
  // While a part is picked with it, the whole screen stands still, with the menu that was fading. So it takes all, later.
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
