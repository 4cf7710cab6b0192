import { relative, resolve } from "node:path";
import type { ApprovalCard } from "../../../common/contract/records/chat-message.ts";
import { holdsPath } from "../../../common/rules/projects/folder-path.ts";
import { realPathIfMade } from "../../base/files/links.ts";

/** The card's note, which also says where its folder or files really lie when a link of the project leads there. */
export function noteWithLinks({ note = "", cwd = "", diffs = [] }: ApprovalCard, folder: string): string {
  const top = realPathIfMade(folder);
  const led = [cwd, ...diffs.map(({ path }) => path)].flatMap((path) => {
    const named = resolve(folder, path);
    const real = realPathIfMade(named);
    return holdsPath(folder, named) && real !== resolve(top, relative(folder, named)) ? real : [];
  });
  const links = led.length > 0 ? `A link leads to ${[...new Set(led)].join(", ")}` : "";
  return [links, note].filter(Boolean).join("\n");
}
