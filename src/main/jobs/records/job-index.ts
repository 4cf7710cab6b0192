/** One small file in the app's folder for each job of any project. It only says where the record is. */
import { createHash } from "node:crypto";
import { existsSync, readdirSync, rmSync } from "node:fs";
import { basename, join, resolve } from "node:path";
import { fieldsOf } from "../../../common/rules/loose-json.ts";
import { readJsonFile, writeWhole } from "../../base/files/whole-file.ts";
import { findJob } from "./job-folder.ts";
import { isJobKey, type Job } from "./job-record.ts";

export interface IndexedJob extends Job {
  id: string;
  root: string;
}

/** Adds a job to the list. Never throws, since a job that can't be listed runs all the same. */
export function registerBackground(indexDir: string, root: string, key: string): void {
  const entry = { root: resolve(root), key, addedAt: Date.now() };
  try {
    writeWhole(join(indexDir, `${idOf(root, key)}.json`), JSON.stringify(entry), { ownerOnly: true });
  } catch {}
}

export function forgetBackground(indexDir: string, id: string): void {
  rmSync(join(indexDir, `${id}.json`), { force: true });
}

/** Newest first. The entry of a job whose folder is gone is removed. */
export function listBackground(indexDir: string): IndexedJob[] {
  const names = existsSync(indexDir) ? readdirSync(indexDir).filter((name) => name.endsWith(".json")) : [];
  const jobs = names.flatMap((name) => {
    const file = readJsonFile(join(indexDir, name));
    const { root, key } = fieldsOf(file.state === "read" && file.value);
    if (typeof root !== "string" || typeof key !== "string" || !isJobKey(key)) return [];
    const id = basename(name, ".json");
    const job = findJob(root, key);
    if (!job) forgetBackground(indexDir, id);
    return job ? { ...job, root, id } : [];
  });
  return jobs.sort((one, other) => (other.startedAt ?? 0) - (one.startedAt ?? 0));
}

function idOf(root: string, key: string): string {
  return createHash("sha256")
    .update(`${resolve(root)}\0${key}`)
    .digest("hex")
    .slice(0, 24);
}
