import { relative, resolve } from "node:path";
import type { ApprovalCard } from "../../../common/contract/records/chat-message.ts";
import { holdsPath } from "../../../common/rules/projects/folder-path.ts";
import { realPathIfMade } from "../../base/files/links.ts";

/** Where a path in the folder really lies when a link of that folder leads there. Empty when none does. */
export function linkedPlace(folder: string, path: string): string {
  if (!holdsPath(folder, path)) return "";
  const real = realPathIfMade(path);
  return real === resolve(realPathIfMade(folder), relative(folder, path)) ? "" : real;
}

/** The card's note, which also says where its folder or files really lie when a link of the project leads there. */
export function noteWithLinks({ note = "", cwd = "", diffs = [] }: ApprovalCard, folder: string): string {
  const led = [cwd, ...diffs.map(({ path }) => path)].map((path) =>
    linkedPlace(folder, resolve(folder, path)),
  );
  const places = [...new Set(led.filter(Boolean))];
  const links = places.length > 0 ? `A link leads to ${places.join(", ")}` : "";
  return [links, note].filter(Boolean).join("\n");
}
