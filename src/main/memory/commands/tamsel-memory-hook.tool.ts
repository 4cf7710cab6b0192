import { text } from "node:stream/consumers";
import { hookOutput } from "./hook.ts";

try {
  process.stdout.write(await hookOutput(await text(process.stdin), process.env));
} catch {
  // Claude Code shows a hook's failure, and memory that is unavailable must not cost the session more than that.
}
