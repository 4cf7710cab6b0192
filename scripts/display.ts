/** An X server without a screen, and what the tests use on it. Where it can't be had, the tests that need it are skipped. */
import { lacksDisplay } from "../test/own-display.ts";
import { installPrograms } from "./install-programs.ts";

export async function provideDisplay(): Promise<void> {
  if (process.platform !== "linux" || !lacksDisplay()) return;
  await installPrograms("an X server for tests", "xvfb", "openbox", "xdotool", "xterm", "dbus-daemon");
}
