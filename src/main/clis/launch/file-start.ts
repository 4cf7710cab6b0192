import { closeSync, openSync, readSync, realpathSync } from "node:fs";
import { attempt } from "../../base/thrown.ts";

const START_BYTES = 1024;

/** The file behind any links, and how it begins. That is empty where it can't be read. */
export function realStartOf(file: string): { path: string; text: string } {
  const path = attempt(() => realpathSync(file)) ?? file;
  let descriptor: number | undefined;
  try {
    descriptor = openSync(path, "r");
    const start = Buffer.alloc(START_BYTES);
    return { path, text: start.toString("utf8", 0, readSync(descriptor, start)) };
  } catch {
    return { path, text: "" };
  } finally {
    if (descriptor !== undefined) closeSync(descriptor);
  }
}
