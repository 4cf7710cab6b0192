/** Access to the page store. The browser may refuse any read or write, and a value may hold anything. */
import { type Fields, fieldsOf, parseJson } from "../../common/rules/loose-json.ts";
import { keepKeys } from "./kept-in-store.ts";

let noteWritten: ReturnType<typeof keepKeys> | undefined;

/** Called once, before anything reads the store. */
export function refillPageStore(): void {
  noteWritten = keepKeys({ store: localStorage, copy: window.keptKeys, keep: window.zpDash.keepKeys });
}

export function readStored(key: string): string | null {
  try {
    return localStorage.getItem(key);
  } catch {
    return null;
  }
}

/** Everything in the store, for a search through it. Null when it can't be read. */
export function allStored(): string | null {
  try {
    return Object.values(localStorage).join("\n");
  } catch {
    return null;
  }
}

/** Null removes the key. Returns whether the store took it. */
export function writeStored(key: string, text: string | null): boolean {
  try {
    if (text === null) localStorage.removeItem(key);
    else localStorage.setItem(key, text);
  } catch {
    return false;
  }
  noteWritten?.(key, text);
  return true;
}

/** Undefined when the key is missing or holds no JSON. */
export function readStoredJson(key: string): unknown {
  return parseJson(readStored(key) ?? "");
}

export function writeStoredJson(key: string, value: unknown): boolean {
  return writeStored(key, JSON.stringify(value));
}

/**
 * Changes a key that holds one record. Undefined fields are left out. When no field is left, the key is
 * removed.
 */
export function changeStoredFields(key: string, change: (stored: Fields) => Fields): boolean {
  const text = JSON.stringify(change(fieldsOf(readStoredJson(key))));
  return writeStored(key, text === "{}" ? null : text);
}
