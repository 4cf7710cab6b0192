/**
 * Where a run about a chat takes place, and with which variables. The chat's file may have come with a cloned
 * repository, so a run takes from it only what the app would have put there itself.
 */
import type { ChatRecord } from "../../../common/contract/records/chat.ts";
import { cliOf } from "../../../common/rules/clis/agent-clis.ts";
import { textOf } from "../../../common/rules/loose-json.ts";
import type { Variables } from "../../clis/launch/index.ts";
import { isFolder, memoryBranchOf, sessionVariables } from "../../projects/index.ts";
import type { TurnServices } from "../turn-services.ts";

/**
 * `base` is the user's own variables, which only the chat's turns get and none of the app's passes. It lies at the
 * bottom, so that it can't move a login.
 */
export function chatRunEnv(
  { chats, profiles }: TurnServices,
  repoPath: string,
  chat: ChatRecord,
  base: Variables = {},
): Variables {
  const login = profiles.envFor(cliOf(chat.coderChoiceId), chats.threadLoginOf(chat));
  const session = sessionVariables({
    repoPath,
    branchSlug: memoryBranchOf(chat, chat.cwd || repoPath),
    // The name that the chat had when it was prepared. With its present one, each renaming would cost the
    // chat its kept process.
    agentName: textOf(chat.env.TAMSEL_AGENT_NAME),
  });
  const env = { ...base, ...session, ...login };
  // Only a grant for one turn may set these.
  delete env.TAMSEL_CONNECTORS_SOCKET;
  delete env.TAMSEL_CONNECTORS_CAPABILITY;
  return env;
}

/** A project that was copied or moved brings chats that still name its old folder. They work in the new one. */
export function chatFolder(
  { folders }: TurnServices,
  repoPath: string,
  { cwd }: Pick<ChatRecord, "cwd">,
): string {
  return folders.has(repoPath, cwd) ? cwd : repoPath;
}

/** A pass is read-only and takes all it needs from its prompt, so it can stay out of a project that is still unused. */
export function passFolder(services: TurnServices, repoPath: string, chat: ChatRecord): string {
  const isKnown = services.folderSettings.isKnown(repoPath);
  return isKnown ? chatFolder(services, repoPath, chat) : services.shell.home;
}

/** Empty when the chat can run. One that was put into a worktree must never quietly edit the project's own folder. */
export function whyFolderIsUnusable(services: TurnServices, repoPath: string, chat: ChatRecord): string {
  const folder = chatFolder(services, repoPath, chat);
  const wanted = (chat.worktreeId && chat.cwd) || folder;
  if (!isFolder(wanted))
    return `The folder this chat works in is gone: ${wanted}. Right-click the chat's tab and choose Move to.`;
  if (wanted === folder) return "";
  return `This chat works in ${wanted}, which is not a folder of this project. Start a new chat.`;
}
