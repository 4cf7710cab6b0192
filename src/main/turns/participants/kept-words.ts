/**
 * The words of running turns that are shown and in no chat yet, in files of their own. A chat would grow with every
 * piece. After a crash or a power cut the next start puts them into their chats, as the end of the turn would have.
 */
import { readFileSync } from "node:fs";
import { rm } from "node:fs/promises";
import { join } from "node:path";
import type { ChatAddress, ChatRecord } from "../../../common/contract/records/chat.ts";
import { parseJson } from "../../../common/rules/loose-json.ts";
import type { Clock } from "../../base/clock.ts";
import { namesIn } from "../../base/files/folder-entries.ts";
import { writeWholeAside } from "../../base/files/whole-file.ts";
import { sanitizeId } from "../../chats/index.ts";
import { type ChatRows, chatRows } from "../chat-rows.ts";
import type { TurnParticipant } from "../participant.ts";
import { type Passage, StreamedWords } from "./streamed-words.ts";

const KEEP_EVERY_MS = 4000;

interface Kept {
  address: ChatAddress;
  /** The chat's last row at that moment. What was said after it may be in the chat too. */
  lastRow: string;
  passages: readonly Passage[];
}

type KeptWordsNeeds = Parameters<typeof chatRows>[0] & { clock: Clock };

export type KeptWords = ReturnType<typeof createKeptWords>;

export function createKeptWords(folder: string, services: KeptWordsNeeds) {
  const { chats, clock, reportError } = services;
  const report = (error: unknown) => reportError("unsaved-words", error);
  const fileOf = ({ chatId }: ChatAddress) => join(folder, `${sanitizeId(chatId)}.json`);
  /** By file, for chats that could not be read at the start: their project may be on a drive that comes later. */
  const waiting = new Map<string, Kept>();

  function putBack(chat: ChatRecord, { lastRow, passages }: Kept, rows: Pick<ChatRows, "add">): void {
    const { messages } = chat;
    const since = messages.slice(messages.findIndex(({ id }) => id === lastRow) + 1 || messages.length);
    // If there is a closing row, the turn has saved its words itself.
    if (messages.length === 0 || since.some(({ kind }) => kind === "meta")) return;
    const words = new StreamedWords(rows, clock, [...passages]);
    for (const { role, kind, text } of since)
      if (role === "assistant" && (kind === "text" || kind === "thinking")) words.onEvent({ kind, text });
    words.beforeClosingRow({ ok: false, outcome: "stopped" });
  }

  /** Removes the file once its words are saved. If the disk refuses the chat, the next start tries again. */
  async function removeOnceSaved(file: string, address: ChatAddress): Promise<void> {
    if (!(await chats.flushChat(address))) await rm(file, { force: true });
  }

  async function recoverFile(file: string): Promise<void> {
    const kept = parseJson(readFileSync(file, "utf8")) as Kept | undefined;
    const chat = kept && (await chats.loadChat(kept.address));
    if (chat) {
      putBack(chat, kept, { add: (row) => chats.appendMessage(kept.address, row) });
      await removeOnceSaved(file, kept.address);
    } else if (kept && !chats.isDeleted(kept.address)) waiting.set(file, kept);
    else await rm(file, { force: true });
  }

  /** Puts back the words of a chat that could be read only later. It may be on screen by now. */
  function putBackLate(address: ChatAddress): void {
    const file = fileOf(address);
    const kept = waiting.get(file);
    const chat = kept && chats.readChat(address);
    if (!chat) return;
    waiting.delete(file);
    putBack(
      chat,
      kept,
      chatRows(services, address, () => []),
    );
    void removeOnceSaved(file, address).catch(report);
  }

  /** Keeps the turn's words until the function that it returns is called. */
  function follow(address: ChatAddress, words: StreamedWords): () => void {
    const file = fileOf(address);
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
    processesOf: (address) => void putBackLate(address),
    begin({ rows, address, onDispose }) {
      // Before the new message is saved: behind it, the old words would be taken for a part of its answer.
      putBackLate(address);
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
        await (name.endsWith(".json") ? recoverFile(file) : rm(file, { force: true })).catch(report);
      }
    },
  };
}
