/** Makes sure that there is a browser for the app's windows, and installs one where that needs no question. */
import { findBrowser } from "../src/platform/chromium/find-browser.ts";
import type { Os } from "../src/platform/desktop.ts";
import { installPrograms } from "./install-programs.ts";

export async function provideBrowser(): Promise<void> {
  const search = { os: process.platform as Os, env: process.env };
  if (findBrowser(search)) return;
  await installPrograms("Chromium", "chromium");
  if (findBrowser(search)) return;
  console.error(
    "Tamsel needs a browser of the Chromium family: install Chromium, Chrome or Edge, or name its program in TAMSEL_BROWSER.",
  );
  process.exit(1);
}
