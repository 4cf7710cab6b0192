/**
 * The words of running turns that are shown and in no chat yet, in files of their own. A chat would grow with every
 * piece. After a crash or a power cut the next start puts them into their chats, as the end of the turn would have.
 */
import { readFileSync } from "node:fs";
import { rm } from "node:fs/promises";
import { join } from "node:path";
import type { ChatAddress } from "../../../common/contract/records/chat.ts";
import { parseJson } from "../../../common/rules/loose-json.ts";
import type { Clock } from "../../base/clock.ts";
import { namesIn } from "../../base/files/folder-entries.ts";
import { writeWholeAside } from "../../base/files/whole-file.ts";
import type { ReportError } from "../../base/reporting.ts";
import { type ChatStore, sanitizeId } from "../../chats/index.ts";
import type { TurnParticipant } from "../participant.ts";
import { type Passage, StreamedWords } from "./streamed-words.ts";

const KEEP_EVERY_MS = 4000;

interface Kept {
  address: ChatAddress;
  /** The chat's last row by then. What was said after it may be in the chat too. */
  lastRow: string;
  passages: readonly Passage[];
}

export type KeptWords = ReturnType<typeof createKeptWords>;

export function createKeptWords(
  folder: string,
  { chats, clock, reportError }: { chats: ChatStore; clock: Clock; reportError: ReportError },
) {
  const report = (error: unknown) => reportError("unsaved-words", error);

  async function putBack(file: string): Promise<void> {
    const { address, lastRow, passages } = parseJson(readFileSync(file, "utf8")) as Kept;
    const messages = (await chats.loadChat(address))?.messages ?? [];
    const since = messages.slice(messages.findIndex(({ id }) => id === lastRow) + 1 || messages.length);
    // With a closing row, the turn has saved them itself.
    if (messages.length === 0 || since.some(({ kind }) => kind === "meta")) return;
    const words = new StreamedWords({ add: (row) => chats.appendMessage(address, row) }, clock, [
      ...passages,
    ]);
    for (const { role, kind, text } of since)
      if (role === "assistant" && (kind === "text" || kind === "thinking")) words.onEvent({ kind, text });
    words.beforeClosingRow({ ok: false, outcome: "stopped" });
    await chats.flushChat(address);
  }

  /** Keeps the turn's words until the function that it returns is called. */
  function follow(address: ChatAddress, words: StreamedWords): () => void {
    const file = join(folder, `${sanitizeId(address.chatId)}.json`);
    let kept = "[]";
    let hasFile = false;
    let writing: Promise<unknown> | undefined;

    function keep(): void {
      const passages = JSON.stringify(words.passages);
      if (writing || passages === kept) return;
      kept = passages;
      hasFile = true;
      const lastRow = chats.readChat(address)?.messages.at(-1)?.id ?? "";
      const text = JSON.stringify({ address, lastRow, passages: words.passages } satisfies Kept);
      writing = writeWholeAside(file, text, { flush: true })
        .catch(report)
        .finally(() => {
          writing = undefined;
        });
    }

    const cancel = clock.every(KEEP_EVERY_MS, keep);
    return () => {
      cancel();
      if (hasFile) void Promise.resolve(writing).then(() => rm(file, { force: true }).catch(report));
    };
  }

  const participant: TurnParticipant = {
    name: "streamed-words",
    begin({ rows, address, onDispose }) {
      const words = new StreamedWords(rows, clock);
      onDispose(follow(address, words));
      return words;
    },
  };

  return {
    participant,
    async recover(): Promise<void> {
      for (const name of namesIn(folder)) {
        const file = join(folder, name);
        if (name.endsWith(".json")) await putBack(file).catch(report);
        await rm(file, { force: true }).catch(report);
      }
    },
  };
}
