/** What the other chats of a project say of documents, which tells theirs from those of the chat that is looked at. */
import type { ChatAddress, ChatIndexRow, ChatRecord } from "../../../common/contract/records/chat.ts";
import { writtenPaths } from "../../../common/rules/chats/edited-paths.ts";
import { baseName } from "../../../common/rules/preview/file-kinds.ts";
import type { Chats } from "../../chats/index.ts";
import { firstOnDisk, inPieces, linkTargets, resolvePath, spellingsOf } from "./chat-sources.ts";

export interface OtherChat {
  /** Whether the chat's tools wrote the file, or one of its answers links it. */
  claims(path: string): boolean;
  /** The names of the files that its commands mention. */
  named: ReadonlySet<string>;
}

export type OtherChats = ReturnType<typeof createOtherChats>;

export function createOtherChats(chats: Pick<Chats, "loadChat">, home: string) {
  /** A chat's row in the list is replaced whenever the chat changes, so what was found is good as long as the row. */
  const known = new WeakMap<ChatIndexRow, Promise<OtherChat | null>>();

  async function read(address: ChatAddress): Promise<OtherChat | null> {
    const chat = await chats.loadChat(address);
    return chat && otherChat({ ...chat, cwd: chat.cwd || address.repoPath }, home);
  }

  /** Reads the chats one after the other, so that the main process gets its pauses between their pieces. */
  return async function readOthers(repoPath: string, rows: ChatIndexRow[]): Promise<OtherChat[]> {
    const others: OtherChat[] = [];
    for (const row of rows) {
      const reading = known.get(row) ?? read({ repoPath, chatId: row.id });
      known.set(row, reading);
      const other = await reading.catch((error) => {
        known.delete(row);
        throw error;
      });
      if (other) others.push(other);
    }
    return others;
  };
}

async function otherChat({ messages, cwd }: ChatRecord, home: string): Promise<OtherChat> {
  const written = new Set<string>();
  const targets = new Set<string>();
  const named = new Set<string>();
  for await (const message of inPieces(messages)) {
    if (message.kind === "tool") {
      for (const path of writtenPaths(message)) written.add(resolvePath(path, cwd, home));
      for (const name of namedInCommand(message.text)) named.add(name);
    } else if (message.role === "assistant" && message.kind === "text")
      for (const target of linkTargets(message.text)) targets.add(target);
  }
  const links = [...targets].map((target) => spellingsOf(target, cwd, home));
  const linksBySpelling = Map.groupBy(
    links.flatMap((spellings) => spellings.map((path) => ({ path, spellings }))),
    ({ path }) => path,
  );
  return {
    // Which spelling is meant depends on the files that are there now.
    claims: (path) =>
      written.has(path) ||
      (linksBySpelling.get(path) ?? []).some(({ spellings }) => firstOnDisk(spellings) === path),
    named,
  };
}

/** Word by word: one pattern over a long command would backtrack over its dots. */
function namedInCommand(text: string): string[] {
  return text.split(/[\s'"`<>()|;&]+/).flatMap((word) => {
    const ending = [...word.matchAll(/(?!^)\.[a-z\d]{2,8}\b/gi)].at(-1);
    return ending ? baseName(word.slice(0, ending.index + ending[0].length)) : [];
  });
}
