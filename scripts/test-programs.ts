/** What tests use beside the browser. Where an X server can't be had, the tests that need it are skipped. */
import { lacks, lacksDisplay } from "../test/own-display.ts";
import { installPrograms } from "./install-programs.ts";

export async function provideTestPrograms(): Promise<void> {
  if (process.platform !== "linux") return;
  if (lacks("git", "ps")) await installPrograms("Git and ps", "git", "procps");
  if (lacks("git", "ps")) console.error("Many tests will fail, since they need Git and ps.");
  if (lacksDisplay())
    await installPrograms("an X server for tests", "xvfb", "openbox", "xdotool", "xterm", "dbus-daemon");
}
