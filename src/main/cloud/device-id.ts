import { randomUUID } from "node:crypto";
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { writeWhole } from "../base/files/whole-file.ts";
import { attempt } from "../base/thrown.ts";

/** Names this install to the cloud. It is made on first use and outlives updates and sign-outs. */
export function createDeviceId(dataDir: string): () => string {
  const file = join(dataDir, "device-id");
  let made = "";

  function make(): string {
    made ||= randomUUID();
    // On a full disk the same id serves from memory, so one computer doesn't count as many.
    attempt(() => writeWhole(file, made));
    return made;
  }

  return () => attempt(() => readFileSync(file, "utf8").trim()) || make();
}
