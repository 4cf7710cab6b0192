/** What the page's other screens may know and ask of the Agents view. They take its rows, and read no chat themselves. */

import { chatCategory } from "../../../../common/rules/chats/agent-chat-category.ts";
import { shownName } from "../../../../common/rules/chats/agent-chat-name.ts";
import { isAgentCli } from "../../../../common/rules/clis/agent-clis.ts";
import { pathBase } from "../../../../common/rules/projects/folder-path.ts";
import { listFolder } from "../model/actions/unlisted-folders.ts";
import { chatStatus } from "../model/chats/chat-activity.ts";
import { refreshChats, viewHasStarted } from "../model/chats/chat-list-loading.ts";
import { setActiveChat } from "../model/chats/open-chat.ts";
import { showChatElsewhere } from "../model/chats/visible-chats.ts";
import type { Asked } from "../model/redraw.ts";
import { readLastModels } from "../model/settings/last-models.ts";
import { loginsOf, refreshLogins } from "../model/settings/logins.ts";
import { catalog } from "../model/settings/model-choices.ts";
import { state } from "../model/state.ts";
import { streamingFor } from "../model/work/send-state.ts";
import { renderMarkdown } from "../turns/markdown/blocks.ts";
import { AGENTS_HOME_EVENT, type HomeChatRow } from "../when-there.ts";

export const tamselAgentsHome = {
  hasReported: viewHasStarted,
  snapshot,
  projectFolders: () => state.spaces.map(({ path }) => path).filter(Boolean),
  openChat: setActiveChat,
  showChatElsewhere,
  setOwnerName: (name: string) => state.workspaces.setOwnerName(name),
  refreshLogins,
  ensureSpace,
  /** For answers that belong to no project, in which files are named by their whole path. */
  renderMarkdown: (text: string, streaming?: boolean) => renderMarkdown(text, "", streaming),
  lastModels: readLastModels,
  modelChoices: () => structuredClone(catalog.choices),
};

/** Called once for each frame that the view draws. Streamed words change no row. */
export function notifyHome({ all, topics, chats }: Asked): void {
  const hasActivity = [...chats.values()].some((parts) => parts.has("working-line"));
  if (all || topics.has("lists") || topics.has("composer") || hasActivity)
    window.dispatchEvent(new Event(AGENTS_HOME_EVENT));
}

function snapshot(): HomeChatRow[] {
  const projects = new Map(state.spaces.map(({ id, name, path }) => [id, name || pathBase(path)]));
  const choices = new Map(catalog.choices.map((choice) => [choice.id, choice]));
  return state.chats.map((chat) => {
    const live = streamingFor(chat.id);
    const choice = choices.get(chat.coderChoiceId);
    const cli = choice?.cli ?? (chat.coderChoiceId ?? "").split(":", 1)[0]!;
    const pinned = chat.accountId && isAgentCli(cli) && loginsOf(cli).find(({ id }) => id === chat.accountId);
    return {
      id: chat.id,
      title: shownName(chat),
      cli,
      model: choice?.label ?? "",
      accountLabel: pinned ? pinned.label : "",
      project: projects.get(chat.spaceId) ?? "",
      branch: chat.branchSlug ?? "",
      state: chatStatus(chat),
      kind: chatCategory(chat),
      // While the agent works again, the question of its last answer is no longer what it waits for.
      question: live ? "" : (chat.question ?? ""),
      lastLine: chat.lastLine ?? "",
      activity: live?.status ?? "",
      startedAt: live?.startedAt ?? 0,
      lastAt: Number(chat.lastAt) || 0,
      contextTokens: Number(chat.contextTokens) || 0,
      contextWindow: Number(chat.contextWindow) || 0,
    };
  });
}

/** Lists a folder that another screen made as a project. The user stays where they are. */
function ensureSpace({ path = "", name = "" }: { path?: string; name?: string }) {
  if (!path) return null;
  const space = listFolder(path, name);
  void refreshChats();
  return { id: space.id, path, name: space.name };
}
