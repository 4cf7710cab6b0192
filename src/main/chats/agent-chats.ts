/**
 * The chat store. What it promises: a change is seen by every reader at once, is on disk within two seconds, and is
 * there for certain when a flush has answered. A file on disk is always whole.
 */
import { createContextFigures } from "./chat-context-figures.ts";
import { createMessageLog } from "./chat-messages.ts";
import { createThreads } from "./chat-threads.ts";
import { type ChatStoreOptions, createChatFiles } from "./disk/chat-files.ts";

export type ChatStore = ReturnType<typeof createChatStore>;

export function createChatStore(options: ChatStoreOptions) {
  const files = createChatFiles(options);
  return {
    ...files,
    ...createMessageLog(files, options.clock),
    ...createThreads(files, options.loginFor),
    ...createContextFigures(files),
  };
}
