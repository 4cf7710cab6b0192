/**
 * The only proof that a note reached its helper is the answer of the main agent's messaging tool, read here from what
 * the chat's process prints. The same reading finds the notes that the main agent passes on by itself.
 */
import { createHash } from "node:crypto";
import { type Fields, textOf } from "../../../common/rules/loose-json.ts";
import type { ChatHelpers } from "../chat-helpers.ts";
import type { ProcessWatch } from "../watch/process-watch.ts";
import type { ClaimedNote, MailboxStore } from "./mailbox-store.ts";
import { type MessageResult, RELAY_READERS, type RelayEvents } from "./relay-readers.ts";
import { envelope } from "./relay-text.ts";

const MESSAGING_TOOLS = ["SendMessage", "send_subagent_message", "send_message", "followup_task"];
const RECIPIENT_FIELDS = ["to", "target", "subagent_id", "subagentId", "recipient", "Recipient"];
const WORDS_FIELDS = ["message", "content", "text", "Message"];
const OWN_NOTE = "[Tamsel message ";
const RECEIPT_CHARS = 8000;
const TOOL_FAILED = "The messaging tool reported an error. Delivery is not confirmed.";

/** A main agent. A chat may have one in each of several sessions. */
interface MainAgent {
  chat: ChatHelpers;
  sessionId: string;
}

interface ExpectedNote {
  note: ClaimedNote;
  /** The helper had finished, so the note counts only once it works again. */
  awaitsTurn: boolean;
}

export class RelayReceipts {
  readonly #store: MailboxStore;
  /** The newest saved message of a chat, which belongs to its running turn. */
  readonly #newestMessageOf: (chat: ChatHelpers) => string;
  readonly #expected = new Map<string, ExpectedNote>();
  /** Open calls of the messaging tool, by chat and id. Each passes on a note, or the agent's own words. */
  readonly #calls = new Map<string, { noteId: string } | { taskId: string; text: string }>();
  /** The main agent's own notes that wait for a helper to work again, by chat and helper. */
  readonly #sleeping = new Map<string, string[]>();

  constructor(store: MailboxStore, newestMessageOf: (chat: ChatHelpers) => string) {
    this.#store = store;
    this.#newestMessageOf = newestMessageOf;
  }

  expect(note: ClaimedNote): void {
    this.#expected.set(note.id, { note, awaitsTurn: false });
  }

  finish(id: string): void {
    this.#expected.delete(id);
    for (const [key, call] of this.#calls)
      if ("noteId" in call && call.noteId === id) this.#calls.delete(key);
  }

  observe(chat: ChatHelpers, { cli, sessionId }: ProcessWatch, record: Fields): void {
    RELAY_READERS[cli]?.(record, this.#eventsOf({ chat, sessionId }), sessionId);
  }

  #eventsOf(agent: MainAgent): RelayEvents {
    const { chatId } = agent.chat.address;
    return {
      call: (callId, tool, input) => this.#call(chatId, callId, tool, input),
      result: (result) => this.#result(agent, result),
      reached: (taskId, callId) => this.#reached(agent, taskId, callId),
      roused: (taskId, turnId) => this.#roused(chatId, taskId, turnId),
    };
  }

  #notesFor(chatId: string, taskId: string): ExpectedNote[] {
    return [...this.#expected.values()].filter(
      ({ note }) => note.chatId === chatId && note.taskId === taskId,
    );
  }

  #call(chatId: string, callId: string, tool: string, input: Fields): void {
    if (!MESSAGING_TOOLS.includes(tool)) return;
    const first = (fields: string[]) => fields.map((field) => textOf(input[field])).find(Boolean) ?? "";
    const [taskId, text] = [first(RECIPIENT_FIELDS), first(WORDS_FIELDS)];
    const expected = this.#notesFor(chatId, taskId).find(({ note }) => envelope(note) === text);
    const key = `${chatId}:${callId}`;
    if (expected) this.#calls.set(key, { noteId: expected.note.id });
    else if (taskId && !text.startsWith(OWN_NOTE)) this.#calls.set(key, { taskId, text });
  }

  #result(agent: MainAgent, { callId, failed, output }: MessageResult): void {
    const { chat } = agent;
    const key = `${chat.address.chatId}:${callId}`;
    const call = this.#calls.get(key);
    this.#calls.delete(key);
    if (!call) return;
    const outcome = failed
      ? // The tool can fail after it has sent the note.
        ({ status: "uncertain", error: TOOL_FAILED } as const)
      : ({
          status: "delivered",
          receipt: receiptOf({ toolCall: callId, output: chat.masked(textOf(output)) }),
        } as const);
    if ("noteId" in call) this.#settle(call.noteId, outcome);
    else this.#recordMain(agent, call.taskId, callId, { text: call.text, ...outcome });
  }

  #reached(agent: MainAgent, taskId: string, callId: string): void {
    const { chatId } = agent.chat.address;
    const isRunning = agent.chat.isRunning(taskId);
    const receipt = receiptOf({ toolCall: callId, kind: "interacted" });
    const expected = this.#notesFor(chatId, taskId).find(({ awaitsTurn }) => !awaitsTurn);
    if (expected && isRunning) this.#settle(expected.note.id, { status: "delivered", receipt });
    else if (expected) expected.awaitsTurn = true;
    else if (isRunning) this.#recordMain(agent, taskId, callId, { text: "", status: "delivered", receipt });
    else {
      const error = "Waiting for the helper to start a new turn.";
      const id = this.#recordMain(agent, taskId, callId, { text: "", status: "uncertain", error });
      const key = `${chatId}:${taskId}`;
      if (id) this.#sleeping.set(key, [...(this.#sleeping.get(key) ?? []), id]);
    }
  }

  #roused(chatId: string, taskId: string, helperTurn: string): void {
    const outcome = { status: "delivered", receipt: receiptOf({ helperTurn }) } as const;
    for (const { note, awaitsTurn } of this.#notesFor(chatId, taskId))
      if (awaitsTurn) this.#settle(note.id, outcome);
    const key = `${chatId}:${taskId}`;
    for (const id of this.#sleeping.get(key) ?? []) this.#store.settle(id, outcome);
    this.#sleeping.delete(key);
  }

  /** Saves how a note fared. Nothing later in the same turn changes that. */
  #settle(id: string, outcome: Parameters<MailboxStore["settle"]>[1]): void {
    this.#store.settle(id, outcome);
    this.finish(id);
  }

  /** Answers the note's id; empty for a helper that has no row, and so no mailbox. */
  #recordMain(
    { chat, sessionId }: MainAgent,
    taskId: string,
    callId: string,
    note: Omit<Parameters<MailboxStore["recordMain"]>[2], "turnMessageId">,
  ): string {
    const { chatId } = chat.address;
    const target = this.#store.targetByTask(chatId, taskId);
    if (!target) return "";
    // Some CLIs number their calls anew in each session.
    const about = createHash("sha256").update(`${chatId}\0${sessionId}\0${callId}`).digest("hex");
    const id = `main-${about.slice(0, 32)}`;
    const text = chat.masked(note.text);
    this.#store.recordMain(target.key, id, { ...note, text, turnMessageId: this.#newestMessageOf(chat) });
    return id;
  }
}

function receiptOf(proof: object): string {
  return JSON.stringify(proof).slice(0, RECEIPT_CHARS);
}
