/**
 * The chats about meetings. Each is an ordinary chat of the project "Meetings", one for a meeting. An answer goes on
 * while the user looks at another meeting.
 */

import type { ChatEvent } from "../../../../common/contract/records/chat-event.ts";
import type { ApprovalRow, ChatMessage } from "../../../../common/contract/records/chat-message.ts";
import type { ModelChoice } from "../../../../common/contract/records/clis.ts";
import { fieldsOf, textOf } from "../../../../common/rules/loose-json.ts";
import {
  type AskedMeeting,
  firstMessage,
  onlyReadsMeetings,
  questionIn,
  stepLabel,
} from "../../../../common/rules/meetings/ask-words.ts";
import { answerOf } from "../../../shared/main-answers.ts";
import { changeStoredFields, readStoredJson } from "../../../shared/page-store.ts";
import type { tamselAgentsHome } from "../../agents/index.ts";

const CHATS_KEY = "tamsel_meeting_ask_chats";
const NO_ANSWER = "The agent could not answer. Check that it is signed in, in Agents.";
/**
 * Requests of these CLIs hold the command itself. The others may hold the agent's own description of it, so
 * the user always has to answer those.
 */
const TELL_COMMANDS = ["claude", "codex", "muse"];
const DID_NOT_WORK = "That did not work.";

export interface AskTurn {
  question: string;
  steps: string[];
  /** Markdown. */
  answer: string;
  error: string;
  /** The id of the row that the error came from. If the agent gets past that error, it goes away. */
  errorRow?: string;
}

export interface Thread {
  /** Empty until the chat exists. */
  chatId: string;
  repoPath: string;
  turns: AskTurn[];
  isRunning: boolean;
  /** Words of the running answer that are not saved yet. */
  live: string;
  /** What the agent wants to do, and may not without the user. */
  approvals: readonly ApprovalRow[];
  /**
   * Set when the panel is first opened for the meeting, and resolves when the chat's older messages are read.
   */
  history?: Promise<void>;
  isLoading: boolean;
  /** Whether the agent has been told which meeting this is about. */
  isTold: boolean;
}

export type AskHome = Pick<
  typeof tamselAgentsHome,
  "ensureSpace" | "lastModels" | "modelChoices" | "openChat" | "renderMarkdown" | "showChatElsewhere"
>;

export interface ThreadParts {
  home: Pick<AskHome, "ensureSpace" | "lastModels">;
  /** The model that answers, once it is known. */
  pickChoice(): Promise<ModelChoice | undefined>;
  changed(meetingId: string): void;
}

/** Stores which chat belongs to a meeting. Without a link, the next question begins a new chat. */
export function storeLink(meetingId: string, link: { chatId: string; repoPath: string } | undefined): void {
  changeStoredFields(CHATS_KEY, (stored) => ({ ...stored, [meetingId]: link }));
}

export function createThreads({ home, pickChoice, changed }: ThreadParts) {
  const threads = new Map<string, Thread>();

  function threadOf(meetingId: string): Thread {
    const known = threads.get(meetingId);
    if (known) return known;
    const { chatId, repoPath } = fieldsOf(fieldsOf(readStoredJson(CHATS_KEY))[meetingId]);
    const thread: Thread = {
      chatId: textOf(chatId),
      repoPath: textOf(repoPath),
      turns: [],
      isRunning: false,
      live: "",
      approvals: [],
      isLoading: false,
      isTold: false,
    };
    threads.set(meetingId, thread);
    return thread;
  }

  function forgetChat(meetingId: string, thread: Thread): void {
    Object.assign(thread, { chatId: "", repoPath: "" });
    storeLink(meetingId, undefined);
  }

  /** Reads the chat's older messages, once for each thread. */
  function loadHistory(meetingId: string): Promise<void> {
    const thread = threadOf(meetingId);
    thread.history ??= thread.chatId ? readHistory(meetingId, thread) : Promise.resolve();
    return thread.history;
  }

  /** If the chat was deleted in Agents, it is forgotten, and the next question begins another. */
  async function readHistory(meetingId: string, thread: Thread): Promise<void> {
    const { repoPath, chatId } = thread;
    thread.isLoading = true;
    const answer = await answerOf(window.zpAgent.chatOpen({ repoPath, chatId }));
    thread.isLoading = false;
    if (answer.ok) thread.turns = [...turnsOf(answer.chat.messages), ...thread.turns];
    else forgetChat(meetingId, thread);
    thread.isTold = answer.ok && thread.turns.length > 0;
    changed(meetingId);
  }

  async function ensureChat(meeting: AskedMeeting, thread: Thread, coderChoiceId: string): Promise<void> {
    if (thread.chatId) return;
    const project = await answerOf(window.zpDash.ensureMeetingsProject());
    if (!project.ok) throw new Error(project.error || "Could not create the Meetings project.");
    const space = { path: project.path, name: "Meetings" };
    home.ensureSpace(space);
    const made = await answerOf(
      window.zpAgent.chatCreate({
        repoPath: project.path,
        cwd: project.path,
        agentName: meeting.title || "Meeting",
        branchSlug: "",
        worktreeId: "",
        coderChoiceId,
        reviewerChoiceId: "",
        mode: "build",
        effort: home.lastModels().effort ?? "",
        // The agent reads what strangers said, so the user has to allow whatever else it wants to do.
        fullPermissions: false,
        approvalLevel: "ask",
      }),
    );
    if (!made.ok) throw new Error(made.error || "Could not start a chat.");
    Object.assign(thread, { chatId: made.chat.id, repoPath: project.path });
    storeLink(meeting.id, { chatId: thread.chatId, repoPath: thread.repoPath });
    // Called again, since the project's list now has the new chat.
    home.ensureSpace(space);
  }

  async function send(meeting: AskedMeeting, thread: Thread, question: string, coderChoiceId: string) {
    await ensureChat(meeting, thread, coderChoiceId);
    return answerOf(
      window.zpAgent.chatSend({
        repoPath: thread.repoPath,
        chatId: thread.chatId,
        text: thread.isTold ? question : firstMessage(meeting, question),
        display: question,
        attachments: [],
        settings: {
          coderChoiceId,
          reviewerChoiceId: "",
          effort: home.lastModels().effort ?? "",
          mode: "build",
        },
      }),
    );
  }

  /** Whether the chat still exists. It may have been deleted in Agents in the meantime. */
  async function isThere({ repoPath, chatId }: Thread): Promise<boolean> {
    return (await answerOf(window.zpAgent.chatOpen({ repoPath, chatId }))).ok;
  }

  async function ask(meeting: AskedMeeting, typed: string): Promise<void> {
    const question = typed.trim();
    const thread = threadOf(meeting.id);
    if (!question || thread.isRunning) return;
    const turn: AskTurn = { question, steps: [], answer: "", error: "" };
    thread.isRunning = true;
    await loadHistory(meeting.id);
    thread.turns.push(turn);
    changed(meeting.id);
    try {
      const coderChoiceId = (await pickChoice())?.id ?? "";
      let outcome = await send(meeting, thread, question, coderChoiceId);
      if ("refused" in outcome && outcome.refused && !(await isThere(thread))) {
        forgetChat(meeting.id, thread);
        thread.isTold = false;
        outcome = await send(meeting, thread, question, coderChoiceId);
      }
      thread.isTold ||= outcome.ok || turn.answer !== "" || thread.live !== "";
      turn.answer ||= thread.live;
      if (!outcome.ok && !("stopped" in outcome && outcome.stopped)) turn.error = outcome.error || NO_ANSWER;
    } catch (error) {
      turn.error = error instanceof Error ? error.message : NO_ANSWER;
    }
    Object.assign(thread, { isRunning: false, live: "", approvals: [] });
    changed(meeting.id);
  }

  function hear(event: ChatEvent): void {
    const [meetingId, thread] = [...threads].find(([, { chatId }]) => chatId === event.chatId) ?? [];
    const turn = thread?.turns.at(-1);
    if (!meetingId || !thread?.isRunning || !turn) return;
    if (event.kind === "delta" && event.channel === "text") thread.live += event.text;
    else if (event.kind === "message" && event.message) takeRow(thread, turn, event.message);
    else if (event.kind === "message-update") takeChange(thread, turn, event.message);
    else return;
    changed(meetingId);
  }

  function takeRow(thread: Thread, turn: AskTurn, row: ChatMessage): void {
    if (row.role === "user") return;
    addRow(turn, row);
    if (row.kind === "text") thread.live = "";
    if (row.kind === "tool" && thread.live && !thread.live.endsWith("\n")) thread.live += "\n\n";
    if (row.kind === "approval") takeApproval(thread, row.approval);
  }

  function takeApproval(thread: Thread, approval: ApprovalRow): void {
    if (approval.state !== "waiting") return;
    const { cli, kind, detail } = approval;
    if (kind === "command" && TELL_COMMANDS.includes(cli) && onlyReadsMeetings(detail))
      void answerApproval(thread, approval, "allow");
    else thread.approvals = [...thread.approvals, approval];
  }

  function takeChange(thread: Thread, turn: AskTurn, row: ChatMessage): void {
    if (row.kind === "error" && row.resolved && row.id === turn.errorRow) turn.error = "";
    if (row.kind === "approval")
      thread.approvals = thread.approvals.filter(({ requestId }) => requestId !== row.approval.requestId);
  }

  async function answerApproval(
    thread: Thread,
    { requestId }: ApprovalRow,
    decision: "allow" | "deny",
  ): Promise<boolean> {
    const answer = await answerOf(
      window.zpAgent.chatApproval({ chatId: thread.chatId, requestId, decision }),
    );
    return answer.ok;
  }

  window.zpAgent.onChatEvent(hear);
  return {
    threadOf,
    loadHistory,
    ask,
    answerApproval,
    stop({ repoPath, chatId }: Thread): void {
      if (chatId) window.zpAgent.chatStop({ repoPath, chatId }).catch(() => {});
    },
    forget(meetingId: string): void {
      threads.delete(meetingId);
      storeLink(meetingId, undefined);
    },
  };
}

function turnsOf(messages: readonly ChatMessage[]): AskTurn[] {
  const turns: AskTurn[] = [];
  for (const row of messages) {
    if (row.role === "user") turns.push({ question: questionIn(row.text), steps: [], answer: "", error: "" });
    else if (turns.length > 0) addRow(turns.at(-1)!, row);
  }
  return turns;
}

function addRow(turn: AskTurn, row: ChatMessage): void {
  if (row.kind === "tool") turn.steps.push(stepLabel(row));
  if (row.kind === "text") turn.answer += (turn.answer && "\n\n") + row.text;
  if (row.kind === "error" && !row.resolved)
    Object.assign(turn, { error: row.text || DID_NOT_WORK, errorRow: row.id });
}
