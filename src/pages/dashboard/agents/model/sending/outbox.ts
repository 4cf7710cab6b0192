import { ownState } from "../own-state.ts";
import type { ComposerMessage, Unsent } from "./unsent.ts";

/** The messages that have left the box and are not in their chat yet, and what will send them. */
export const outbox = ownState(() => ({
  /** Oldest first. */
  queued: new Map<string, ComposerMessage[]>(),
  /** By message id: given to the main process, and not yet seen in the chat. */
  handedOver: new Map<string, Unsent>(),
  /** By message id: it is sent as soon as the messages that it replaces have left the chat. */
  replacing: new Map<string, Unsent>(),
  /** Stopped in order to send the next message at once. */
  steering: new Set<string>(),
  /** A turn that this window didn't send ended well, and messages wait behind it. */
  completedQueues: new Set<string>(),
  /** Chats whose loop will send the next message as soon as it has read the last turn. */
  betweenTurns: new Set<string>(),
  /** Chats whose turn is being ended, so that a message gets past the job it waits for. */
  jobSending: new Set<string>(),
}));
