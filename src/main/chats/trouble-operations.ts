/** What happens to chats outside the app, and what the user wants done about it. */
import { join } from "node:path";
import { zpAgent } from "../../common/contract/agents.ts";
import type { Answer } from "../../common/contract/answers.ts";
import type { ChatTrouble } from "../../common/contract/chats.ts";
import type { ChatNews } from "../../common/contract/records/chat-event.ts";
import { shownName } from "../../common/rules/chats/agent-chat-name.ts";
import { listOf, textOf } from "../../common/rules/loose-json.ts";
import { openStoreFile } from "../base/files/store-file.ts";
import type { Host } from "../base/host.ts";
import { answerWith, type PageRegistry, refusalOf } from "../base/page-registry.ts";
import { folderAnswers, isTracked } from "../projects/index.ts";
import type { ChatStore } from "./agent-chats.ts";
import { savedMessage } from "./chat-message-fields.ts";
import { chatsDir } from "./disk/chat-paths.ts";

const BROUGHT_BACK =
  "This chat's file was deleted or damaged outside Tamsel. You had it brought back from Tamsel's own copy.";

export function registerTroubleOperations(
  registry: PageRegistry,
  { dataDir, clock, errors }: Pick<Host, "dataDir" | "clock" | "errors">,
  chats: Pick<ChatStore, "lostChats" | "bringBack" | "listChats"> & {
    sendChatEvent(chatId: string, news: ChatNews): void;
  },
): void {
  const { members } = zpAgent;
  const toldFile = openStoreFile({
    file: join(dataDir, "agent-chats-in-git.json"),
    field: "told",
    report: errors.reportError,
  });
  let told: Record<string, unknown> | undefined;
  const toldOf = () => (told ??= toldFile.read());

  async function troubleOf(repoPath: string): Promise<Answer<ChatTrouble>> {
    if (!repoPath || !(await folderAnswers(clock, repoPath))) return { ok: true, lost: [], isInGit: false };
    const lost = await chats.lostChats(repoPath);
    const listed = lost.length > 0 ? await chats.listChats(repoPath) : [];
    return {
      ok: true,
      lost: lost.map(({ id, copy, reason }) => {
        const known = copy ?? listed.find((row) => row.id === id);
        return { id, title: known ? shownName(known) : id, reason, canComeBack: copy !== null };
      }),
      isInGit: !toldOf()[repoPath] && (await isTracked(chatsDir(repoPath))),
    };
  }

  registry.handle(members.chatTrouble, (_, payload) => troubleOf(textOf(payload.repoPath)).catch(refusalOf));

  registry.handle(members.bringChatsBack, (_, payload) =>
    answerWith(async () => {
      const note = savedMessage({ role: "assistant", kind: "note", text: BROUGHT_BACK }, clock.now());
      const chatIds = listOf(payload.chatIds).map(textOf);
      const broughtBack = await chats.bringBack(textOf(payload.repoPath), chatIds, note);
      // The window may still show some of these chats, and then has to draw the note.
      for (const chatId of broughtBack) chats.sendChatEvent(chatId, { kind: "message", message: note });
      return { chats: broughtBack.length };
    }),
  );

  registry.handle(members.chatsInGitSeen, (_, payload) => {
    told = { ...toldOf(), [textOf(payload.repoPath)]: clock.now() };
    toldFile.write(told);
    return { ok: true };
  });
}
