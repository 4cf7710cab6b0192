import { rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { fieldsOf, numberOf } from "../../common/rules/loose-json.ts";
import { readJsonFile } from "../base/files/whole-file.ts";
import { isThere, processStart } from "../base/programs/process-start.ts";

/** Keeps a second worker off the state folder. Answers the function that lets it go. */
export function lockWorker(stateDir: string): () => void {
  const file = join(stateDir, "worker.lock");
  const found = readJsonFile(file);
  if (found.state !== "missing") {
    const lock = fieldsOf(found.state === "read" && found.value);
    const pid = numberOf(lock.pid);
    if (!Number.isInteger(pid) || pid < 1) throw new Error("Invalid worker lock.");
    // A restarted workspace gives out the same process ids again, often the old worker's to the new worker.
    const isAnother = pid === process.pid || (lock.started && lock.started !== processStart(pid));
    if (!isAnother && isThere(pid)) throw new Error("A cloud worker is already running.");
    rmSync(file);
  }
  writeFileSync(file, JSON.stringify({ pid: process.pid, started: processStart(process.pid) }), {
    flag: "wx",
    mode: 0o600,
  });
  return () => rmSync(file, { force: true });
}
