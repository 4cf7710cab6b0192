import assert from "node:assert/strict";
import { mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Clock } from "../base/clock.ts";
import { createChatStore } from "./agent-chats.ts";
import { createChatAccess } from "./chat-access.ts";
import { type ChatWriteRequest, writeChatFile } from "./disk/chat-file-write.ts";
import type { ChatWriter } from "./disk/chat-writer.ts";

/** The real writes, on this thread. While `refuses` names a code for a file, its saves fail with that. */
export function watchedDisk() {
  const requests: ChatWriteRequest[] = [];
  const writer: ChatWriter = async (request) => {
    requests.push(request);
    const code = disk.refuses(request.file);
    return code ? { file: request.file, code, error: `${code}: refused` } : writeChatFile(request);
  };
  const disk = { writer, requests, refuses: (_file: string): string => "" };
  return disk;
}

/** For a store that only reads: the chats stay as they are. */
export const onlyCopies: ChatWriter = async (request) => {
  assert.ok("renewsCopy" in request, "no chat is written");
  return { file: request.file, stamp: "" };
};

export function openStore(
  clock: Clock,
  writer: ChatWriter,
  copiesDir = mkdtempSync(join(tmpdir(), "chat-copies-")),
) {
  const reports: string[] = [];
  const report = (_: string, error: unknown) => void reports.push(String(error));
  const store = createChatStore({
    clock,
    writer,
    loginFor: (_, accountId) => accountId || "default",
    onSaveError: ({ error }) => reports.push(error),
    onSaved() {},
    onNoCopy: (_, { error }) => reports.push(error),
    onIndexRebuilt: () => reports.push("rebuilt"),
    onFirstChat() {},
    access: createChatAccess({
      dataDir: "",
      report,
      hasLevels: () => false,
    }),
    copiesDir,
  });
  return { ...store, reports };
}
