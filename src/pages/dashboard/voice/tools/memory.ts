/** What Wren remembers: dated lines in the notes of its own chat, where the user can read and change them. */

import { NOTES_STORE_MAX_CHARS } from "../../../../common/rules/chats/notes-limit.ts";
import { oneLine } from "../../../../common/rules/one-line.ts";
import { bestLinesAbout, linesAbout } from "../../../../common/rules/voice/topic.ts";
import type { VoiceHost } from "../../agents/voice/index.ts";
import { cut, refuse } from "./tool-call.ts";

const NOTE_CHARS = 300;
const TALK_CHARS = 6000;
const MOST_FOUND = 8;
const NOT_READY = "The Agents view is not ready.";

export function createWrenMemory(host: () => VoiceHost | null) {
  let last: Promise<unknown> = Promise.resolve();

  /** Runs the changes one after another, so that each begins with what the last one has saved. */
  function inTurn<Result>(change: () => Promise<Result>): Promise<Result> {
    const next = last.then(change, change);
    last = next;
    return next;
  }

  /**
   * The notes for a new talk. If they are too long, the oldest lines are left out. This never fails, and
   * never creates the chat.
   */
  async function forTalk(): Promise<string> {
    const view = host();
    const chatId = view?.wrenChatId();
    const read = view && chatId ? await view.notes(chatId).catch(() => null) : null;
    if (!read?.ok) return "";
    const { notes } = read;
    if (notes.length <= TALK_CHARS) return notes;
    const newest = notes.slice(-TALK_CHARS - 1);
    return newest.slice(Math.max(1, newest.indexOf("\n") + 1));
  }

  async function add(text: string): Promise<object> {
    const view = host();
    if (!view) return refuse(NOT_READY);
    const own = await view.wrenChat();
    if (!own.ok) return own;
    const read = await view.notes(own.chatId);
    if (!read.ok) return read;

    // Older versions kept notes elsewhere. They are moved here, and deleted there once this is saved.
    const older = await window.zpVoice.oldMemory();
    const lines = [...older.map((note) => datedLine(note.text, note.at)), datedLine(text)];
    const notes = [read.notes.trimEnd(), ...lines].filter(Boolean).join("\n");
    if (notes.length > NOTES_STORE_MAX_CHARS)
      return refuse("The notes are full. The user can shorten them in the notes of the chat Wren.");
    const saved = await view.setNotes(own.chatId, notes);
    if (!saved.ok) return saved;
    if (older.length > 0) await window.zpVoice.forget().catch(() => {});
    return { ok: true, kept: linesIn(notes).length, note: text };
  }

  async function forget(view: VoiceHost, chatId: string, about: string): Promise<object> {
    const read = await view.notes(chatId);
    if (!read.ok) return read;
    const lines = read.notes.split("\n");
    const [best, ...others] = bestLinesAbout(lines, about);
    if (!best) return refuse("No note matches that.");
    if (others.length > 0) {
      const matches = [best, ...others].slice(0, MOST_FOUND).map(({ line }) => line);
      return refuse("More than one note matches. Ask which one.", { matches });
    }
    const saved = await view.setNotes(chatId, lines.toSpliced(best.at, 1).join("\n"));
    return saved.ok ? { ok: true, forgotten: best.line } : saved;
  }

  return {
    forTalk,

    async remember(note: string): Promise<object> {
      return note ? inTurn(() => add(note)) : refuse("Nothing to remember.");
    },

    async memory(action: string, about: string): Promise<object> {
      if (!["find", "list", "forget"].includes(action)) return refuse(`Unknown memory action ${action}.`);
      const view = host();
      if (!view) return refuse(NOT_READY);
      const chatId = view.wrenChatId();
      if (!chatId)
        return action === "forget" ? refuse("No note matches that.") : { ok: true, count: 0, notes: [] };
      if (action === "forget") return inTurn(() => forget(view, chatId, about));
      const read = await view.notes(chatId);
      if (!read.ok) return read;
      const lines = linesIn(read.notes);
      if (action === "list") return { ok: true, count: lines.length, notes: cut(read.notes, TALK_CHARS) };
      const found = linesAbout(lines, about).slice(0, MOST_FOUND);
      return { ok: true, count: found.length, notes: found.map(({ line }) => line) };
    },
  };
}

function linesIn(notes: string): string[] {
  return notes.split("\n").filter((line) => line.trim());
}

function datedLine(text: string, at = ""): string {
  const today = new Date();
  const parts = [today.getFullYear(), today.getMonth() + 1, today.getDate()];
  const day = at.slice(0, 10) || parts.map((part) => String(part).padStart(2, "0")).join("-");
  return `- ${day}: ${oneLine(text).slice(0, NOTE_CHARS)}`;
}
