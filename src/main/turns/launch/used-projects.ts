/**
 * The projects in which a message was sent. An agent CLI runs what its folder's own settings name as soon as it
 * starts, and those may have come with a clone. So the app starts one by itself only where a message already has.
 */
import { join } from "node:path";
import { openStoreFile } from "../../base/files/store-file.ts";
import type { ReportError } from "../../base/reporting.ts";

const STORE_FILE = "agent-used-projects.json";

export type UsedProjects = ReturnType<typeof createUsedProjects>;

export function createUsedProjects(dataDir: string, report: ReportError) {
  const file = openStoreFile({ file: join(dataDir, STORE_FILE), field: "projects", report });
  const used = new Map(Object.entries(file.read()));

  /** A run that leaves the project's settings out, as a Planner's does, covers only more of its kind. */
  function covers(repoPath: string, { leavesOut }: { leavesOut: boolean }): boolean {
    const use = used.get(repoPath);
    return use === "any" || (leavesOut && use === "read-only");
  }

  function add(repoPath: string, run: { leavesOut: boolean }): void {
    if (covers(repoPath, run)) return;
    used.set(repoPath, run.leavesOut ? "read-only" : "any");
    file.write(Object.fromEntries(used));
  }

  function move(from: string, to: string): void {
    if (!used.has(from)) return;
    used.set(to, used.get(from));
    used.delete(from);
    file.write(Object.fromEntries(used));
  }

  return { covers, add, move, all: () => [...used.keys()] };
}
