/**
 * The test command loads this file before each test file that runs in Node, and before each of its threads. It is plain
 * JavaScript, and loads nothing else first: for TypeScript that isn't in the cache yet Node starts a parser, which costs
 * more than all that comes from the cache.
 */
import { existsSync, readFileSync } from "node:fs";
import { enableCompileCache, registerHooks } from "node:module";
import { dirname, join } from "node:path";
import { pathToFileURL } from "node:url";
import { isMainThread } from "node:worker_threads";

const root = join(import.meta.dirname, "..");
const top = `${pathToFileURL(root)}/`;
const run = dirname(process.env.TAMSEL_TEST_BUILD ?? "");
const plain = join(run, "plain");

enableCompileCache(join(root, "build", "compiled-tests"));
// The programs that tests start have a cache of their own, which is deleted after the run. Many of them lie
// at paths that don't last.
if (process.env.TAMSEL_TEST_BUILD) process.env.NODE_COMPILE_CACHE = join(run, "compiled");

if (existsSync(plain))
  registerHooks({
    load(url, context, next) {
      const file = url.startsWith(top) && url.endsWith(".ts") && decodeURI(url.slice(top.length));
      if (!file || file.startsWith("node_modules/")) return next(url, context);
      return { format: "module", source: readFileSync(join(plain, file), "utf8"), shortCircuit: true };
    },
  });

if (isMainThread) {
  const { after } = await import("node:test");
  const { PATIENCE_MS } = await import("./patience.ts");
  after(() => void setTimeout(failForLeak, PATIENCE_MS).unref());
}

/**
 * Ends the run. A timer, socket or child process that outlives the tests would hold it up for ever, and is
 * often a leak in the app too.
 */
function failForLeak() {
  const open = process.getActiveResourcesInfo().join(", ");
  console.error(`${process.argv[1]} is done, but its process doesn't end. Still open: ${open}`);
  process.exit(1);
}
