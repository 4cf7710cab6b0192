/** What the user wrote about a project or one of its rows, by the key of that place. */
import { fieldsOf, textOf } from "../../../../../common/rules/loose-json.ts";
import { changeStoredFields, readStoredJson } from "../../../../shared/page-store.ts";

const STORE_KEY = "tamsel_agent_space_details";
export const MAX_DESCRIPTION = 500;

export function descriptionOf(key: string): string {
  return clean(textOf(fieldsOf(fieldsOf(readStoredJson(STORE_KEY))[key]).description));
}

/** Returns whether the store took it. */
export function setDescription(key: string, typed: string): boolean {
  const description = clean(typed);
  return changeStoredFields(STORE_KEY, (all) => ({
    ...all,
    [key]: description ? { ...fieldsOf(all[key]), description } : undefined,
  }));
}

export function forgetDescriptions(isGone: (key: string) => boolean): void {
  changeStoredFields(STORE_KEY, (all) =>
    Object.fromEntries(Object.entries(all).filter(([key]) => !isGone(key))),
  );
}

function clean(text: string): string {
  return text.trim().slice(0, MAX_DESCRIPTION);
}
