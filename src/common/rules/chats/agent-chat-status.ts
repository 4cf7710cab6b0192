/**
 * How a chat is doing, for every screen that says so. Apart from two live facts it rests on the chat's row in its
 * project's list, so it is right for chats that were never opened, and the same after a restart.
 */

export type ChatDotState = "working" | "error" | "waiting" | "unread" | "idle";
/** The smaller mark of a tab; empty for none. */
export type TabDotState = "complete" | "waiting" | "error" | "";

/** How the chat's last turn ended, and when the chat was last seen. */
export interface LastTurn {
  lastAt?: number;
  readAt?: number;
  lastKind?: string;
  lastRole?: string;
  question?: string;
  lastLine?: string;
}

export interface LiveFacts {
  answering?: boolean;
  /** The answer waits for the user's yes or no to something. */
  asksUser?: boolean;
  /** A job that the chat's turn left behind is still going. */
  jobRunning?: boolean;
  /** A message that the user has written waits for their "Send now". */
  holdsMessage?: boolean;
}

export function chatDotState(chat?: LastTurn | null, live: LiveFacts = {}): ChatDotState {
  if (live.answering) return live.asksUser ? "waiting" : "working";
  const resting = restingState(chat ?? {});
  if (live.holdsMessage && resting !== "error") return "waiting";
  // A job must not cover a question or a failure that nobody has seen.
  return live.jobRunning && resting !== "waiting" && resting !== "error" ? "working" : resting;
}

export function chatDotLabel(state: ChatDotState, chat?: LastTurn | null, live: LiveFacts = {}): string {
  switch (state) {
    case "working":
      return live.jobRunning && !live.answering ? "A job is running" : "Answering now";
    case "error":
      return "Last turn ended in an error";
    case "waiting": {
      // While the agent writes the next answer, it no longer waits for a reply to the last one's question.
      const question = !live.answering && chat?.question?.trim();
      return question ? `Waiting for you: ${question}` : "Waiting for you";
    }
    case "unread":
      return "New answer you have not read";
    default:
      return "Idle";
  }
}

export function tabDotState(chat?: LastTurn | null): TabDotState {
  if (chat?.lastRole !== "assistant" || !hasUnseen(chat)) return "";
  const line = (chat.lastLine ?? "").replace(/^[#*\s]+/, "");
  if (chat.lastKind === "error" || /^not verified\b/i.test(line)) return "error";
  if (chat.question || /^partly verified\b/i.test(line)) return "waiting";
  return chat.lastKind === "text" ? "complete" : "";
}

export function tabDotLabel(state: TabDotState, chat?: LastTurn | null): string {
  if (state === "") return "";
  if (state === "complete") return "Last answer complete";
  if (state === "waiting" && !chat?.question) return "Last answer partly verified";
  return chatDotLabel(state, chat);
}

/** Something arrived since the chat was last on screen. */
export function hasUnseen(chat: LastTurn): boolean {
  return (Number(chat.lastAt) || 0) > (Number(chat.readAt) || 0);
}

function restingState(chat: LastTurn): ChatDotState {
  if (!hasUnseen(chat)) return "idle";
  if (chat.lastKind === "error") return "error";
  if (chat.question) return "waiting";
  return chat.lastRole === "assistant" ? "unread" : "idle";
}
