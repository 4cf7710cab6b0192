import { resolve } from "node:path";
import type { ApprovalCard } from "../../../common/contract/records/chat-message.ts";
import { holdsPath } from "../../../common/rules/projects/folder-path.ts";
import { realPath, steersIn } from "./steered-paths.ts";

/**
 * What a yes for the whole chat covers. The app keeps to it by itself, because a CLI's own may cover more than the button
 * says. Undefined for what is asked about each time.
 */
export function standingRule(
  card: ApprovalCard,
  cwd: string,
  home: string,
): { covers: string; words: string } | undefined {
  const { canSession, kind, title, detail, diffs = [] } = card;
  if (!canSession) return undefined;
  if (kind === "command" && detail)
    return { covers: `run ${detail} in ${card.cwd ?? ""}`, words: "this command" };
  // Deleting and moving are edits with a title of their own.
  if (!/^(Create|Edit) /.test(title) || diffs.length === 0 || diffs.some(({ path }) => !path))
    return undefined;
  const paths = diffs.map(({ path }) => resolve(cwd, path));
  const isUsual = paths.every(
    (path) => holdsPath(realPath(cwd), realPath(path)) && !steersIn(cwd, path, home),
  );
  return isUsual ? { covers: "edit", words: "edits in this project" } : undefined;
}
