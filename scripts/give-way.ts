/**
 * Ends this process when the app runs: new packages and pages would take the floor from under it. Silent otherwise.
 */
import { callRunningCopy, RUNS_ALREADY } from "../src/main/app/running-copy.ts";

if (await callRunningCopy()) {
  console.log(RUNS_ALREADY);
  process.exit();
}
