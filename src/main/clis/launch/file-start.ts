import { realpathSync } from "node:fs";
import { readBytes } from "../../base/cli-logs/jsonl-follower.ts";
import { attempt } from "../../base/thrown.ts";

const START_BYTES = 1024;

/** The file behind any links, and how it begins. That is empty where it can't be read. */
export function realStartOf(file: string): { path: string; text: string } {
  const path = attempt(() => realpathSync(file)) ?? file;
  return { path, text: attempt(() => readBytes(path, 0, START_BYTES).toString()) ?? "" };
}
