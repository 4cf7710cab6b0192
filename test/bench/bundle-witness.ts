/** A witness is a script that runs in the place of the app's entry, loads the app and looks on. */
import { join } from "node:path";
import { build } from "esbuild";
import type { Computer } from "../app.ts";

/** Bundles a witness, since Node is slow to read its first TypeScript. Returns the bundle's path. */
export async function bundleWitness({ home }: Computer, name: string): Promise<string> {
  const outfile = join(home, `${name}.mjs`);
  const entryPoints = [join(import.meta.dirname, `${name}.ts`)];
  await build({ entryPoints, outfile, bundle: true, platform: "node", format: "esm" });
  return outfile;
}
