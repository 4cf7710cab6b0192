/**
 * Texts that the user has typed and the backend has not taken yet. Each is kept with its meeting and sent
 * there, whichever meeting is on screen by then, and again after a failure.
 */
import { fieldsOf } from "../../../common/rules/loose-json.ts";
import { readStoredJson, writeStored } from "../../shared/page-store.ts";

const PAUSE_MS = 800;
const RETRY_MS = 5000;

export interface UnsavedParts {
  /** Where the page keeps the texts for its next load. */
  storeKey: string;
  send(meetingId: string, text: string): Promise<unknown>;
  /** Called when a text was typed, taken or refused. */
  changed(meetingId: string): void;
  /** Called once for each text that could not be sent. Sending is tried again until it succeeds. */
  failed(error: unknown): void;
}

interface Entry {
  text: string;
  hasFailed: boolean;
  timer?: number;
  sending?: Promise<boolean>;
}

export function createUnsaved({ storeKey, send, changed, failed }: UnsavedParts) {
  const entries = new Map<string, Entry>();
  /** The last text that the backend took for each meeting, and when. */
  const taken = new Map<string, { text: string; at: number }>();
  for (const [id, text] of Object.entries(fieldsOf(readStoredJson(storeKey))))
    if (typeof text === "string") entries.set(id, { text, hasFailed: false });

  function store(): void {
    const texts = Object.fromEntries([...entries].map(([id, { text }]) => [id, text]));
    writeStored(storeKey, entries.size > 0 ? JSON.stringify(texts) : null);
  }

  function hold(id: string, text: string): Entry {
    const entry = entries.get(id) ?? { text, hasFailed: false };
    entry.text = text;
    entries.set(id, entry);
    store();
    changed(id);
    return entry;
  }

  function sendAfter(ms: number, id: string, entry: Entry): void {
    clearTimeout(entry.timer);
    entry.timer = window.setTimeout(() => void flush(id), ms);
  }

  /**
   * Sends the text until the backend has the newest one. Never two at once, so that an older text can't
   * arrive last.
   */
  async function sendAll(id: string, entry: Entry): Promise<boolean> {
    for (;;) {
      const { text } = entry;
      try {
        await send(id, text);
      } catch (error) {
        if (entries.get(id) !== entry) return true;
        if (!entry.hasFailed) failed(error);
        entry.hasFailed = true;
        sendAfter(RETRY_MS, id, entry);
        changed(id);
        return false;
      }
      taken.set(id, { text, at: performance.now() });
      if (entry.text !== text) continue;
      if (entries.get(id) === entry) entries.delete(id);
      store();
      changed(id);
      return true;
    }
  }

  /** Sends what is held for a meeting. Returns whether the backend has all of it. */
  async function flush(id: string): Promise<boolean> {
    const entry = entries.get(id);
    if (!entry) return true;
    clearTimeout(entry.timer);
    entry.sending ??= sendAll(id, entry).finally(() => {
      delete entry.sending;
    });
    return entry.sending;
  }

  return {
    /** Keeps the text until `flush`. */
    hold: (id: string, text: string) => void hold(id, text),
    /** Sends it when the typing pauses. */
    type: (id: string, text: string) => sendAfter(PAUSE_MS, id, hold(id, text)),
    flush,
    /** The text that a reading which began at `since` may not include yet. */
    textOf(id: string, since = Number.POSITIVE_INFINITY): string | undefined {
      const last = taken.get(id);
      return entries.get(id)?.text ?? (last && last.at >= since ? last.text : undefined);
    },
    hasFailed: (id: string) => entries.get(id)?.hasFailed === true,
    forget(id: string): void {
      clearTimeout(entries.get(id)?.timer);
      entries.delete(id);
      store();
    },
  };
}
