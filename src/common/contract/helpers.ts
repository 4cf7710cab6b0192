import type { Answer, Done } from "./answers.ts";
import type { MessageAddress } from "./chats.ts";
import { byId, request } from "./operations.ts";
import type { ChatAddress } from "./records/chat.ts";
import type { HelperLog, MailboxMessage, RelayLine } from "./records/chat-work.ts";

/** What an agent has started, and notes to it. */
export const helperOperations = {
  /** Null once the helper has finished: its row in the chat then holds the steps. */
  chatAgentSteps: request<
    [payload: { chatId: string; messageId: string }],
    Answer<{ log: HelperLog | null }>
  >(),
  helperList: request<[payload: MessageAddress], Mailbox>(),
  helperSend: request<[payload: MessageAddress & { id: string; text: string }], Mailbox>(),
  /** `confirm` allows a note to be sent again that may have arrived already. */
  helperAction: request<
    [payload: MessageAddress & { id: string; action: "retry" | "dismiss"; confirm?: boolean }],
    Mailbox
  >(),
  helperRelayLines: request<[payload: ChatAddress], Answer<{ lines: RelayLine[] }>>(),
  stopBackgroundAgent: byId.answers<Done>(),
};

/** `available` is false, with the reason, for a helper that can't be written to yet. */
export type Mailbox = Answer<{ available: boolean; messages: MailboxMessage[]; error?: string }>;
