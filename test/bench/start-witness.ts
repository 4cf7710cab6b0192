/** Runs in the place of the app's entry, clicks on Agents, and prints when things happened. */
import { enableCompileCache } from "node:module";
import { dirname, join } from "node:path";
import { pathToFileURL } from "node:url";
import type { App } from "../../src/main/app/app.ts";
import type { Page } from "../../src/platform/desktop.ts";
import { clickAgents } from "./click-agents.ts";

/** The entry of a copy of the app that has an empty page for a dashboard, to run in place of the real one. */
const emptyApp = process.env.EMPTY_APP;

const entry = emptyApp ?? process.argv[2]!;

// `npm start` has this cache too.
enableCompileCache(join(dirname(entry), "compiled"));
const main: { running: Promise<App> } = await import(pathToFileURL(entry).href);
const app = await main.running;
const page = await new Promise<Page>((resolve) => app.host.pages.onLoaded(resolve));
console.log(`moments ${JSON.stringify(await clickAgents(page, { isEmpty: Boolean(emptyApp) }))}`);
app.quit.quitWithoutAsking();
