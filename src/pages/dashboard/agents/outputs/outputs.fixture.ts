/** A chat whose turns changed files, on the scripted bridge. */
import { chatRecord, closing, said, user } from "../../../../../test/pages/agents/records.ts";
import { bridge } from "../../../../../test/pages/agents/view.ts";
import type { ChatMessage } from "../../../../common/contract/records/chat-message.ts";
import type { TurnFile } from "../../../../common/contract/records/outputs.ts";
import { BLOG, openShop, SHOP } from "../preview/column.fixture.ts";

export function turnFile(path: string, more: Partial<TurnFile> = {}): TurnFile {
  const diff = "@@ -100,2 +100,2 @@\n const tax = 0.2;\n-return net;\n+return net * (1 + tax); // With tax.";
  const flags = { binary: false, cut: false, partial: false, canExpand: true };
  return {
    path,
    full: `${SHOP.path}/${path}`,
    status: "modified",
    added: 1,
    removed: 1,
    lines: 108,
    diff,
    ...flags,
    ...more,
  };
}

/** The closing message of each turn has the id "turn-1", "turn-2" and so on. `work` stands in the first turn. */
export async function openChangedShop(turns: TurnFile[][], work: ChatMessage[] = []): Promise<void> {
  const sums = (files: TurnFile[]) => ({ added: files.length, removed: files.length, count: files.length });
  const messages = turns.flatMap((files, at) => {
    const listed = files.map(({ path, status, added, removed }) => ({ path, status, added, removed }));
    const changes = { source: "git" as const, ...sums(files), files: listed };
    return [
      user("Add the tax", { id: `ask-${at + 1}` }),
      ...(at ? [] : work),
      said("Done."),
      closing({ id: `turn-${at + 1}`, changes }),
    ];
  });
  await openShop({
    chats: [
      { ...chatRecord({ id: "shop", cwd: SHOP.path, messages }), repoPath: SHOP.path },
      { ...chatRecord({ id: "blog", cwd: BLOG.path }), repoPath: BLOG.path },
    ],
  });
  bridge.answer("turnChangesList", ({ chatId }) => ({
    ok: true,
    turns: (chatId === "shop" ? turns : [])
      .map((files, at) => ({
        metaId: `turn-${at + 1}`,
        number: at + 1,
        prompt: "Add the tax",
        ...sums(files),
      }))
      .reverse(),
  }));
  bridge.answer("turnChangesRead", ({ metaId }) => ({
    ok: true,
    source: "git",
    files: turns[Number(metaId.slice(5)) - 1]!,
  }));
}

export const find = (selector: string) => document.querySelector<HTMLElement>(selector)!;
export const texts = (selector: string) =>
  [...document.querySelectorAll(selector)].map((node) => node.textContent);
