import { recordsOf } from "../../../../common/rules/loose-json.ts";
import { lengthOf, MAX_DICT_FIELD_LEN } from "./limits.ts";

/** A correction that the account's admin gives to everyone. */
export interface GlobalEntry {
  phrase: string;
  replacement: string;
}

/** One that breaks a rule is left out, and the others count. */
export function globalEntries(found: readonly unknown[]): GlobalEntry[] {
  return recordsOf(found)
    .map(({ phrase, replacement }) => ({
      phrase: String(phrase || "").trim(),
      replacement: String(replacement || "").trim(),
    }))
    .filter(
      ({ phrase, replacement }) =>
        phrase !== "" && [phrase, replacement].every((text) => lengthOf(text) <= MAX_DICT_FIELD_LEN),
    );
}
