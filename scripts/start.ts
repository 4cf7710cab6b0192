/** Opens the app. What it needs is made first, side by side, and this process then is the app's. */
import { enableCompileCache } from "node:module";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { stop } from "esbuild";
import type { App } from "../src/main/app/app.ts";
import { makeFallbackLaunchers, playedByStandIns, provideBackend } from "../stand-ins/launchers.ts";
import { provideBrowser } from "./browser.ts";
import { BUILD, buildWhenChanged } from "./build.ts";

const NOT_YOURS = `Tamsel builds itself in its own folder, so all in it must be yours. Was it started as root before? Then:
sudo chown -R "$USER" '${join(BUILD, "..")}'`;

// For all that is loaded from here on. Unlike its variable, the call doesn't reach the agents' processes.
enableCompileCache(join(BUILD, "compiled"));

const built = buildWhenChanged().catch(({ message }: Error) => {
  const isForeign = /EACCES|permission denied/i.test(message);
  console.error(isForeign ? `${message}\n${NOT_YOURS}` : message);
  process.exit(1);
});
// Loaded only now, while the bundler works in its own process.
const served = Promise.all([
  import("../src/account-service/provide.ts"),
  process.env.TAMSEL_DEMO === "1" ? import("../stand-ins/connected-apps.ts") : undefined,
]).then(([{ provideCloud }, played]) =>
  provideCloud(process.env, { say: console.log, openApps: played?.openConnectedApps }),
);
await Promise.all([provideBrowser(), served, built]);
// The bundler's own process would live as long as the app.
await stop();

provideBackend();
process.env.TAMSEL_FALLBACK_PATH = makeFallbackLaunchers();
// Agents would hand these on to npm in other projects, and nvm won't set itself up beside `npm_config_prefix`.
for (const name of Object.keys(process.env)) if (name.startsWith("npm_")) delete process.env[name];

const main: { running: Promise<App | null> } = await import(pathToFileURL(join(BUILD, "main.js")).href);
// The app tells of a failed start itself.
main.running.then(tellOfStandIns, () => {});

async function tellOfStandIns(app: App | null): Promise<void> {
  if (!app) return;
  await app.clis.shell.warmLoginPath();
  const missing = playedByStandIns(app.clis.shell.resolveExecutable);
  if (missing.length > 0) console.log(`Stand-ins play what this computer lacks: ${missing.join(", ")}`);
}
