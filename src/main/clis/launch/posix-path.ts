import { join } from "node:path";
import { isProgram } from "../../../platform/is-program.ts";

export function splitPath(pathValue: string): string[] {
  return [...new Set(pathValue.split(":"))].filter(Boolean);
}

export function mergePath(first: string, second: string): string {
  return splitPath(`${first}:${second}`).join(":");
}

/** A link is answered as it was found, not as its target. Empty when there is no such program. */
export function resolveExecutable(name: string, pathValue: string): string {
  if (!name) return "";
  const places = name.includes("/") ? [name] : splitPath(pathValue).map((folder) => join(folder, name));
  return places.find(isProgram) ?? "";
}
