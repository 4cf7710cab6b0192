/** Opens the app. What it needs is made first, side by side, and this process then is the app's. */
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { stop } from "esbuild";
import { addMissingPrograms, provideBackend } from "../stand-ins/launchers.ts";
import { provideBrowser } from "./browser.ts";
import { BUILD, build } from "./build.ts";

const built = build().catch((error: Error) => {
  console.error(error.message);
  process.exit(1);
});
// Loaded only now, while the bundler works in its own process.
const served = import("../stand-ins/cloud/provide.ts").then(({ provideCloud }) =>
  provideCloud(process.env, console.log),
);
await Promise.all([provideBrowser(), served, built]);
// The bundler's own process would live as long as the app.
await stop();

provideBackend();
const missing = addMissingPrograms(process.env);
if (missing.length > 0) console.log(`Stand-ins play what this computer lacks: ${missing.join(", ")}`);

await import(pathToFileURL(join(BUILD, "main.js")).href);
