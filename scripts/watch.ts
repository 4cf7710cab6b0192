/** The app as `npm start` opens it, with its pages loading anew after each change of their source. */
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import type { App } from "../src/main/app/app.ts";
import { BUILD, watch } from "./build.ts";
import "./start.ts";

const main: { running: Promise<App> } = await import(pathToFileURL(join(BUILD, "main.js")).href);
const app = await main.running;

// One change can touch several bundles, which end shortly after each other.
let soon: NodeJS.Timeout | undefined;
await watch(() => {
  clearTimeout(soon);
  soon = setTimeout(() => {
    for (const page of app.host.pages.all()) page.reload();
  }, 50);
});
