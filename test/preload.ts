/** The test command loads this file before each test file that runs in Node, and before each of its threads. */
import { enableCompileCache } from "node:module";
import { join } from "node:path";
import { after } from "node:test";
import { isMainThread } from "node:worker_threads";
import { PATIENCE_MS } from "./patience.ts";

// Unlike its variable, the call doesn't reach the programs that tests start, whose passing paths would fill the cache.
enableCompileCache(join(import.meta.dirname, "..", "build", "compiled-tests"));

if (isMainThread) after(() => void setTimeout(failForLeak, PATIENCE_MS).unref());

/** A timer, socket or child that outlives the tests would hold up the run for ever. It is often a leak in the app too. */
function failForLeak(): never {
  const open = process.getActiveResourcesInfo().join(", ");
  console.error(`${process.argv[1]} is done, but its process doesn't end. Still open: ${open}`);
  process.exit(1);
}
