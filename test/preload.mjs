/**
 * The test command loads this file before each test file that runs in Node, and before each of its threads. It is plain
 * JavaScript, and loads nothing else first: for TypeScript that isn't in the cache yet Node starts a parser, which costs
 * more than all that comes from the cache.
 */
import { enableCompileCache } from "node:module";
import { join } from "node:path";
import { isMainThread } from "node:worker_threads";

// Unlike its variable, the call doesn't reach the programs that tests start, whose passing paths would fill the cache.
enableCompileCache(join(import.meta.dirname, "..", "build", "compiled-tests"));

if (isMainThread) {
  const { after } = await import("node:test");
  const { PATIENCE_MS } = await import("./patience.ts");
  after(() => void setTimeout(failForLeak, PATIENCE_MS).unref());
}

/** A timer, socket or child that outlives the tests would hold up the run for ever. It is often a leak in the app too. */
function failForLeak() {
  const open = process.getActiveResourcesInfo().join(", ");
  console.error(`${process.argv[1]} is done, but its process doesn't end. Still open: ${open}`);
  process.exit(1);
}
