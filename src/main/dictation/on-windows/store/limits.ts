/** How long the words of the lists may be, and how they are compared. */
import { HttpError } from "./http-error.ts";

export const MAX_DICT_FIELD_LEN = 100;
export const MAX_EXPANSION_TRIGGER_LEN = 100;
export const MAX_EXPANSION_TEXT_LEN = 10_000;

/** In characters as a person counts them: an emoji is one. */
export function lengthOf(text: string): number {
  return [...text].length;
}

/** A sent value as text, trimmed. One that is too long is refused. */
export function cleanField(value: string | null | undefined, label: string, limit: number): string {
  const text = (value ?? "").trim();
  if (lengthOf(text) > limit)
    throw new HttpError(400, `${label} must be ${limit.toLocaleString("en-US")} characters or fewer`);
  return text;
}

/** Lowers only A to Z, as the backend program's database does. Two rows may not be alike by it. */
export function foldAscii(text: string): string {
  return text.replace(/[A-Z]+/g, (letters) => letters.toLowerCase());
}

/** Makes words alike that differ only in case. "ß" and "SS" are such. */
export function foldCase(text: string): string {
  return text.toUpperCase().toLowerCase();
}
