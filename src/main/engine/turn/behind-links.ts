import { relative, resolve } from "node:path";
import type { ApprovalCard } from "../../../common/contract/records/chat-message.ts";
import { holdsPath } from "../../../common/rules/projects/folder-path.ts";
import { realPathIfMade } from "../../base/files/links.ts";

const MOST_WORDS = 500;

/** Where a path in the folder really lies when a link of that folder leads there. Empty when none does. */
export function linkedPlace(folder: string, path: string): string {
  if (!holdsPath(folder, path)) return "";
  const real = realPathIfMade(path);
  return real === resolve(realPathIfMade(folder), relative(folder, path)) ? "" : real;
}

/**
 * Says where the card's folder or files really lie when a link of the project leads there. Of a command's
 * words, only those that lead out of the project count: programs and packages are full of links to each
 * other.
 */
export function whereLinksLead(
  { cwd = "", diffs = [], note = "" }: ApprovalCard,
  words: readonly string[],
  folder: string,
): string {
  const from = resolve(folder, cwd);
  const inside = [folder, from].map(realPathIfMade);
  const out = words
    .slice(0, MOST_WORDS)
    .map((word) => linkedPlace(folder, resolve(from, word)))
    .filter((real) => !inside.some((each) => holdsPath(each, real)));
  const led = [from, ...diffs.map(({ path }) => resolve(folder, path))].map((path) =>
    linkedPlace(folder, path),
  );
  const places = [...new Set([...led, ...out])].filter((real) => real && !note.includes(real));
  return places.length > 0 ? `A link leads to ${places.join(", ")}` : "";
}
