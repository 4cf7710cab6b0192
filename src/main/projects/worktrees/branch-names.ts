/** From what a user types to the name of a branch and of its worktree's folder. */
import { sanitizeSlug } from "../../../common/rules/projects/branch-slug.ts";

/** A name that git accepts for a branch; empty when the typed one has no letter or digit. */
export function branchNameFrom(name: string): string {
  const branch = sanitizeSlug(name)
    .split("/")
    .map((part) => part.replaceAll(/^\.+|\.+$/g, "").replace(/\.lock$/, ""))
    .filter(Boolean)
    .join("/");
  return /[\p{L}\p{N}]/u.test(branch) ? sanitizeSlug(branch) : "";
}

export function freeSlug(wanted: string, takenNames: string[]): string {
  const taken = new Set(takenNames.map(sanitizeSlug));
  let slug = wanted;
  for (let number = 2; taken.has(slug); number++) slug = `${wanted}-${number}`;
  return slug;
}
