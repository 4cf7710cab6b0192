/** Reads values from the page's store, which may hold anything, and keeps only what is usable. */
import { fieldsOf, listOf } from "../../../../common/rules/loose-json.ts";

export function texts(stored: unknown): string[] {
  return listOf(stored).filter((entry) => typeof entry === "string");
}

export function textsByKey(stored: unknown): Record<string, string> {
  const fields = Object.entries(fieldsOf(stored));
  return Object.fromEntries(
    fields.filter((field): field is [string, string] => typeof field[1] === "string"),
  );
}
