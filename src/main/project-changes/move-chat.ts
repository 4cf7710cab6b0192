/** Puts a chat into another place of its project. Its file stays where it is, and so does its rank in the lists. */
import { basename, isAbsolute, resolve } from "node:path";
import type { zpAgent } from "../../common/contract/agents.ts";
import type { ChatAddress, ChatRecord } from "../../common/contract/records/chat.ts";
import { cliOf } from "../../common/rules/clis/agent-clis.ts";
import { textOf } from "../../common/rules/loose-json.ts";
import type { ReplyOf } from "../base/page-registry.ts";
import { summarise } from "../chats/index.ts";
import { checkProjectFolder, FOLDER_UNREADABLE, isFolder, isInside } from "../projects/index.ts";
import type { TurnParticipant } from "../turns/index.ts";
import type { ChangeParts } from "./change-parts.ts";

type Place = Pick<ChatRecord, "worktreeId" | "cwd" | "branchSlug">;

/** The other CLIs find a thread only in the folder where it began. */
const RESUMES_ANYWHERE = ["claude", "codex"];

const GONE = { ok: false, error: "That chat is gone." } as const;
const BUSY = { ok: false, busy: true, error: "Wait for this reply to finish, then move the chat." } as const;

export async function moveChat(
  { chats, turns, projects }: ChangeParts,
  request: ChatAddress & Place,
): Promise<ReplyOf<typeof zpAgent.members.chatMove>> {
  const address = { repoPath: textOf(request.repoPath), chatId: textOf(request.chatId) };
  const { repoPath, chatId } = address;
  if (!(await chats.loadChat(address))) return GONE;
  if (turns.isAnswering(chatId)) return BUSY;

  const how = { projectName: basename(repoPath), allowProject: true };
  const wanted = textOf(request.cwd);
  const checked = await checkProjectFolder(repoPath, wanted, how);
  if (!checked.ok && !isFurtherFolder(repoPath, request))
    return checked.error === FOLDER_UNREADABLE ? { ok: false, error: "That folder is gone." } : checked;
  if (!checked.ok) projects.folders.add(repoPath, [wanted]);
  const cwd = checked.ok && !checked.relative ? repoPath : wanted;
  const branch = textOf(request.branchSlug) || (await projects.git.currentBranch(cwd));

  // A turn may have begun while this function waited.
  if (turns.isAnswering(chatId)) return BUSY;
  const chat = chats.readChat(address);
  if (!chat) return GONE;
  turns.endChatProcesses(address);
  const branchSlug = branch || chat.branchSlug || textOf(chat.env.TAMSEL_MEMORY_BRANCH);
  const fields = movedFields(chat, { worktreeId: textOf(request.worktreeId), cwd, branchSlug });
  const moved = chats.updateChat(address, fields, { quiet: true });
  await chats.flushChat(address);
  return moved ? { ok: true, chat: summarise(moved) } : GONE;
}

/**
 * Whether the place is a folder that the user has given the project beside its first one. A path inside the
 * project that leads out of it is a link, and doesn't count.
 */
function isFurtherFolder(repoPath: string, { cwd, worktreeId }: Place): boolean {
  return textOf(worktreeId) !== "" && isAbsolute(textOf(cwd)) && !isInside(cwd, repoPath) && isFolder(cwd);
}

/** A thread that goes on would keep using the paths of its earlier turns, so it is told. */
export function moveNote({ projects }: Pick<ChangeParts, "projects">): TurnParticipant {
  return {
    name: "move-note",
    begin({ address: { repoPath }, chat, knows }) {
      // A fresh thread was told of no folder, but its handover has paths in the former one.
      const from = knows.told["move-note"]?.[0] ?? textOf(chat.movedFrom);
      // A chat that came with a clone could hold any words in these two.
      const isOwn = (folder: string) => isInside(folder, repoPath) || projects.folders.has(repoPath, folder);
      const isNews = from !== "" && resolve(from) !== resolve(chat.cwd) && isOwn(from) && isOwn(chat.cwd);
      return {
        brief: () =>
          isNews
            ? `[Tamsel: the user moved this chat. You now work in ${chat.cwd}. Earlier turns ran in ${from}; paths from there may not apply here.]\n\n`
            : undefined,
        told: () => [chat.cwd],
      };
    },
  };
}

function movedFields(chat: ChatRecord, place: Place): Partial<ChatRecord> {
  const { worktreeId, cwd, branchSlug } = place;
  const lastWorkedIn = textOf(chat.movedFrom) || chat.cwd;
  const losesThread = chat.sessionId !== "" && !RESUMES_ANYWHERE.includes(cliOf(chat.coderChoiceId));
  return {
    ...place,
    workspaceId: worktreeId,
    env: branchSlug ? { ...chat.env, TAMSEL_MEMORY_BRANCH: branchSlug } : chat.env,
    movedFrom: lastWorkedIn && resolve(lastWorkedIn) !== resolve(cwd) ? lastWorkedIn : "",
    threads: resumable(chat.threads),
    knowledge: resumable(chat.knowledge ?? {}),
    sentContext: resumable(chat.sentContext ?? {}),
    ...(losesThread && { sessionId: "", handoverPending: chat.messages.length > 0 }),
  };
}

function resumable<Value>(byThreadKey: Record<string, Value>): Record<string, Value> {
  const entries = Object.entries(byThreadKey);
  return Object.fromEntries(entries.filter(([key]) => RESUMES_ANYWHERE.includes(key.split("|")[0] ?? "")));
}
