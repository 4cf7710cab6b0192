/**
 * What each agent's thread knows of its chat. Whatever a thread lacks is told with its next message, so this record
 * alone decides what an agent hears.
 *
 * Older copies of the app may share the chat's file. They keep the same facts in other fields, which are written along
 * here, and are read only for a thread that such a copy has begun.
 */
import type { ChatRecord, ThreadKnowledge, ToldContext } from "../../common/contract/records/chat.ts";
import type { ChatMessage } from "../../common/contract/records/chat-message.ts";
import { opensTurn } from "../../common/rules/chats/turns.ts";
import { cliOf } from "../../common/rules/clis/agent-clis.ts";
import { fieldsOf, listOf, textOf } from "../../common/rules/loose-json.ts";

/** The fields of a chat of which no CLI has a thread. */
export const NO_THREADS = {
  sessionId: "",
  threads: {},
  knowledge: {},
  sentContext: {},
  contextTokens: 0,
} satisfies Partial<ChatRecord>;

const NOTHING: ThreadKnowledge = { sessionId: "", heardThrough: "", told: {} };

export function threadKey(choiceId: string, loginId: string, aside = ""): string {
  return [cliOf(choiceId), loginId, ...(aside ? [aside] : [])].join("|");
}

/** What the chat's present thread, whose key this is, knows. One that has yet to begin knows nothing. */
export function knowledgeOf(chat: ChatRecord, key: string): ThreadKnowledge {
  if (!chat.sessionId) return NOTHING;
  const known = chat.knowledge?.[key];
  return known?.sessionId === chat.sessionId ? known : fromOlderFields(chat, key);
}

/** What changes about the chat when its present thread, or one that it has left, comes to know this. */
export function withKnowledge(chat: ChatRecord, key: string, known: ThreadKnowledge): Partial<ChatRecord> {
  const { memory = [], guides = [], mode: [mode = "", access] = [] } = known.told;
  const sent: ToldContext = {
    mode,
    full: access === "full",
    memory: [...memory, ...guides],
    runnerInstructionsStamp: known.told.jobs?.[0] ?? "",
    notesAt: Number(known.told["chat-notes"]?.[0]) || 0,
  };
  return {
    knowledge: { ...chat.knowledge, [key]: known },
    sentContext: { ...chat.sentContext, [key]: sent },
    // These fields are about the chat's present thread, so what another one learns doesn't change them.
    ...(known.sessionId === chat.sessionId && {
      handoverPending: false,
      contextSeedPending: false,
      ...(chat.movedFrom && known.told["move-note"]?.[0] === chat.cwd && { movedFrom: "" }),
      contextNoteNotify:
        chat.contextNoteNotify && known.told["context-note"]?.[0] !== `${chat.contextNoteAt}`,
    }),
  };
}

/** What threads know, as a chat's file has it. Anybody may have written that file. */
export function revivedKnowledge(stored: unknown): Record<string, ThreadKnowledge> {
  return Object.fromEntries(
    Object.entries(fieldsOf(stored)).map(([key, known]) => {
      const { sessionId, heardThrough, told } = fieldsOf(known);
      const lines = Object.entries(fieldsOf(told)).map(([name, list]) => [name, listOf(list).map(textOf)]);
      const record = { sessionId: textOf(sessionId), heardThrough: textOf(heardThrough) };
      return [key, { ...record, told: Object.fromEntries(lines) }];
    }),
  );
}

/**
 * The messages that a thread lacks, from the user's first one on that it doesn't know. What came before that is its own
 * work, or the app's, such as a review's verdict.
 */
export function unheard(messages: readonly ChatMessage[], heardThrough: string): ChatMessage[] {
  const known = heardThrough ? messages.findLastIndex(({ id }) => id === heardThrough) : -1;
  if (known < 0) return [...messages];
  const next = messages.findIndex((message, at) => at > known && opensTurn(message));
  return next < 0 ? [] : messages.slice(next);
}

export function isAgentsWork({ role, kind }: ChatMessage): boolean {
  return role === "assistant" && ["text", "thinking", "tool", "agent", "plan"].includes(kind);
}

function fromOlderFields(chat: ChatRecord, key: string): ThreadKnowledge {
  const { sessionId, messages, contextChatIds, contextNoteAt, contextNoteNotify, movedFrom, cwd } = chat;
  const sent = chat.sentContext?.[key];
  return {
    sessionId,
    heardThrough: lastAnsweredBy(key, messages),
    told: {
      ...(sent && {
        mode: [sent.mode, sent.full ? "full" : ""],
        memory: sent.memory,
        guides: sent.memory,
        jobs: [sent.runnerInstructionsStamp],
        "chat-notes": [`${sent.notesAt}`],
      }),
      // Only a chat's first message carried these.
      briefing: Object.keys(chat.threads).length > 1 || contextNoteAt > 0 ? [] : contextChatIds,
      "context-note": contextNoteNotify ? [] : [`${contextNoteAt}`],
      "move-note": [textOf(movedFrom) || cwd],
    },
  };
}

/** The closing row of the last turn that the thread has answered. A turn without an answer proves nothing. */
function lastAnsweredBy(key: string, messages: readonly ChatMessage[]): string {
  const [cli = "", loginId = ""] = key.split("|");
  let heard = "";
  let isAnswered = false;
  for (const row of messages) {
    isAnswered ||= isAgentsWork(row);
    if (row.kind !== "meta" || !isAnswered) continue;
    isAnswered = false;
    if (threadKey(row.model?.choiceId ?? `${cli}:`, row.login?.id ?? loginId) === key) heard = row.id;
  }
  return heard;
}
