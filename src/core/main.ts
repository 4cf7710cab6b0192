/** The app's main process. */
import { readFileSync } from "node:fs";
import { hostOs } from "../base/system.ts";
import { startApp } from "./app.ts";

/** The build stands in one folder, with this file at its top. */
const buildFolder = import.meta.dirname;

/**
 * The version comes from the `package.json` one level above the build folder; if that can't be
 * read or parsed, this throws before the app starts.
 */
export const running = startApp({
  os: hostOs(),
  env: process.env,
  version: JSON.parse(readFileSync(`${buildFolder}/../package.json`, "utf8")).version,
  buildFolder,
});

running.then(
  (app) => {
    // A falsy result means that another instance is running, so this process leaves with code 0.
    if (!app) {
      console.log("Tamsel runs already. Its window comes forward.");
      process.exit(0);
    }
    if (!app.isOnScreen) console.log("Tamsel runs without a window. Ctrl+C ends it.");
    // A listener replaces Node's default of ending at once, so the app quits in its normal way.
    for (const signal of ["SIGINT", "SIGTERM"] as const) process.on(signal, () => app.desktop.app.quit());
  },
  (error) => {
    console.error(error instanceof Error ? error.message : error);
    process.exit(1);
  },
);
