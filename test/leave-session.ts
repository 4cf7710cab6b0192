/** Keeps tests, and every browser and app that they start, away from the settings and the desktop of whoever runs them. */
import { mkdirSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";

/**
 * What is taken over from a developer: where programs lie, and how they reach the internet. Any other variable
 * could change what a test sees, such as an agent's key, a setting of Node, another language or another time zone.
 */
const KEPT =
  /^(PATH|SHELL|USER|LOGNAME|TERM|CI|TMPDIR|TEMP|TAMSEL_.*|NIX_.*|LD_LIBRARY_PATH|NODE_EXTRA_CA_CERTS|.*_proxy)$/i;
const DISPLAYS = /^(DISPLAY|WAYLAND_DISPLAY|XAUTHORITY|XDG_RUNTIME_DIR)$/;
const BUSES = ["DBUS_SESSION_BUS_ADDRESS", "DBUS_SYSTEM_BUS_ADDRESS"];

export function leaveSession({ keepsDisplay = false } = {}): void {
  const { env } = process;
  // Windows itself needs variables that its programs don't know.
  for (const name of process.platform === "win32" ? [] : Object.keys(env))
    if (!KEPT.test(name) && !(keepsDisplay && DISPLAYS.test(name))) delete env[name];
  // The developer's Git may sign each commit, or run hooks, and their shell may print something.
  const home = join(tmpdir(), "home");
  mkdirSync(home);
  // Without SHLVL, some bashes take a test's pipe for a remote login.
  Object.assign(env, { HOME: home, LANG: "C.UTF-8", TZ: "UTC", SHLVL: "1" });
  // A program that is given no address looks for the bus in its usual place.
  for (const name of BUSES) env[name] = "disabled:";
}
