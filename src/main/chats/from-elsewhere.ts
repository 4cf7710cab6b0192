/**
 * Anybody may have written the file of a chat that came with its project's folder. So until the user has
 * written in it here, only its conversation and its choice of an agent count. All other settings are those of
 * a new chat.
 */
import type { ChatRecord } from "../../common/contract/records/chat.ts";
import { effortRank, isEffortLevel } from "../../common/rules/clis/effort-levels.ts";
import { NO_THREADS } from "./thread-knowledge.ts";

/** What such a file may say: words, names and figures, which the user sees, and the chosen agent. */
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

/** The fields that are replaced in a chat from elsewhere, or in its row of a list. */
export function withoutTheirChoices(chat: Partial<ChatRecord>): Partial<ChatRecord> {
  const fields = Object.entries(AS_IN_A_NEW_CHAT).filter(([name]) => name in chat);
  // Its agent was never told the conversation.
  const handoverPending = chat.messages && { handoverPending: chat.messages.length > 0 };
  // This may be the user's own chat from another computer, so it keeps its effort level. But no file may
  // choose one that costs more than usual.
  const { effort } = chat;
  const isUsual = isEffortLevel(effort) && effortRank(effort) <= effortRank("high");
  return { ...Object.fromEntries(fields), ...handoverPending, ...(isUsual && { effort }) };
}
