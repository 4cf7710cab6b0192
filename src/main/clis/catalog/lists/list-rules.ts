/** What any list of models is held to. Ids end up on command lines, and labels on the screen. */

import { readJsonFile, writeWhole } from "../../../base/files/whole-file.ts";
import { messageOf } from "../../../base/thrown.ts";

export const MAX_ROWS = 60;

/** Allows every character that occurs in the ids of the eight thousand models which OpenCode knows. */
export function isModelId(value: unknown): value is string {
  return typeof value === "string" && /^[a-z0-9][\w./:@~[\]-]{0,119}$/i.test(value);
}

export function isLabel(value: unknown): value is string {
  return typeof value === "string" && value.length <= 60 && !/[\p{Cc}<>]/u.test(value);
}

export function labelOr(value: unknown, fallback: string): string {
  const label = trimmed(value);
  return label && isLabel(label) ? label : fallback;
}

/** Empty for anything but a text. */
export function trimmed(value: unknown): string {
  return typeof value === "string" ? value.trim() : "";
}

export interface FileCache {
  /** Null when there is none that can be read. */
  readCache(): unknown;
  writeCache(value: unknown): void;
}

/** A copy of what can be asked for again, so a damaged one is written over and a failed write only logged. */
export function fileCache(file: string, log: (line: string) => void): FileCache {
  let written = "";
  return {
    readCache() {
      const found = readJsonFile(file);
      return found.state === "read" ? found.value : null;
    },
    writeCache(value) {
      const text = JSON.stringify(value);
      try {
        if (text !== written) writeWhole(file, text);
        written = text;
      } catch (error) {
        log(`[agent-models] model list not saved: ${messageOf(error)}`);
      }
    },
  };
}
