/** Makes a chat in a project, and opens it, unless the user is elsewhere by then. */
import type { ChatRecord, NewChat } from "../../../../../common/contract/records/chat.ts";
import type { ProjectSpace } from "../../../../../common/contract/records/project.ts";
import { cliOf } from "../../../../../common/rules/clis/agent-clis.ts";
import { isEnabled, newChatCoder } from "../../../../../common/rules/clis/agent-model-prefs.ts";
import { forgetEdits } from "../chats/draft-edits.ts";
import { loaded } from "../chats/loaded-chats.ts";
import { draftOf, forgetDraft, saveDraft, setDraft, unmadeChatIn } from "../chats/message-box.ts";
import { openChat } from "../chats/open-chat.ts";
import type { ShownChat } from "../chats/selection.ts";
import { flashNote } from "../notes.ts";
import { focusedPane } from "../panes.ts";
import { redraw } from "../redraw.ts";
import { composerSettings, currentEffort } from "../settings/composer-settings.ts";
import { TamselConnectors } from "../settings/connectors.ts";
import { readLastModels } from "../settings/last-models.ts";
import {
  awaitsFirstModels,
  catalog,
  listedChoices,
  modelPrefs,
  noAgentInstalled,
  runnableChoices,
} from "../settings/model-choices.ts";
import { type ChatRow, state } from "../state.ts";
import { typingAhead } from "./typing-ahead.ts";

/**
 * Settings that `options` doesn't name are taken from `from`: the chat in which the user asked for a new one.
 * The chat on screen may be another by now, whose agent is allowed more.
 */
export async function startChat(
  space: ProjectSpace,
  from: ShownChat,
  options: Omit<NewChat, "repoPath">,
  isElsewhere = () => false,
): Promise<ChatRecord | undefined> {
  const answer = await window.zpAgent.chatCreate(newChatIn(space, from, options)).catch(() => undefined);
  if (!answer?.ok) {
    flashNote(answer?.error || "Could not start the chat.", "error");
    return undefined;
  }

  const { chat } = answer;
  await TamselConnectors.adopt({ projectId: space.path, chatId: chat.id });
  loaded.chatById.set(chat.id, chat);
  state.chats = [emptyRow(chat, space), ...state.chats.filter(({ id }) => id !== chat.id)];
  saveDraft(focusedPane());
  if (!typingAhead.isLeft()) {
    // Words that were written before there was a chat become this chat's draft, and so stay in the box.
    const unmade = unmadeChatIn(space.id);
    setDraft(chat.id, draftOf(unmade));
    forgetDraft(unmade);
    forgetEdits(unmade);
  }
  if (isElsewhere()) redraw.all();
  else await openChat(chat.id);
  return chat;
}

/** Returns true, and tells the user why, if no agent is installed or none has listed its models yet. */
export function refuseWithoutAgent(): boolean {
  const why = noAgentInstalled()
    ? "Add an agent first, in Settings, Agents."
    : awaitsFirstModels() && "Your agent has not listed its models yet. Tamsel keeps asking it.";
  if (why) flashNote(`${why} Your message is still in the box.`, "error");
  return Boolean(why);
}

/** Also refuses if all agents are switched off. Existing chats go on with theirs even then. */
export function refuseNewChat(): boolean {
  if (refuseWithoutAgent()) return true;
  const refused = catalog.choices.length > 0 && listedChoices().length === 0;
  if (refused) flashNote("Enable an agent type in Settings > Models before starting a new chat.", "error");
  return refused;
}

function newChatIn(space: ProjectSpace, from: ShownChat, options: Omit<NewChat, "repoPath">): NewChat {
  // The Auto flags are left out, since the main process finds them out from the ids.
  const { coderAuto, reviewerAuto, ...shown } = composerSettings(from);
  const wanted = options.coderChoiceId || shown.coderChoiceId || readLastModels().coderChoiceId || "";
  const prefs = modelPrefs();
  const usable = isEnabled(prefs, cliOf(wanted));
  const instead = usable
    ? undefined
    : newChatCoder(runnableChoices(), { ...prefs, newAgent: "default" }, wanted);
  const coderChoiceId = instead?.choiceId ?? wanted;
  return {
    repoPath: space.path,
    agentName: "",
    fullPermissions: true,
    env: {},
    extraDirs: space.extraDirs ?? [],
    ...shown,
    ...options,
    coderChoiceId,
    effort: instead?.effort ?? options.effort ?? currentEffort(from, "agent", coderChoiceId),
    reviewerEffort:
      options.reviewerEffort ??
      currentEffort(from, "reviewer", options.reviewerChoiceId ?? shown.reviewerChoiceId ?? ""),
  };
}

/** The new chat's row, until the lists are next read. */
function emptyRow({ messages, ...chat }: ChatRecord, space: ProjectSpace): ChatRow {
  return {
    ...chat,
    spaceId: space.id,
    scheduleId: "",
    messageCount: messages.length,
    hasNotes: false,
    category: "",
    lastRole: "",
    lastKind: "",
    lastAt: 0,
    question: "",
    lastLine: "",
    unfinishedAt: 0,
    readAt: 0,
    changes: { added: 0, removed: 0 },
    activeStartedAt: 0,
  };
}
