/** Raises a nudge when one of the app's chats has finished or needs the user, unless the user is looking at it. */
import { basename } from "node:path";
import type { AgentNudge } from "../../common/contract/records/backend.ts";
import type { ChatAddress, ChatRecord } from "../../common/contract/records/chat.ts";
import { isUntitled, NEW_CHAT, shownName } from "../../common/rules/chats/agent-chat-name.ts";
import { chatTurnNudge, needsUser, sanitizeAgentTaskPreview } from "../../common/rules/chats/answer-lines.ts";
import { CLI_FACTS, cliOf } from "../../common/rules/clis/agent-clis.ts";
import type { Host } from "../base/host.ts";
import type { Chats } from "../chats/index.ts";
import type { TurnParticipant } from "../turns/index.ts";

type Reason = NonNullable<AgentNudge["reason"]>;

export interface ChatNotices {
  readonly participant: TurnParticipant;
  /** `title` is for news that neither "Reply ready" nor "Reply needed" fits. */
  notifyAgentChat(address: ChatAddress, reason: Reason, taskText?: string, title?: string): void;
  /** The dashboard says which chats it shows. */
  setVisibleChats(chatIds: string[]): void;
  /** The chats that the user sees now. */
  watchedChats(): string[];
}

interface ChatNoticeParts {
  chats: Pick<Chats, "readChat">;
  showAgentNudge(nudge: AgentNudge): void;
  /** Called when a turn begins, since a nudge may follow. */
  expectNudge(): void;
}

export function createChatNotices(
  { mainWindow }: Pick<Host, "mainWindow">,
  parts: ChatNoticeParts,
): ChatNotices {
  let visibleChats: string[] = [];

  function watchedChats(): string[] {
    const window = mainWindow.window();
    return window?.isFocused() && window.isVisible() && !window.isMinimized() ? visibleChats : [];
  }

  function notifyAgentChat(address: ChatAddress, reason: Reason, taskText = "", title = ""): void {
    if (watchedChats().includes(address.chatId)) return;
    // Read now, because the chat may have been given its name during the turn.
    const chat = parts.chats.readChat(address);
    if (!chat) return;
    parts.showAgentNudge({
      type: "agent_nudge",
      source: "tamsel",
      target_id: `tamsel:chat:${address.chatId}`,
      reason,
      title,
      app_name: agentNameForChat(chat),
      window_title: basename(chat.cwd || ""),
      task: sanitizeAgentTaskPreview(taskText || chat.branchSlug || ""),
      bundle_id: "",
      reminder: false,
    });
  }

  const participant: TurnParticipant = {
    name: "notices",
    begin({ address, errands, message }) {
      parts.expectNudge();
      return {
        onEvent(event) {
          if (event.kind === "approval") notifyAgentChat(address, "approval");
        },
        ended({ result }) {
          if (["stopped", "nothing", "released"].includes(result.outcome)) return;
          const answer = lastAssistantMessageText(parts.chats.readChat(address));
          // An answer with this outcome may ask for something without a question mark.
          const { reason, question } =
            result.outcome === "needs-user"
              ? ({ reason: "question", question: needsUser(answer) } as const)
              : chatTurnNudge(result.ok, answer);
          const task = question || answer || result.error || message.shown || message.text;
          if (errands.some(({ isAwaited }) => !isAwaited)) notifyAgentChat(address, reason, task);
          // If somebody waits for this turn, such as a schedule, they get what they need to tell the user.
          return errands.some(({ isAwaited }) => isAwaited)
            ? { needsUser: reason === "question", question, summary: sanitizeAgentTaskPreview(answer) }
            : undefined;
        },
      };
    },
  };

  return {
    participant,
    notifyAgentChat,
    watchedChats,
    setVisibleChats(chatIds) {
      visibleChats = chatIds;
    },
  };
}

/** The chat's name as the lists show it, or its CLI's while it has none that is fit to show. */
export function agentNameForChat(
  chat: Pick<ChatRecord, "agentName" | "coderChoiceId"> & { title?: string },
): string {
  const { coderChoiceId } = chat;
  const name = shownName(chat);
  if (name !== NEW_CHAT && !isUntitled(name) && !/^\/|\/var\/folders\//.test(name)) return name;
  const cli = cliOf(coderChoiceId);
  if (cli) return CLI_FACTS[cli].label.replace(/ Code$/, "");
  return coderChoiceId.split(":")[0]!.replace(/^./, (first) => first.toUpperCase()) || "Agent";
}

function lastAssistantMessageText(chat: ChatRecord | null): string {
  const last = chat?.messages.findLast(
    ({ role, kind, text }) => role === "assistant" && kind !== "meta" && kind !== "schedule" && text?.trim(),
  );
  return last?.text.trim() ?? "";
}
