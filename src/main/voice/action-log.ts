/** What Wren did, for somebody who wonders later. It holds names and outcomes, never what was said or written. */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import type { VoiceLogEntry } from "../../common/contract/records/voice.ts";
import { type Fields, textOf } from "../../common/rules/loose-json.ts";
import { codeOf, writeWhole } from "../base/files/whole-file.ts";

const MAX_LINES = 500;
const VALUE_CHARS = 120;
const ENTRY_CHARS = 80;
const MAX_ENTRIES = 6;
/** A page can send anything, and only these are kept. */
const FIELDS: readonly (keyof VoiceLogEntry)[] = [
  "kind",
  "action",
  "sub",
  "chat",
  "page",
  "project",
  "schedule",
  "account",
  "app",
  "onScreen",
  "ok",
  "error",
  "matches",
  "reason",
  "score",
  "seconds",
];

/** Throws when the disk refuses the line. */
export function addLogLine(folder: string, entry: Fields, now: number): void {
  const file = join(folder, "voice-agent-actions.log");
  const line: Record<string, unknown> = { at: new Date(now).toISOString() };
  for (const field of FIELDS) {
    const value = shortened(entry[field]);
    if (value !== "") line[field] = value;
  }
  const lines = [...readLines(file), JSON.stringify(line)].slice(-MAX_LINES);
  writeWhole(file, `${lines.join("\n")}\n`, { ownerOnly: true });
}

function readLines(file: string): string[] {
  try {
    return readFileSync(file, "utf8").split("\n").filter(Boolean);
  } catch (error) {
    if (codeOf(error) === "ENOENT") return [];
    throw error;
  }
}

function shortened(value: unknown): boolean | string | string[] {
  if (typeof value === "boolean") return value;
  if (Array.isArray(value))
    return value.slice(0, MAX_ENTRIES).map((entry) => textOf(entry).slice(0, ENTRY_CHARS));
  return textOf(value).slice(0, VALUE_CHARS);
}
