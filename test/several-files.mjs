/**
 * Runs the test files that it is given in one process, one after the other: most need less time than a process needs to
 * start. It is plain JavaScript for the same reason as `preload.mjs`.
 */
import { test } from "node:test";

for (const file of process.argv.slice(2)) {
  try {
    await import(file);
  } catch (error) {
    test(file, () => {
      throw error;
    });
  }
}
