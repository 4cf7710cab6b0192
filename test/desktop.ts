/** The app's real desktop layer, with a profile that ends with the test. */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { BUILD } from "../scripts/build.ts";
import { type ChromiumDesktop, createChromiumDesktop } from "../src/platform/chromium/desktop.ts";
import { findBrowser } from "../src/platform/chromium/find-browser.ts";
import type { Os } from "../src/platform/desktop.ts";
import type { IconShape } from "../src/platform/draw-icon.ts";
import { provideBuild } from "./build.ts";

export const TEST_ICON: IconShape = { colour: [10, 20, 30], corner: 8, lineWidth: 0, lines: [] };

/**
 * Opens a desktop without a display, unless `xDisplay` names one. `switches` are the browser's own, such as
 * one for a microphone that plays a file.
 */
export async function openTestDesktop(
  pagesFolder: string,
  switches: readonly string[] = [],
  xDisplay?: string,
  os: Os = "linux",
): Promise<ChromiumDesktop> {
  await provideBuild();
  const profile = mkdtempSync(join(tmpdir(), "tamsel-test-"));
  const program = findBrowser({ os: "linux", env: process.env });
  if (!program) throw new Error("No Chromium-family browser was found.");
  const desktop = createChromiumDesktop({
    os,
    browser: {
      seats: [{ program, profile }],
      display: xDisplay !== undefined,
      xDisplay,
      isRoot: process.getuid?.() === 0,
      switches,
      icon: TEST_ICON,
      locale: "en-US",
    },
    look: { tone: "dark", background: "#000000" },
    pagesFolder,
    scriptsFolder: join(BUILD, "host"),
    version: "0.0.0",
    isPackaged: false,
    resourcesPath: "",
    instanceSocket: join(profile, "instance.sock"),
    outside: false,
  });
  await desktop.app.whenReady();
  return {
    ...desktop,
    async close() {
      await desktop.close();
      rmSync(profile, { recursive: true, force: true, maxRetries: 5 });
    },
  };
}
