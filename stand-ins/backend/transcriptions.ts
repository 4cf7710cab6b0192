/** Sound files turned into text, in a real SQLite file that the agents' command reads too. */
import { randomUUID } from "node:crypto";
import { copyFileSync, existsSync, mkdirSync } from "node:fs";
import { basename, dirname, extname, join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { Refusal } from "./half.ts";
import type { BackendScenario } from "./scenario.ts";

export interface Transcription {
  id: string;
  filename: string;
  audio_path: string;
  text: string;
  duration_sec: number;
  created_at: string;
}

const SCHEMA = `CREATE TABLE IF NOT EXISTS transcriptions (id TEXT PRIMARY KEY, filename TEXT, audio_path TEXT,
  text TEXT, duration_sec REAL, status TEXT, created_at INTEGER)`;

export const transcriptionsFile = (accountFolder: string): string =>
  join(accountFolder, "transcriptions-data", "transcriptions.db");

export function openTranscriptions(file: string) {
  let opened: DatabaseSync | undefined;
  function db(): DatabaseSync {
    if (opened) return opened;
    mkdirSync(dirname(file), { recursive: true });
    opened = new DatabaseSync(file);
    opened.exec(`PRAGMA journal_mode = WAL; ${SCHEMA}`);
    return opened;
  }
  const all = (): Transcription[] =>
    db()
      .prepare("SELECT * FROM transcriptions ORDER BY created_at DESC")
      .all()
      .map(({ status: _, created_at, ...row }) => ({
        ...(row as unknown as Transcription),
        created_at: new Date(Number(created_at)).toISOString(),
      }));

  return {
    all,
    /** Every sound file is taken to hold the scenario's `transcript`. */
    transcribe(path: string, { transcript }: BackendScenario): Transcription {
      if (!existsSync(path)) throw new Refusal(400, "That file is not there any more.");
      if (!transcript)
        throw new Refusal(501, "A stand-in plays the speech engine, and it can't turn speech into text.");
      const id = randomUUID();
      const audio = join(dirname(file), `${id}${extname(path)}`);
      const now = Date.now();
      const { text, duration_sec } = transcript;
      const store = db().prepare("INSERT INTO transcriptions VALUES (?, ?, ?, ?, ?, 'done', ?)");
      copyFileSync(path, audio);
      store.run(id, basename(path), audio, text, duration_sec, now);
      return all().find((row) => row.id === id)!;
    },
    remove(id: string): Transcription | null {
      const row = all().find((one) => one.id === id) ?? null;
      db().prepare("DELETE FROM transcriptions WHERE id = ?").run(id);
      return row;
    },
  };
}
