/**
 * What each chat's agent may do. The chat's own file lies in its project, where agents can write and which may have
 * come with a clone. So the app's data decides, and the file can only make a chat stricter.
 */
import { existsSync } from "node:fs";
import { join, resolve } from "node:path";
import type { ChatAddress, ChatRecord } from "../../common/contract/records/chat.ts";
import type { ApprovalLevel } from "../../common/contract/records/clis.ts";
import { normalizeLevel, stricterLevel } from "../../common/rules/approvals/agent-approvals.ts";
import { fieldsOf, textOf } from "../../common/rules/loose-json.ts";
import { openStoreFile } from "../base/files/store-file.ts";
import type { ReportError } from "../base/reporting.ts";
import { DEFAULT_MODE, isReadOnly, resolveModeId } from "../clis/modes/index.ts";
import { chatPath } from "./disk/chat-paths.ts";
import { withoutTheirChoices } from "./from-elsewhere.ts";

type Access = Pick<ChatRecord, "approvalLevel" | "mode" | "fullPermissions">;
/** A chat, or its row in a list, which has no `fullPermissions`. */
type Shown = Pick<Access, "approvalLevel" | "mode"> & Partial<Access>;

interface Entry extends Access {
  /** Only for a chat that came with its project's folder: whether the user has written in it on this computer. */
  isWrittenIn?: boolean;
}

export interface ChatAccessOptions {
  /** Empty for a record that lives in memory only. */
  dataDir: string;
  report: ReportError;
  /** Whether the user can choose levels. Somebody who never could works with full access alone. */
  hasLevels(): boolean;
}

export type ChatAccess = ReturnType<typeof createChatAccess>;

export function createChatAccess({ dataDir, report, hasLevels }: ChatAccessOptions) {
  const path = dataDir && join(dataDir, "agent-chat-access.json");
  const file = openStoreFile({ file: path, field: "projects", report });
  const wasThere = path !== "" && existsSync(path);
  const projects = new Map(
    Object.entries(file.read()).map(([repoPath, chats]) => [repoPath, revived(chats)]),
  );
  const isLost = wasThere && (file.isRefused() || !existsSync(path));
  let strictest: ApprovalLevel | undefined;
  let isSaved = true;

  // The lost file may have said that the user wants less than full access. This entry, which belongs to no
  // chat, remembers that: `levelOfStrangers` never answers more than "ask" from now on.
  if (isLost)
    put({ repoPath: "", chatId: "" }, { approvalLevel: "ask", mode: DEFAULT_MODE, fullPermissions: true });

  function save(): void {
    strictest = undefined;
    isSaved = file.write(
      Object.fromEntries([...projects].map(([repoPath, chats]) => [repoPath, Object.fromEntries(chats)])),
    );
  }

  function put({ repoPath, chatId }: ChatAddress, access: Entry): void {
    const key = repoPath && resolve(repoPath);
    const chats = projects.get(key) ?? new Map<string, Entry>();
    projects.set(key, chats.set(chatId, access));
    save();
  }

  function find(address: ChatAddress): Entry | undefined {
    const { repoPath, chatId } = address;
    const own = projects.get(resolve(repoPath))?.get(chatId);
    if (own) return own;
    const others = [...projects].filter(([, chats]) => chats.has(chatId));
    // The project was renamed or moved outside the app, so the entry is still under its former path.
    const former = others.find(([place]) => !existsSync(chatPath({ repoPath: place, chatId })));
    const access = former?.[1].get(chatId);
    if (access) put(address, access);
    // Otherwise the project was copied, and the original's entry counts. One with `isWrittenIn` doesn't: that
    // chat came with a folder, and this one may have come with a second clone in the same way.
    return access ?? others.map(([, chats]) => chats.get(chatId)!).find((kept) => !("isWrittenIn" in kept));
  }

  /** The level of a chat without an entry: the strictest that the user works with. */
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
    isOwn(address: ChatAddress): boolean {
      const kept = find(address);
      return kept !== undefined && kept.isWrittenIn !== false;
    },

    /** Whether the chat has an entry. Without one, the settings in its file don't count. */
    isKept: (address: ChatAddress) => find(address) !== undefined,

    noteWritten(address: ChatAddress): void {
      const kept = find(address);
      if (kept?.isWrittenIn === false) put(address, { ...kept, isWrittenIn: true });
    },

    /** Gives a chat's entry to the one that takes its place. */
    handOn(from: ChatAddress, to: ChatAddress): void {
      const kept = find(from);
      if (kept) put(to, kept);
    },

    /** Writes again what the disk has refused. It may have been full for a moment only. */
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

    /** Records what the chat's agent may do, as the app itself has set it. */
    keep(
      address: ChatAddress,
      { approvalLevel, mode, fullPermissions }: Access,
      isFromElsewhere = false,
    ): void {
      const before = projects.get(resolve(address.repoPath))?.get(address.chatId);
      const next: Entry = {
        ...(before ?? (isFromElsewhere && { isWrittenIn: false })),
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
  };
}

function revived(chats: unknown): Map<string, Entry> {
  const entries = Object.entries(fieldsOf(chats)).map(([chatId, stored]) => {
    const { approvalLevel, mode, fullPermissions, isWrittenIn } = fieldsOf(stored);
    const access: Entry = {
      approvalLevel: textOf(approvalLevel) ? normalizeLevel(approvalLevel) : "ask",
      mode: resolveModeId(mode) || DEFAULT_MODE,
      fullPermissions: fullPermissions !== false,
      ...(typeof isWrittenIn === "boolean" && { isWrittenIn }),
    };
    return [chatId, access] as const;
  });
  return new Map(entries);
}
