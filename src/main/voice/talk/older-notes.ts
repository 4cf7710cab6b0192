/** What Wren was asked to remember before its memory moved into the notes of its own chat, which takes them over. */

import { rmSync } from "node:fs";
import { join } from "node:path";
import type { VoiceMemoryNote } from "../../../common/contract/records/voice.ts";
import { recordsOf, textOf } from "../../../common/rules/loose-json.ts";
import { oneLine } from "../../../common/rules/one-line.ts";
import { PlainError } from "../../../common/rules/plain-error.ts";
import type { ReportError } from "../../base/reporting.ts";
import { openStateFile } from "../state-file.ts";

const MAX_NOTES = 30;
const NOTE_CHARS = 300;

export interface OlderNotes {
  read(): VoiceMemoryNote[];
  /** Returns how many there are now. */
  add(text: unknown, now: number): number;
  forget(): void;
}

export function openOlderNotes(folder: string, report: ReportError): OlderNotes {
  const path = join(folder, "voice-agent-memory.json");
  const file = openStateFile(path, report);

  function read(): VoiceMemoryNote[] {
    return recordsOf(file.read().notes)
      .filter((note) => typeof note.text === "string")
      .map((note) => ({ at: textOf(note.at), text: textOf(note.text) }));
  }

  return {
    read,
    add(text, now) {
      const note = oneLine(textOf(text)).slice(0, NOTE_CHARS);
      if (!note) throw new PlainError("Nothing to remember.");
      const notes = [...read(), { at: new Date(now).toISOString(), text: note }].slice(-MAX_NOTES);
      file.write({ notes });
      return notes.length;
    },
    forget: () => rmSync(path, { force: true }),
  };
}
