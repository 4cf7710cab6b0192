/** Opens the app in this process. What the app needs is made first, side by side. */
import { enableCompileCache } from "node:module";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { stop } from "esbuild";
import { provideBackend } from "../stand-ins/launchers.ts";
import { provideBrowser } from "./browser.ts";
import { BUILD, buildWhenChanged } from "./build.ts";

const NOT_YOURS = `Tamsel builds itself in its own folder, so all in it must be yours. Was it started as root before? Then:
sudo chown -R "$USER" '${join(BUILD, "..")}'`;

// Keeps the compiled code of all that is loaded from here on. Unlike the variable for it, this call doesn't
// reach the agents' processes.
enableCompileCache(join(BUILD, "compiled"));

const built = buildWhenChanged(() => import("./give-way.ts")).catch(({ message }: Error) => {
  const isForeign = /EACCES|permission denied/i.test(message);
  console.error(isForeign ? `${message}\n${NOT_YOURS}` : message);
  process.exit(1);
});
// These are loaded only now, while the bundler works in its own process.
const served = Promise.all([
  import("../src/account-service/provide.ts"),
  process.env.TAMSEL_DEMO === "1" ? import("../stand-ins/connected-apps.ts") : undefined,
]).then(([{ provideCloud }, played]) =>
  provideCloud(process.env, { say: console.log, openApps: played?.openConnectedApps }),
);
await Promise.all([provideBrowser(), served, built]);
// The bundler's process would otherwise live as long as the app.
await stop();

provideBackend();
// Agents would hand these on to npm in other projects, and nvm won't set itself up beside `npm_config_prefix`.
for (const name of Object.keys(process.env)) if (name.startsWith("npm_")) delete process.env[name];

await import(pathToFileURL(join(BUILD, "main.js")).href);
