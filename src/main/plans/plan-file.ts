/** Only the agent's command writes a plan. The app reads and removes it. */
import { rmSync } from "node:fs";
import { dirname } from "node:path";
import { fieldsOf, listOf, numberOf } from "../../common/rules/loose-json.ts";
import { isLink } from "../base/files/links.ts";
import { makeFolderWithin, readJsonFile, setAside, writeWhole } from "../base/files/whole-file.ts";
import { withLockFolder } from "../base/programs/lock-folder.ts";
import { type ChatPlan, SCHEMA_VERSION } from "./plan.ts";

const STATUSES: readonly unknown[] = ["pending", "active", "done", "skipped"];

/** Null also for a file that holds no plan. */
export function readPlan(file: string): ChatPlan | null {
  const found = readJsonFile(file);
  const fields = fieldsOf(found.state === "read" && found.value);
  const { version, id, steps } = fields;
  const isStep = (step: unknown) =>
    typeof fieldsOf(step).title === "string" && STATUSES.includes(fieldsOf(step).status);
  if (version !== SCHEMA_VERSION || typeof id !== "string" || !Array.isArray(steps) || !steps.every(isStep))
    return null;
  const counts = { rev: numberOf(fields.rev) || 1, seq: numberOf(fields.seq) || steps.length };
  return { ...fields, ...counts, dropped: listOf(fields.dropped), change: fields.change ?? null } as ChatPlan;
}

/** The agent and its subagents share one plan, and may change it at the same moment. */
export function updatePlan(file: string, change: (plan: ChatPlan | null) => ChatPlan): ChatPlan {
  if (isBehindLink(file)) throw new Error(`Tamsel keeps no plan behind a link: ${dirname(file)}`);
  const project = dirname(dirname(dirname(file)));
  makeFolderWithin(project, dirname(file));
  return withLockFolder(file, () => {
    const before = readPlan(file);
    const plan = change(before);
    if (!before && readJsonFile(file).state !== "missing") setAside(file);
    writeWhole(file, `${JSON.stringify(plan, null, 2)}\n`, { within: project });
    return plan;
  });
}

export function clearPlan(file: string): void {
  try {
    if (!isBehindLink(file)) rmSync(file, { force: true });
  } catch {}
}

function isBehindLink(file: string): boolean {
  return [dirname(file), dirname(dirname(file))].some(isLink);
}
