/** The page's lasting store. It may refuse any read or write, and what is in it may be anything. */
import { parseJson } from "../../rules/loose-json.ts";

export function readStored(key: string): string | null {
  try {
    return localStorage.getItem(key);
  } catch {
    return null;
  }
}

/** Null removes the key. Returns whether the store took it. */
export function writeStored(key: string, text: string | null): boolean {
  try {
    if (text === null) localStorage.removeItem(key);
    else localStorage.setItem(key, text);
    return true;
  } catch {
    return false;
  }
}

/** Undefined when the key is missing or holds no JSON. */
export function readStoredJson(key: string): unknown {
  return parseJson(readStored(key) ?? "");
}

export function writeStoredJson(key: string, value: unknown): boolean {
  return writeStored(key, JSON.stringify(value));
}
