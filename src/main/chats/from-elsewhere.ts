/**
 * Anybody may have written the file of a chat that came with its project's folder. So until the user has written in it
 * here, it tells a conversation and names its agent, and everything else is as in a new chat.
 */
import type { ChatRecord } from "../../common/contract/records/chat.ts";
import { effortRank, isEffortLevel } from "../../common/rules/clis/effort-levels.ts";
import { NO_THREADS } from "./thread-knowledge.ts";

/** Words, names and figures, which the user sees. That includes the agent that a message would go to. */
type Told =
  | "id"
  | "title"
  | "agentName"
  | "coderChoiceId"
  | "branchSlug"
  | "category"
  | "messages"
  | "notes"
  | "notesAt"
  | "savedAnswers"
  | "sideAnswers"
  | "keptTalks"
  | "contextChatIds"
  | "summary"
  | "summaryStamp"
  | "contextNote"
  | "contextNoteThrough"
  | "contextNoteAt"
  | "contextNoteBy"
  | "contextNoteNotify"
  | "contextSeedPending"
  | "contextSwapReady"
  | "compactSummary"
  | "compactedAt"
  | "planCarry"
  | "rewound"
  | "cuts"
  | "movedFrom"
  | "bookmarked"
  | "pinned"
  | "createdAt"
  | "updatedAt"
  | "readAt"
  | "totals"
  | "contextWindow"
  | "limitNoteResetsAt";

/** The app's own records decide on these at every turn: `ChatAccess`, and the folders that the user gave the project. */
type Judged =
  "approvalLevel" | "mode" | "fullPermissions" | "cwd" | "worktreeId" | "workspaceId" | "extraDirs" | "env";

const AS_IN_A_NEW_CHAT: Required<Omit<ChatRecord, Told | Judged | "handoverPending">> = {
  ...NO_THREADS,
  coderAuto: false,
  effort: "",
  fast: false,
  ultrafast: false,
  reviewerChoiceId: "",
  reviewerAuto: false,
  reviewerEffort: "",
  reviewerFast: false,
  reviewerUltrafast: false,
  accountId: "",
  threadLogin: "",
  threadAside: "",
  usageTotals: {},
  contextWindowMeasured: false,
  scheduleId: "",
};

/** What changes about such a chat, or about its row in a list. */
export function withoutTheirChoices(chat: Partial<ChatRecord>): Partial<ChatRecord> {
  const fields = Object.entries(AS_IN_A_NEW_CHAT).filter(([name]) => name in chat);
  // Its agent was never told the conversation.
  const handoverPending = chat.messages && { handoverPending: chat.messages.length > 0 };
  // The user's own chat from another computer keeps its level, but no file asks for one that costs more than is usual.
  const { effort } = chat;
  const isUsual = isEffortLevel(effort) && effortRank(effort) <= effortRank("high");
  return { ...Object.fromEntries(fields), ...handoverPending, ...(isUsual && { effort }) };
}
