/** What the agent reads before the user's message. It is context, so none of it is saved with the user's row. */
import type { ChatRecord } from "../../../common/contract/records/chat.ts";
import type { ChatMessage } from "../../../common/contract/records/chat-message.ts";
import { HANDOVER_CHARS, noteOf } from "../../../common/rules/chats/handover-note.ts";
import { cliOf } from "../../../common/rules/clis/agent-clis.ts";
import { briefChat, type ChatStore, chatPath, handoverTranscript, notesTurn } from "../../chats/index.ts";
import type { TurnSettings } from "../launch/chat-agent.ts";
import type { TurnParticipant } from "../participant.ts";
import type { TurnServices } from "../turn-services.ts";

type Thread = Pick<TurnSettings, "choiceId" | "loginId">;

const NOW = "---\n\nNow:\n";

export function pickedChats({ chats }: TurnServices): TurnParticipant {
  return {
    name: "picked-chats",
    begin: ({ address, chat }) => ({ brief: () => contextPreamble(chats, address.repoPath, chat) }),
  };
}

/**
 * A thread that has never seen the conversation is given it, until a turn on that thread goes through. One that the
 * chat comes back to is given what was said while it was parked.
 */
export function handover({ chats, participants }: TurnServices): TurnParticipant {
  return {
    name: "handover",
    begin(turn) {
      const { address, chat, threadKey, settings } = turn;
      if (!needsHandover(chat)) return { brief: () => catchUpText(chat, settings) };
      return {
        async brief() {
          await participants.together("beforeHandover", turn);
          return handoverText({ ...(chats.readChat(address) ?? chat), messages: chat.messages });
        },
        afterClosingRow({ result }) {
          const now = chats.readChat(address);
          // When the user has switched agents meanwhile, the flags are the next agent's.
          if (result.ok && now && chats.currentKey(now) === threadKey)
            chats.updateChat(address, {
              contextSeedPending: false,
              handoverPending: false,
              compactSummary: "",
            });
        },
      };
    },
  };
}

export function chatNotes({ chats }: TurnServices): TurnParticipant {
  return {
    name: "chat-notes",
    begin({ chat }) {
      const notes = notesTurn(chat, chats.carriedContext(chat)?.notesAt);
      return {
        rowFields: (row) =>
          notes.sent && row.role === "user" && !row.joined ? { notesSent: true } : undefined,
        brief: () => notes.text,
        told: () => ({ notesAt: notes.stamp }),
      };
    },
  };
}

export function needsHandover(chat: ChatRecord): boolean {
  return !chat.sessionId && (chat.contextSeedPending || chat.handoverPending || chat.compactSummary !== "");
}

/** The earlier chats that the user picked. Only a first turn carries them; after it the thread has them. */
function contextPreamble(chats: ChatStore, repoPath: string, chat: ChatRecord): string {
  if (chat.messages.length > 0) return "";
  const briefs = chat.contextChatIds.flatMap((chatId) => {
    const earlier = chats.readChat({ repoPath, chatId });
    if (!earlier?.messages.length) return [];
    return `${briefChat(earlier)}\n\nFull chat with every step: ${chatPath({ repoPath, chatId })}`;
  });
  if (briefs.length === 0) return "";
  const opening =
    "Here are earlier sessions in this project, for context. They already happened;\ndo not redo the work in them.";
  return `${opening}\n\n${briefs.join("\n\n---\n\n")}\n\n${NOW}`;
}

function handoverText(chat: ChatRecord): string {
  const note = noteOf(chat);
  const since = { agentName: chat.agentName, messages: chat.messages.slice(note?.through ?? 0) };
  const { text } = handoverTranscript(since, HANDOVER_CHARS);
  if (note) {
    const opening =
      "This conversation has been going for a while. These are your own working notes from earlier in it; carry on from them.";
    const recent = text && `---\n\nThe most recent messages, word for word:\n\n${text}\n\n`;
    return `${opening}\n\n${note.text}\n\n${recent}${NOW}`;
  }
  const opening =
    "The conversation below already happened, with another agent, and you are picking it up. It is history, not a request: do not do the work in it again.";
  return text && `${opening}\n\n${text}\n\n${NOW}`;
}

function catchUpText(chat: ChatRecord, thread: Thread): string {
  const messages = chat.sessionId ? missedBy(thread, chat.messages) : [];
  if (messages.length === 0) return "";
  const { text } = handoverTranscript({ agentName: chat.agentName, messages }, HANDOVER_CHARS);
  const opening =
    "Since your last answer this conversation went on with another agent, as below. It is history, not a request: do not do the work in it again.";
  return text && `${opening}\n\n${text}\n\n${NOW}`;
}

/** The rows since the thread's last answer, if another has answered since. A turn without an answer proves nothing. */
function missedBy({ choiceId, loginId }: Thread, messages: ChatMessage[]): ChatMessage[] {
  let heard = 0;
  let missed = false;
  let answered = false;
  for (const [at, row] of messages.entries()) {
    answered ||= row.role === "assistant" && (row.kind === "text" || row.kind === "tool");
    if (row.kind !== "meta" || !answered) continue;
    answered = false;
    missed =
      cliOf(row.model?.choiceId ?? choiceId) !== cliOf(choiceId) || (row.login?.id ?? loginId) !== loginId;
    if (!missed) heard = at + 1;
  }
  return missed ? messages.slice(heard) : [];
}
