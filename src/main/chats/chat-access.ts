/**
 * What each chat's agent may do. The chat's own file lies in its project, where agents can write and which may have
 * come with a clone. So the app's data decides, and the file can only make a chat stricter.
 */
import { existsSync } from "node:fs";
import { join, resolve } from "node:path";
import { isDeepStrictEqual } from "node:util";
import type { ChatAddress, ChatRecord } from "../../common/contract/records/chat.ts";
import type { ChatMessage } from "../../common/contract/records/chat-message.ts";
import type { ApprovalLevel } from "../../common/contract/records/clis.ts";
import { normalizeLevel, stricterLevel } from "../../common/rules/approvals/agent-approvals.ts";
import { type Fields, fieldsOf, textOf } from "../../common/rules/loose-json.ts";
import { openStoreFile } from "../base/files/store-file.ts";
import type { ReportError } from "../base/reporting.ts";
import { DEFAULT_MODE, isReadOnly, resolveModeId } from "../clis/modes/index.ts";
import { revivedChat } from "./chat-record.ts";
import { readStored } from "./disk/chat-file-write.ts";
import { chatPath } from "./disk/chat-paths.ts";
import { withoutTheirChoices } from "./from-elsewhere.ts";
import type { RowSeals } from "./row-seals.ts";

type Access = Pick<ChatRecord, "approvalLevel" | "mode" | "fullPermissions">;
/** A row of a list doesn't say whether full access is ruled out. */
type Shown = Pick<Access, "approvalLevel" | "mode"> & Partial<Access>;

interface Entry extends Access {
  /** The key with which each of its rows from here is sealed. Missing for a chat of an earlier version. */
  sealedWith?: string;
  /**
   * Only for a chat that came with its project's folder: the id of the first message that was sent in it on this computer,
   * or empty. No row before that counts without a seal.
   */
  seenFrom?: string;
}

export interface ChatAccessOptions {
  /** Empty for a record that lives in memory only. */
  dataDir: string;
  report: ReportError;
  /** Whether the user can choose levels. Somebody who never could works with full access alone. */
  hasLevels(): boolean;
  seals: Pick<RowSeals, "fits" | "keyName">;
}

export type ChatAccess = ReturnType<typeof createChatAccess>;

export function createChatAccess({ dataDir, report, hasLevels, seals }: ChatAccessOptions) {
  const path = dataDir && join(dataDir, "agent-chat-access.json");
  const file = openStoreFile({ file: path, field: "projects", report });
  /**
   * The key of each sealed chat once more, by the chat's id. An older version of the app leaves it out when it writes the
   * other file, and then rows from elsewhere would get seals.
   */
  const sealedFile = openStoreFile({
    file: dataDir && join(dataDir, "agent-chats-sealed.json"),
    field: "chats",
    report,
  });
  const wasThere = path !== "" && existsSync(path);
  let notedSeals = sealedFile.read();
  const projects = new Map(
    Object.entries(file.read()).map(([repoPath, chats]) => [repoPath, revived(chats, notedSeals)]),
  );
  const isLost = wasThere && (file.isRefused() || !existsSync(path));
  let strictest: ApprovalLevel | undefined;
  let isSaved = true;
  /** The files that have a known chat's name, and are not that chat. */
  const namesakes = new Set<string>();

  /** Without its record, nobody knows whether the user has asked for less than full access. This entry remembers that. */
  if (isLost)
    put({ repoPath: "", chatId: "" }, { approvalLevel: "ask", mode: DEFAULT_MODE, fullPermissions: true });

  function save(): void {
    strictest = undefined;
    const sealed = Object.fromEntries(
      [...projects.values()].flatMap((chats) =>
        [...chats].flatMap(([chatId, { sealedWith }]) => (sealedWith ? [[chatId, sealedWith]] : [])),
      ),
    );
    const isNoted = isDeepStrictEqual(sealed, notedSeals) || sealedFile.write(sealed);
    if (isNoted) notedSeals = sealed;
    isSaved =
      file.write(
        Object.fromEntries([...projects].map(([repoPath, chats]) => [repoPath, Object.fromEntries(chats)])),
      ) && isNoted;
  }

  function enter({ repoPath, chatId }: ChatAddress, access: Entry): void {
    const key = repoPath && resolve(repoPath);
    const chats = projects.get(key) ?? new Map<string, Entry>();
    projects.set(key, chats.set(chatId, access));
  }

  function put(address: ChatAddress, access: Entry): void {
    enter(address, access);
    save();
  }

  /** Not so when the key was lost since. Then its rows count as those of an earlier version do. */
  const isSealed = ({ sealedWith = "" }: Entry) => sealedWith !== "" && sealedWith === seals.keyName();

  function find(address: ChatAddress): Entry | undefined {
    const { repoPath, chatId } = address;
    const own = projects.get(resolve(repoPath))?.get(chatId);
    if (own) return own;
    // Its folder was renamed or moved outside the app.
    const former = [...projects].find(
      ([place, chats]) => chats.has(chatId) && !existsSync(chatPath({ repoPath: place, chatId })),
    );
    const access = former?.[1].get(chatId);
    if (!access || (isSealed(access) && !isAllFromHere(chatPath(address)))) return undefined;
    put(address, access);
    return access;
  }

  /** Somebody's clone may hold a chat of the same id, and what they have added would be read with this one's access. */
  function isAllFromHere(path: string): boolean {
    if (namesakes.has(path)) return false;
    const { messages = [] } = revivedChat(readStored(path).stored) ?? {};
    const isOurs = messages.length > 0 && messages.every(seals.fits);
    if (!isOurs) namesakes.add(path);
    return isOurs;
  }

  /** The strictest that the user works with. */
  function levelOfStrangers(): ApprovalLevel {
    if (hasLevels()) return "ask";
    strictest ??= [...projects.values()]
      .flatMap((chats) => [...chats.values()].map(({ approvalLevel }) => approvalLevel))
      .reduce(stricterLevel, "full");
    return strictest;
  }

  /** The chat, or its row in a list, with what its agent really may do. */
  function allowed<Chat extends Shown>(address: ChatAddress, chat: Chat): Chat {
    const kept = find(address);
    if (!kept) chat = { ...chat, ...withoutTheirChoices(chat) };
    const approvalLevel = stricterLevel(kept?.approvalLevel ?? levelOfStrangers(), chat.approvalLevel);
    const mode = kept && isReadOnly(kept.mode) ? kept.mode : chat.mode;
    const isBarred = kept?.fullPermissions === false && chat.fullPermissions === true;
    if (approvalLevel === chat.approvalLevel && mode === chat.mode && !isBarred) return chat;
    return { ...chat, approvalLevel, mode, ...(isBarred && { fullPermissions: false }) };
  }

  return {
    allowed,
    /** Whether the chat was made on this computer, or the user has written in it here. */
    isOwn: (address: ChatAddress) => find(address) !== undefined,

    /**
     * Which of its rows this app wrote. Until the chat is sealed, one whose seal is missing or doesn't fit counts too if all
     * that it would send is drawn.
     */
    isOwnRow(address: ChatAddress, messages: () => readonly ChatMessage[]): (row: ChatMessage) => boolean {
      const kept = find(address);
      if (!kept || isSealed(kept)) return seals.fits;
      const theirs = new Set(kept.seenFrom === undefined ? [] : idsBefore(kept.seenFrom, messages()));
      return (row) => seals.fits(row) || !("feedback" in row || theirs.has(row.id));
    },

    /** Whether its rows from here can get their seals now. */
    isDueForSeals(address: ChatAddress): boolean {
      const kept = find(address);
      return kept !== undefined && !isSealed(kept) && seals.keyName() !== "";
    },

    /** Only once they are on disk. */
    noteSeals(address: ChatAddress): void {
      const kept = find(address);
      if (kept) put(address, { ...kept, sealedWith: seals.keyName() });
    },

    noteSent(address: ChatAddress, messageId: string): void {
      const kept = find(address);
      if (!kept) return;
      const seenFrom = kept.seenFrom === "" ? messageId : kept.seenFrom;
      // The key may be back at the next start, and what is said until then has no seal.
      const sealedWith = seals.keyName() && kept.sealedWith;
      if (seenFrom === kept.seenFrom && sealedWith === kept.sealedWith) return;
      put(address, {
        ...kept,
        ...(seenFrom && { seenFrom }),
        ...(sealedWith !== undefined && { sealedWith }),
      });
    },

    /** The disk may have been full for a moment. */
    saveAgain(): void {
      if (!isSaved) save();
    },

    /** The first project that the app knew the chat in, of those that still have it. */
    homeOf: ({ repoPath, chatId }: ChatAddress): string | undefined =>
      [...projects].find(
        ([place, chats]) =>
          chats.has(chatId) &&
          (place === resolve(repoPath) || existsSync(chatPath({ repoPath: place, chatId }))),
      )?.[0],

    /** Keeps what the app itself has given the chat. */
    keep(
      address: ChatAddress,
      { approvalLevel, mode, fullPermissions }: Access,
      isFromElsewhere = false,
    ): void {
      const before = projects.get(resolve(address.repoPath))?.get(address.chatId);
      const sealedWith = seals.keyName();
      const next: Entry = {
        ...(before ?? { ...(sealedWith && { sealedWith }), ...(isFromElsewhere && { seenFrom: "" }) }),
        approvalLevel: normalizeLevel(approvalLevel),
        mode,
        fullPermissions,
      };
      const isSame =
        before?.approvalLevel === next.approvalLevel &&
        before.mode === mode &&
        before.fullPermissions === fullPermissions;
      if (!isSame) put(address, next);
    },

    forget({ repoPath, chatId }: ChatAddress): void {
      if (projects.get(resolve(repoPath))?.delete(chatId)) save();
    },

    move(from: string, to: string): void {
      const chats = projects.get(resolve(from));
      if (!chats) return;
      projects.delete(resolve(from));
      projects.set(resolve(to), new Map([...(projects.get(resolve(to)) ?? []), ...chats]));
      save();
    },

    /**
     * Until there was this record, the chats' own files decided. At the first start with it, `read` answers the chats of
     * projects in which this computer has worked, and they stay as they were.
     */
    async takeOver(read: () => Promise<(ChatAddress & Shown)[]>): Promise<void> {
      if (wasThere || !path) return;
      for (const { repoPath, chatId, approvalLevel, mode } of await read())
        if (!projects.get(resolve(repoPath))?.has(chatId))
          enter({ repoPath, chatId }, { approvalLevel, mode, fullPermissions: true });
      save();
    },
  };
}

/** All of them when that row is gone. */
function idsBefore(first: string, messages: readonly ChatMessage[]): string[] {
  const ids = messages.map(({ id }) => id);
  return ids.includes(first) ? ids.slice(0, ids.lastIndexOf(first)) : ids;
}

function revived(chats: unknown, sealed: Fields): Map<string, Entry> {
  const entries = Object.entries(fieldsOf(chats)).map(([chatId, stored]) => {
    const { approvalLevel, mode, fullPermissions, sealedWith = sealed[chatId], seenFrom } = fieldsOf(stored);
    const access: Entry = {
      approvalLevel: textOf(approvalLevel) ? normalizeLevel(approvalLevel) : "ask",
      mode: resolveModeId(mode) || DEFAULT_MODE,
      fullPermissions: fullPermissions !== false,
      ...(textOf(sealedWith) && { sealedWith: textOf(sealedWith) }),
      ...(seenFrom !== undefined && { seenFrom: textOf(seenFrom) }),
    };
    return [chatId, access] as const;
  });
  return new Map(entries);
}
