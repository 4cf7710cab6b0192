/**
 * Ends this process if the app is running, since new packages and pages would break that app. Otherwise this
 * prints nothing.
 */
import { callRunningCopy, RUNS_ALREADY } from "../src/main/app/running-copy.ts";

if (await callRunningCopy()) {
  console.log(RUNS_ALREADY);
  process.exit();
}
