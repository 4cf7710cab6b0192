/** For a script that `Computer.spawn` runs in the place of the app's entry: the app that it has just started. */
import { pathToFileURL } from "node:url";
import type { App } from "../../src/main/app/app.ts";
import type { OpenApp } from "../app.ts";
import { until } from "../until.ts";

const main: { running: Promise<App> } = await import(pathToFileURL(process.argv[2]!).href);
const app = await main.running;

/** The part of an `OpenApp` that a visitor needs. */
export const thisApp = {
  app,
  computer: { home: process.env.HOME! },
  dashboard: () =>
    until(() => {
      const page = app.mainWindow.pane("dashboard");
      return app.mainWindow.activePane() === "dashboard" && page && !page.isLoading() ? page : null;
    }, "the dashboard"),
} as OpenApp;
