/** Moving a chat to another place of its project: the item of a chat's menu, the question, and the move. */
import type { ProjectSpace, WorktreeRow } from "../../../../common/contract/records/project.ts";
import { shownName } from "../../../../common/rules/chats/agent-chat-name.ts";
import type { MenuAction, MenuItem } from "../../../design/menu.ts";
import { answerOf } from "../../../shared/main-answers.ts";
import { kindOfRow } from "../model/actions/project-rows.ts";
import { MOVE_BUSY } from "../model/chats/chat-drag.ts";
import { refreshChats } from "../model/chats/chat-list-loading.ts";
import { chatWorktreeId, patchChat, spaceOfChat } from "../model/chats/listed-chats.ts";
import { openChat } from "../model/chats/open-chat.ts";
import { flashNote } from "../model/notes.ts";
import { findWorktree, worktreesOf } from "../model/projects/project-tree.ts";
import { redraw } from "../model/redraw.ts";
import { type ChatRow, state } from "../model/state.ts";
import { isAnswering } from "../model/work/send-state.ts";
import { addProjectFolder } from "./add-folder.ts";
import { askFirst } from "./ask.ts";

const OWN_COPY = "is a separate copy of the code on its own branch.";

/** A row, or null for the project's own folder. */
type Target = WorktreeRow | null;

export function moveMenuItem(chat: ChatRow): MenuAction {
  const space = spaceOfChat(chat.id);
  if (!space?.path) return { label: "Move to", sub: "This project has no folder yet", disabled: true };
  if (isAnswering(chat.id)) return { label: "Move to", sub: MOVE_BUSY, disabled: true };
  const items: MenuItem[] = [
    { header: "sentence", label: `Move "${shownName(chat)}" to` },
    ...[null, ...worktreesOf(space)].map((target) => targetItem(chat, space, target)),
    "-",
    {
      label: "New folder...",
      sub: `Pick a folder inside ${space.name}`,
      icon: "folder-open",
      act: () => moveChatToNewFolder(chat, space),
    },
  ];
  return { label: "Move to", submenu: { label: `Move ${shownName(chat)} to`, items } };
}

/** Asks first when the move leads into or out of a worktree, since the chat's earlier changes stay behind. */
export function moveChatTo(chat: ChatRow, space: ProjectSpace, target: Target): void {
  const from = findWorktree(space, chatWorktreeId(chat));
  const [left, entered] = [(from ?? space).name, (target ?? space).name];
  const act = () => move(chat, space, target);
  const ask = (text: string) => askFirst(`Move to ${entered}?`, text, { label: "Move", act });
  if (isWorktree(target)) ask(`${entered} ${OWN_COPY} Changes this chat already made stay in ${left}.`);
  else if (isWorktree(from)) ask(`${left} ${OWN_COPY} Changes this chat made there stay there.`);
  else void act();
}

function targetItem(chat: ChatRow, space: ProjectSpace, target: Target): MenuAction {
  const label = (target ?? space).name;
  if (isAt(chat, target))
    return {
      label,
      sub: target ? "Where it is now" : "Project folder, where it is now",
      checked: true,
      disabled: true,
    };
  const act = () => moveChatTo(chat, space, target);
  if (isWorktree(target)) return { label, sub: "Worktree, a separate copy of the code", icon: "branch", act };
  return { label, sub: target ? undefined : "Project folder", icon: "folder", act };
}

async function moveChatToNewFolder(chat: ChatRow, space: ProjectSpace): Promise<void> {
  const added = await addProjectFolder(space, { allowProject: true });
  if (!added) return;
  if (isAt(chat, added.row)) flashNote(`It is already in ${(added.row ?? space).name}.`);
  else moveChatTo(chat, space, added.row);
}

async function move({ id: chatId }: ChatRow, space: ProjectSpace, target: Target): Promise<void> {
  const { name, path } = target ?? space;
  const worktreeId = target?.id ?? "";
  const request = {
    repoPath: space.path,
    chatId,
    worktreeId,
    cwd: path,
    branchSlug: target?.branchSlug ?? "",
  };
  const answer = await answerOf(window.zpAgent.chatMove(request));
  if (answer.ok) {
    const { cwd, branchSlug } = answer.chat;
    patchChat(chatId, { worktreeId, workspaceId: worktreeId, cwd, branchSlug });
    // The selected row and the tabs follow the open chat.
    if (chatId === state.activeChatId) void openChat(chatId);
    flashNote(`Moved to ${name}`);
  } else flashNote(answer.error || "That chat could not be moved.", "error");
  await refreshChats();
  redraw.all();
}

function isAt(chat: ChatRow, target: Target): boolean {
  return chatWorktreeId(chat) === (target?.id ?? "");
}

function isWorktree(target: Target): boolean {
  return target !== null && kindOfRow(target) === "worktree";
}
