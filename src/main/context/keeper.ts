/**
 * Keeps a long chat inside its model's window. A cheap model writes a note in the background, and between two turns
 * the thread is dropped, so that the next one starts from the note. No message leaves the chat.
 */

import type { Answer } from "../../common/contract/answers.ts";
import type { CompactStatus } from "../../common/contract/context.ts";
import type { ChatAddress, ChatRecord } from "../../common/contract/records/chat.ts";
import { BY_USER, HANDOVER_CHARS, noteOf } from "../../common/rules/chats/handover-note.ts";
import type { Host } from "../base/host.ts";
import { messageOf } from "../base/page-registry.ts";
import { CHAT_GONE, type Chats, withoutThread } from "../chats/index.ts";
import type { Clis } from "../clis/index.ts";
import { contextWindowFor } from "../engine/index.ts";
import { isInside } from "../projects/index.ts";
import type { Turn, Turns } from "../turns/index.ts";
import {
  acceptNote,
  cutPoint,
  MAX_NOTE_CHARS,
  notePrompt,
  readableEnd,
  readTranscript,
  transcriptOf,
  writerChoices,
} from "./note.ts";

const COMPACT_AT = 0.6;
/** A window of a million would otherwise fill to 600,000, which every request pays for. */
const MAX_CONTEXT_TOKENS = 150_000;
/** A fresh thread begins with up to 16,000, for instructions, note and last exchanges. In less it would soon be due again. */
const MIN_WINDOW_TOKENS = 32_000;
const COMPACT_RETRY_MS = 5 * 60_000;
/** A chat without a note goes to a fresh thread whole while it is this short. */
const HANDOVER_WHOLE_CHARS = 12_000;
/** One exchange for the note, and one to be passed on as it is. */
const MANUAL_MIN_EXCHANGES = 2;
const SUMMARY_TIMEOUT_MS = 10 * 60_000;

/**
 * The first is written by the agent that knows the chat, the second by the one that takes the chat over. If
 * that one fails, another maker's agent writes the note.
 */
type NoteRun = "context-note" | "handover-note";

interface Written {
  text: string;
  through: number;
  by: string;
}

export type Keeper = ReturnType<typeof createKeeper>;

export function contextWindowOf(chat: ChatRecord): number {
  return chat.contextWindow > 0 ? chat.contextWindow : contextWindowFor(chat.coderChoiceId);
}

/** Zero where the window is so small that the thread is left to its CLI, which sums it up when it is full. */
export function compactAtTokens(chat: ChatRecord): number {
  const window = contextWindowOf(chat);
  return window < MIN_WINDOW_TOKENS ? 0 : Math.min(Math.round(window * COMPACT_AT), MAX_CONTEXT_TOKENS);
}

export function canCompact(chat: ChatRecord): boolean {
  const since = chat.messages.slice(noteOf(chat)?.through ?? 0).filter(({ role }) => role === "user");
  return chat.sessionId !== "" && (chat.contextSwapReady || since.length >= MANUAL_MIN_EXCHANGES);
}

export interface KeeperNeeds {
  chats: Chats;
  clis: Pick<Clis, "models">;
  turns: Turns;
}

export function createKeeper(
  { clock, log }: Pick<Host, "clock" | "log">,
  { chats, clis, turns }: KeeperNeeds,
) {
  /** The background writers, by chat. No send waits for one. */
  const writers = new Map<string, { repoPath: string; run: AbortController }>();
  const failedAt = new Map<string, number>();
  const save = (address: ChatAddress, fields: Partial<ChatRecord>) =>
    chats.updateChat(address, fields, { quiet: true });
  /** A note's time is also its version, so two saves never share one. */
  const nextStamp = (chat: ChatRecord) => Math.max(clock.now(), chat.contextNoteAt + 1);

  /** Starts a note when the chat has filled enough of its window, and doesn't wait for it. */
  function scheduleCompaction(address: ChatAddress): void {
    const chat = chats.readChat(address);
    const failed = failedAt.get(address.chatId);
    if (!chat || chat.contextSwapReady || chat.contextTokens <= 0) return;
    if (chat.contextTokens < (compactAtTokens(chat) || Infinity)) return;
    if (failed === undefined || clock.steady() - failed >= COMPACT_RETRY_MS) compactUnasked(address);
  }

  function compactUnasked(address: ChatAddress): void {
    compact(address).catch((error) =>
      log(`[tamsel] context note failed for chat ${address.chatId}: ${messageOf(error)}`),
    );
  }

  async function compactNow(address: ChatAddress): Promise<CompactStatus> {
    const chat = chats.readChat(address);
    return writers.has(address.chatId) || (chat && canCompact(chat)) ? compact(address) : "nothing";
  }

  async function compact(address: ChatAddress): Promise<CompactStatus> {
    const { chatId } = address;
    if (writers.has(chatId)) return "busy";
    const chat = chats.readChat(address);
    if (!chat?.sessionId) return "nothing";
    if (chat.contextSwapReady) return swapThreadIfReady(address) ? "swapped" : "waiting";
    const from = noteOf(chat)?.through ?? 0;
    const upTo = cutPoint(chat, from);
    if (upTo <= from) return "nothing";

    const written = await writeInBackground(address, chat, upTo);
    if (written === "stopped") return written;
    if (!written) {
      failedAt.set(chatId, clock.steady());
      log(`[tamsel] context note for chat ${chatId} came back empty; the thread is left as it is`);
      return "failed";
    }
    failedAt.delete(chatId);
    // After a switch of agents the chat is on another thread, which need not be full.
    const contextSwapReady = chats.readChat(address)?.sessionId === chat.sessionId;
    if (!saveNote(address, written, chat.contextNoteAt, { contextSwapReady })) return "edited";
    if (!contextSwapReady) return "moved";
    return swapThreadIfReady(address) ? "swapped" : "waiting";
  }

  async function writeInBackground(address: ChatAddress, chat: ChatRecord, upTo: number) {
    const { chatId } = address;
    const writer = { repoPath: address.repoPath, run: new AbortController() };
    writers.set(chatId, writer);
    chats.sendChatEvent(chatId, { kind: "context-note", writing: true });
    // The user may have chosen another agent for the next message, and has not sent it yet.
    const last = chat.messages.findLast((row) => row.kind === "meta")?.model;
    const coderChoiceId = last?.choiceId || chat.coderChoiceId;
    try {
      return await writeNote("context-note", address, { ...chat, coderChoiceId }, upTo, writer.run.signal);
    } finally {
      if (writers.get(chatId) === writer) writers.delete(chatId);
      chats.sendChatEvent(chatId, { kind: "context-note", writing: writers.has(chatId) });
    }
  }

  /** Extends the chat's note in as many runs as its messages take. When one fails, the note covers what was read. */
  async function writeNote(
    kind: NoteRun,
    address: ChatAddress,
    chat: ChatRecord,
    upTo: number,
    stop: AbortSignal,
  ) {
    const redact = turns.redactorFor(address);
    const held = noteOf(chat);
    let note: Written = { text: "", through: 0, ...held, by: chat.contextNoteBy };
    while (note.through < upTo) {
      const through = readableEnd(chat, chats.readPaste, note.through, upTo);
      const span = readTranscript(chat, chats.readPaste, [note.through, through]);
      const prompt = span && redact(notePrompt(note.text, span));
      const pass = { kind, on: address, prompt, effort: "medium", timeoutMs: SUMMARY_TIMEOUT_MS, stop };
      const answer = prompt ? await askWriters(pass, chat.coderChoiceId) : note;
      if (answer === "stopped") return answer;
      if (!answer) break;
      note = { text: redact(answer.text), by: answer.by, through };
    }
    return note.text && note.through > (held?.through ?? 0) ? note : null;
  }

  async function askWriters(pass: Parameters<Turns["cheapPass"]>[0] & { kind: NoteRun }, own: string) {
    for (const choiceId of writerChoices(clis.models.cheapChoiceFor(own))) {
      const result = await turns.cheapPass({ ...pass, choiceId }).catch(() => null);
      if (result?.outcome === "stopped" || pass.stop?.aborted) return "stopped" as const;
      const text = result?.ok && acceptNote(result.texts.join("\n\n"));
      if (text) return { text, by: choiceId };
    }
    return null;
  }

  /** Refused when the note was saved again since `basedOnAt`, or when it would cover less than the present one. */
  function saveNote(address: ChatAddress, written: Written, basedOnAt: number, more?: Partial<ChatRecord>) {
    const chat = chats.readChat(address);
    if (!chat || chat.messages.length < written.through || chat.contextNoteAt !== basedOnAt) return null;
    if ((noteOf(chat)?.through ?? 0) > written.through) return null;
    return save(address, { ...noteFields(chat, written), ...more });
  }

  function noteFields(chat: ChatRecord, { text, through, by }: Written): Partial<ChatRecord> {
    return {
      contextNote: text,
      contextNoteThrough: through,
      contextNoteAt: nextStamp(chat),
      contextNoteBy: by,
      compactSummary: "",
    };
  }

  function swapThreadIfReady(address: ChatAddress): boolean {
    const { chatId } = address;
    const chat = chats.readChat(address);
    // Background agents report into the thread that started them.
    const holdsThread = turns.work.of(chatId).some(({ kind }) => kind === "agent" || kind === "command");
    if (!chat?.contextSwapReady || turns.isAnswering(chatId) || holdsThread) return false;
    const note = chat.sessionId && noteOf(chat);
    if (!note || !transcriptOf(chat, HANDOVER_CHARS, note.through).complete) {
      save(address, { contextSwapReady: false });
      // Too much was said while the note was written. The thread stays until the note has caught up.
      if (note) compactUnasked(address);
      return false;
    }
    turns.endChatProcesses(address);
    save(address, {
      ...withoutThread(chat, chats.currentKey(chat)),
      contextSwapReady: false,
      contextSeedPending: true,
    });
    chats.sendChatEvent(chatId, { kind: "context", tokens: 0, window: contextWindowOf(chat) });
    return true;
  }

  /** A conversation that is too long for a fresh thread gets its note inside the send. Stop ends the writer too. */
  async function noteForHandover({ address, chat: before, rows, stopped }: Turn): Promise<void> {
    const saved = chats.readChat(address);
    if (!saved) return;
    const held = noteOf(saved);
    // An older version kept the note in a field that is cleared after this turn, so the note moves first.
    const moved =
      held && !saved.contextNote.trim() && saveNote(address, { ...held, by: "" }, saved.contextNoteAt);
    const chat = { ...(moved || saved), messages: before.messages };
    const note = noteOf(chat);
    if (transcriptOf(chat, note ? HANDOVER_CHARS : HANDOVER_WHOLE_CHARS, note?.through ?? 0).complete) return;

    rows.tell({ kind: "working", text: `Writing a handover note for ${agentLabel(chat.coderChoiceId)}` });
    try {
      const written = await writeNote("handover-note", address, chat, chat.messages.length, stopped);
      if (written && written !== "stopped") saveNote(address, written, chat.contextNoteAt);
    } finally {
      rows.tell({ kind: "working", text: "" });
    }
  }

  /**
   * The user's note covers the messages up to `basedOnThrough`. Those that a later summary had covered are
   * read again, so nothing of them is lost.
   */
  function saveUserNote(
    address: ChatAddress,
    typed: string,
    basedOnThrough: number,
  ): Answer<{ note: boolean }> {
    const chat = chats.readChat(address);
    if (!chat) return CHAT_GONE;
    const text = turns.redactorFor(address)(typed.replaceAll(/\r\n?/g, "\n").trim());
    if (text.length > MAX_NOTE_CHARS)
      return {
        ok: false,
        error: `Keep the notes under ${MAX_NOTE_CHARS.toLocaleString("en-US")} characters. They are sent to the agent at the start of every fresh session.`,
      };
    cancelCompaction(address.chatId);
    const through = Math.min(noteOf(chat)?.through ?? 0, Math.max(0, Math.floor(basedOnThrough)));
    save(address, {
      ...noteFields(chat, text ? { text, through, by: BY_USER } : { text, through: 0, by: "" }),
      contextNoteNotify: text !== "",
      contextSwapReady: chat.contextSwapReady && text !== "",
    });
    return { ok: true, note: text !== "" };
  }

  function cancelCompaction(chatId: string): void {
    writers.get(chatId)?.run.abort();
    writers.delete(chatId);
    failedAt.delete(chatId);
  }

  /** Stops the writers of a moved folder: its chats have new paths, so their notes couldn't be saved. */
  function folderMoved(source: string): void {
    for (const [chatId, { repoPath }] of writers) if (isInside(repoPath, source)) cancelCompaction(chatId);
  }

  function agentLabel(choiceId: string): string {
    const choice = clis.models.findChoice(choiceId);
    return choice ? `${choice.cliLabel} ${choice.label}` : "the new agent";
  }

  return {
    scheduleCompaction,
    compactNow,
    swapThreadIfReady,
    noteForHandover,
    saveUserNote,
    cancelCompaction,
    folderMoved,
    agentLabel,
    isWriting: (chatId: string) => writers.has(chatId),
  };
}
