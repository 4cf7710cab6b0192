/**
 * Which rows of a chat were written on this computer. Anybody may have changed the chat's file: a clone, a pull, a sync
 * program, an agent. So each row is saved with a seal that nobody else can make, and that stays with it wherever the file
 * is copied, moved or brought back. A row that was changed elsewhere fits its seal no more.
 */
import { createHash, createHmac, randomBytes } from "node:crypto";
import { join } from "node:path";
import type { ChatRecord } from "../../common/contract/records/chat.ts";
import type { ChatMessage } from "../../common/contract/records/chat-message.ts";
import { isFields, textOf } from "../../common/rules/loose-json.ts";
import { openStoreFile } from "../base/files/store-file.ts";
import type { ReportError } from "../base/reporting.ts";
import type { ChatMutation } from "./disk/agent-chat-mutation.ts";

export interface RowSealsOptions {
  /** Empty for a key that lasts as long as the process. */
  dataDir: string;
  report: ReportError;
}

export type RowSeals = ReturnType<typeof createRowSeals>;

export function createRowSeals({ dataDir, report }: RowSealsOptions) {
  const file = openStoreFile({
    file: dataDir && join(dataDir, "agent-chat-seal.json"),
    field: "seal",
    report,
    // A row is never sealed with a key that a power cut could take.
    flush: true,
  });
  /** Rows are never edited, and a chat is opened often. */
  const known = new WeakMap<ChatMessage, boolean>();
  /** Empty while the disk refuses it. Then no row gets a seal. */
  let key = findKey();

  function findKey(): string {
    const saved = textOf(file.read().key);
    if (saved) return saved;
    const made = randomBytes(32).toString("base64");
    return file.write({ key: made }) ? made : "";
  }

  function sealOf({ seal: _, ...row }: ChatMessage): string {
    return createHmac("sha256", key).update(JSON.stringify(row, inOrder)).digest("base64url").slice(0, 22);
  }

  function fits(row: ChatMessage): boolean {
    if (!key) return false;
    const isOurs = known.get(row) ?? (row.seal !== undefined && row.seal === sealOf(row));
    known.set(row, isOurs);
    return isOurs;
  }

  const sealed = <Row extends ChatMessage>(row: Row): Row => (key ? { ...row, seal: sealOf(row) } : row);

  /** The change as it is saved. A row from elsewhere stays one, whatever the app notes in it. */
  function sealChange(chat: ChatRecord, change: ChatMutation): ChatMutation {
    const { append, message, fields } = change;
    if (!key && append?.some(({ role }) => role === "user")) key = findKey();
    const former = message && chat.messages.findLast(({ id }) => id === message.id);
    const seal = former && fits(former) && sealOf({ ...former, ...message?.fields } as ChatMessage);
    return {
      ...change,
      ...(append && { append: append.map(sealed) }),
      ...(message && seal && { message: { ...message, fields: { ...message.fields, seal } } }),
      ...(fields?.messages && { fields: { ...fields, messages: resealed(chat, fields.messages) } }),
    };
  }

  /** Somebody may have put a row of theirs into the chat under the id of another, which then tells nothing. */
  function resealed(chat: ChatRecord, messages: ChatMessage[]): ChatMessage[] {
    const [before, after] = [chat.messages, messages].map((rows) => Map.groupBy(rows, ({ id }) => id));
    return messages.map((row) => {
      const [former, ...namesakes] = before!.get(row.id) ?? [];
      const isSame = former && namesakes.length === 0 && after!.get(row.id)!.length === 1;
      return isSame && former !== row && fits(former) ? sealed(row) : row;
    });
  }

  return {
    fits,
    sealed,
    sealChange,
    /** Tells this key from one that was lost. Empty while there is none. */
    keyName: () => key && createHash("sha256").update(key).digest("base64url").slice(0, 8),
  };
}

/** A file that was read has the fields of a row in another order than the memory. */
function inOrder(_name: string, value: unknown): unknown {
  return isFields(value)
    ? Object.fromEntries(Object.entries(value).sort(([one], [other]) => (one < other ? -1 : 1)))
    : value;
}
