/** Opens the design library in a window of the app's own desktop layer. It may run beside the app. */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { stop } from "esbuild";
import { hasDisplay, openDesktop } from "../src/main/app/open-desktop.ts";
import { hostOs } from "../src/main/base/system.ts";
import { provideBrowser } from "./browser.ts";
import { BUILD, buildLibrary } from "./build.ts";

await Promise.all([provideBrowser(), buildLibrary()]);
await stop();

const dataDir = mkdtempSync(join(tmpdir(), "tamsel-library-"));
process.on("exit", () => rmSync(dataDir, { recursive: true, force: true }));

const { env } = process;
const os = hostOs();
const { app, windows } = openDesktop(
  { os, env, version: "0.0.0", buildFolder: BUILD },
  dataDir,
  console.error,
);
// Keeps this process alive until the browser runs. The questions to the X server that are open before don't
// do that.
const awake = setInterval(() => {}, 1000);
await app.whenReady();
clearInterval(awake);
windows
  .create({ title: "Tamsel Design library", width: 1240, height: 900, minWidth: 820, minHeight: 480 })
  .addView(windows.createPage({ kind: "library", file: "library/library.html" }));

windows.onAllClosed(() => app.quit());
for (const signal of ["SIGINT", "SIGTERM"] as const) process.on(signal, () => app.quit());
if (!hasDisplay({ os, env })) console.log("The library runs without a window. Ctrl+C ends it.");
