/**
 * Every run that the app starts by itself: what its prompt holds, and who reads that. `cheap-pass.ts` is the one door to
 * such runs, and goes by this list. A run without a row can't be asked for.
 */
import { cliOf } from "../../../common/rules/clis/agent-clis.ts";

/**
 * The login that a run about a chat uses, which decides who reads it:
 * - "told": the one that the chat's last message went to. The user may have chosen another agent or login
 *   since, or the chat has moved because a login ran out, and nobody new hears a word before the user has
 *   sent one.
 * - "chosen": the one that the chat's next message goes to. For runs that the user asks for, or that belong
 *   to a message.
 */
type Reader = "told" | "chosen";

interface ChatRun {
  holds: string;
  reader: Reader;
  /** The run may name a model of another maker, which is then asked on its active login. */
  otherMakers?: true;
  /** What the prompt may tell of other chats. It is only what the same login was told there. */
  otherChats?: { replies: "everywhere"; answers: "in the same project" };
}

const CHAT_RUNS = {
  title: { holds: "the chat", reader: "told" },
  suggestion: {
    holds: "the chat's last message and the end of its answer, and earlier moments like this one",
    reader: "told",
    otherChats: { replies: "everywhere", answers: "in the same project" },
  },
  "job-progress": { holds: "what the chat's jobs print", reader: "told" },
  memory: { holds: "what was done in the chat, and the lessons of its project", reader: "told" },
  // When the chat's own agent can't write it, the others are asked in turn.
  "context-note": { holds: "the chat", reader: "told", otherMakers: true },
  "handover-note": { holds: "the chat", reader: "chosen", otherMakers: true },
  "auto-model": { holds: "the new message and the answer before it", reader: "chosen" },
  "side-answer": { holds: "the chat and the new message", reader: "chosen" },
  // The user has picked the reviewer.
  "auto-reviewer": {
    holds: "the request and the names of changed files",
    reader: "chosen",
    otherMakers: true,
  },
  review: {
    holds: "the requests and the changes, with the rules and lessons of the project",
    reader: "chosen",
    otherMakers: true,
  },
  // Always written by Claude, as its menu item says.
  summary: { holds: "the chat", reader: "chosen", otherMakers: true },
} as const satisfies Record<string, ChatRun>;

/** Runs that are about no chat. The caller names the login. */
const OTHER_RUNS = {
  "terminal-memory": { holds: "what was done in a terminal, on that terminal's login" },
  "terminal-review": {
    holds:
      "what an agent in a terminal has changed, with the rules and lessons of the project, for its reviewer",
  },
  "meeting-title": { holds: "a meeting's transcript, for the first agent that is signed in" },
  "meeting-notes": { holds: "a meeting's transcript, for the first agent that is signed in" },
  english: { holds: "captions of a video, for the agent of the chat on screen" },
} as const satisfies Record<string, { holds: string }>;

export type ChatRunName = keyof typeof CHAT_RUNS;
export type OtherRunName = keyof typeof OTHER_RUNS;
export type OwnRunName = ChatRunName | OtherRunName;

export function chatRun(name: ChatRunName): ChatRun {
  return CHAT_RUNS[name];
}

export interface AgentLogin {
  choiceId: string;
  loginId: string;
  /** Who was signed in to it, where that is known. */
  account?: string;
}

/** Whom something is said to, and where. */
export interface Listener {
  maker: string;
  /** With the account, where it is known: the same login may be signed in as somebody else by now. */
  login: string;
  repoPath: string;
}

export function listenerFor(
  repoPath: string,
  choiceId: string,
  login: { id: string; account?: string } | undefined,
): Listener {
  const named = login ? [cliOf(choiceId), login.id, login.account ?? ""].join("|") : "";
  return { maker: makerOf(choiceId), login: named, repoPath };
}

/** Whether a run may tell its reader what was said in another chat. */
export function mayTell(
  run: ChatRunName,
  what: "replies" | "answers",
  reader: Listener,
  saidTo: Listener,
): boolean {
  const range = chatRun(run).otherChats?.[what];
  const isSame = reader.login !== "" && reader.login === saidTo.login && reader.maker === saidTo.maker;
  return isSame && (range === "everywhere" || (range !== undefined && reader.repoPath === saidTo.repoPath));
}

/** OpenCode runs the models of many makers, and names each by its maker: "opencode:maker/model". */
export function makerOf(choiceId: string): string {
  return cliOf(choiceId) === "opencode" ? choiceId.split("/")[0]! : cliOf(choiceId);
}
