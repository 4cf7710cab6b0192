/** Chats of one project may work in the same folder. */
import type { ChatAddress } from "../../../common/contract/records/chat.ts";
import type { Chats } from "../../chats/index.ts";
import type { Turns } from "../../turns/index.ts";
import { ownEdits } from "./own-edits.ts";

interface Needs {
  chats: Pick<Chats, "listChats" | "loadChat">;
  turns: Pick<Turns, "folderOf">;
  home: string;
}

/** The files that the agents of the project's other chats have written since, by real path. */
export async function writtenElsewhere(
  { chats, turns, home }: Needs,
  { repoPath, chatId }: ChatAddress,
  since: number,
): Promise<Set<string>> {
  const rows = await chats.listChats(repoPath);
  const others = rows.filter(({ id, updatedAt }) => id !== chatId && updatedAt >= since);
  const loaded = await Promise.all(others.map(({ id }) => chats.loadChat({ repoPath, chatId: id })));
  const written = loaded.flatMap((chat) => {
    if (!chat) return [];
    const toolRows = chat.messages.filter((row) => row.kind === "tool").filter(({ at }) => at >= since);
    return [...ownEdits(toolRows, turns.folderOf(repoPath, chat), home).paths];
  });
  return new Set(written);
}
