/** The app's main process. */
import { readFileSync } from "node:fs";
import { homedir } from "node:os";
import type { ErrorReports } from "../base/error-reports.ts";
import { hostOs } from "../base/system.ts";
import { launch } from "./launch.ts";
import { copyLegacyVariables } from "./lifecycle/legacy-variables.ts";
import { reportUncaughtErrors } from "./lifecycle/process-errors.ts";
import { forgetMissingTemporaryFolder } from "./lifecycle/temporary-folder.ts";
import { hasDisplay } from "./open-desktop.ts";
import { RUNS_ALREADY } from "./running-copy.ts";

/** The build stands in one folder, with this file at its top. */
const buildFolder = import.meta.dirname;

// Developers and agents free a port by `pkill -f node`. By its usual name, the app would end with the server.
process.title = "Tamsel";

// Before anything reads a variable. Every child process inherits the result.
copyLegacyVariables(process.env);
forgetMissingTemporaryFolder(process.env);
// On Windows agy's own updater opens a terminal window. It takes no other word than "true".
if (hostOs() === "win32") process.env.AGY_CLI_DISABLE_AUTO_UPDATE ??= "true";

/** Faults of the start itself wait here until they can be filed. */
const early: Parameters<ErrorReports["reportError"]>[] = [];
let reportError: ErrorReports["reportError"] = (...fault) => void early.push(fault);
reportUncaughtErrors(process, { reportError: (...fault) => reportError(...fault) });

export const running = launch({
  os: hostOs(),
  env: process.env,
  home: homedir(),
  version: JSON.parse(readFileSync(`${buildFolder}/../package.json`, "utf8")).version,
  buildFolder,
  tell: (line) => console.log(`[tamsel] ${line}`),
}).then(async (launched) => {
  if (!launched) return null;
  // The rest of the app is read while the browser starts.
  const { startApp } = await import("./app.ts");
  const app = await startApp(launched);
  if (!hasDisplay(launched)) console.log("Tamsel runs without a window. Ctrl+C ends it.");
  return app;
});

running.then(
  (app) => {
    if (!app) {
      console.log(RUNS_ALREADY);
      process.exit(0);
    }
    // Without a tray icon, nothing else tells that the app is still there.
    app.desktop.windows.onAllClosed(() => {
      if (!app.quit.isClosing() && !app.tray.isShown())
        console.log("Tamsel runs on. Start it again for its window; Ctrl+C ends it.");
    });
    ({ reportError } = app.host.errors);
    for (const fault of early) reportError(...fault);
    for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const)
      process.on(signal, app.quit.quitWithoutAsking);
  },
  (error) => {
    console.error(error instanceof Error ? error.message : error);
    process.exit(1);
  },
);
