/** Two agents at work side by side: one in a project with a page in the preview, the other in a worktree without any. */
import { chatRecord, exchange, project } from "../../../../../test/pages/agents/records.ts";
import { bridge } from "../../../../../test/pages/agents/view.ts";
import { openInSplit } from "../model/chats/split.ts";
import { openPages, openShop, settled } from "../preview/column.fixture.ts";
import { approval } from "../turns/approval/approval.fixture.ts";

const TREE = { id: "tree", name: "tree", path: "/code/tree", branchSlug: "tree", repos: [] };
const SHOP = project("shop", { workspaces: [TREE] });

export async function openPanes(): Promise<void> {
  const places = { a: { cwd: SHOP.path }, b: { cwd: TREE.path, worktreeId: TREE.id } };
  const chats = (["a", "b"] as const).map((id) => ({
    ...chatRecord({ id, messages: exchange("Go", `Answer of ${id}`), ...places[id] }),
    repoPath: SHOP.path,
  }));
  await openShop({ projects: [SHOP], chats, open: "a" });
  await openPages("shop");
  await openInSplit("b");
  for (const id of "ab") bridge.begin(id).save(approval());
  await settled();
}
