/**
 * The Agents view is most of the page's code, and is read right behind the window's first paint. Code that
 * needs it sooner awaits `agentsHome`, and imports nothing else of the view.
 */
import type { ChatKind } from "../../../common/rules/chats/agent-chat-category.ts";
import type { ChatDotState } from "../../../common/rules/chats/agent-chat-status.ts";

export { earlyWordsField, focusEarlyWords } from "./early-words.ts";
export { AGENTS_MODE } from "./model/frame.ts";

/** Fires on the window, at most once a frame, when the rows of the view's `snapshot` may have changed. */
export const AGENTS_HOME_EVENT = "tamsel:agents-home";

/** A chat as Home shows it. What is not known is empty, or 0. */
export interface HomeChatRow {
  id: string;
  title: string;
  cli: string;
  model: string;
  /** The login that the chat is pinned to. */
  accountLabel: string;
  project: string;
  branch: string;
  state: ChatDotState;
  kind: ChatKind;
  question: string;
  lastLine: string;
  activity: string;
  startedAt: number;
  lastAt: number;
  contextTokens: number;
  contextWindow: number;
}

export interface AgentsHome {
  /** Until it is true, an empty snapshot doesn't mean that there are no chats. */
  hasReported(): boolean;
  snapshot(): HomeChatRow[];
  projectFolders(): string[];
  openChat(chatId: string): Promise<void>;
  /** The user's first workspace is called after them. */
  setOwnerName(name: string): void;
}

/** Resolves when the view knows its projects. It is then still reading its chats. */
const { promise: agentsHome, resolve: agentsViewIsThere } = Promise.withResolvers<AgentsHome>();

export { agentsHome, agentsViewIsThere };
