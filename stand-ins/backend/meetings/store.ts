/** The recorded meetings of the backend's stand-in, in a real SQLite file. The agents' command reads it too. */
import { randomBytes } from "node:crypto";
import { mkdirSync } from "node:fs";
import { dirname, join } from "node:path";
import { DatabaseSync, type SQLInputValue } from "node:sqlite";
import type {
  MeetingDetail,
  MeetingInsights,
  MeetingParticipant,
  MeetingRow,
  TranscriptLine,
} from "../../../src/common/contract/records/meetings.ts";
import { fieldsOf, listOf, parseJson } from "../../../src/common/rules/loose-json.ts";

const SCHEMA = `
  CREATE TABLE IF NOT EXISTS meetings (id TEXT PRIMARY KEY, title TEXT, started_at INTEGER, ended_at INTEGER,
    duration_ms INTEGER, status TEXT, error TEXT, user_notes TEXT, more_json TEXT);
  CREATE TABLE IF NOT EXISTS notes (meeting_id TEXT PRIMARY KEY, summary TEXT, sections_json TEXT, key_points_json TEXT,
    decisions_json TEXT, next_steps_json TEXT, done_json TEXT, generated_at INTEGER, edited_at INTEGER);
  CREATE TABLE IF NOT EXISTS transcript_lines (id INTEGER PRIMARY KEY, meeting_id TEXT, t_start_ms INTEGER,
    t_end_ms INTEGER, track TEXT, speaker TEXT, text TEXT, translation TEXT, is_final INTEGER);
  CREATE INDEX IF NOT EXISTS lines_of_meeting ON transcript_lines (meeting_id, t_start_ms);
  CREATE TABLE IF NOT EXISTS speakers (meeting_id TEXT, label TEXT, display_name TEXT, source TEXT, evidence TEXT,
    PRIMARY KEY (meeting_id, label));
`;

type Detail = MeetingDetail & { meeting: Required<MeetingDetail["meeting"]> };
type Columns = Record<string, SQLInputValue>;

/** What the database has no column for. */
interface More extends Pick<MeetingDetail, "audio" | "capture" | "identity_observations" | "calendar"> {
  hasUsersTitle?: boolean;
}

export type MeetingStore = ReturnType<typeof openMeetingStore>;

/** `accountFolder` also holds the account's other databases. */
export function openMeetingStore(accountFolder: string) {
  const file = join(accountFolder, "meetings-data", "meetings.db");
  mkdirSync(dirname(file), { recursive: true });
  const db = new DatabaseSync(file);
  db.exec(`PRAGMA journal_mode = WAL; ${SCHEMA}`);

  const all = <Row>(sql: string, ...values: SQLInputValue[]) => db.prepare(sql).all(...values) as Row[];
  const put = (table: string, columns: Columns) => {
    const names = Object.keys(columns);
    const places = names.map(() => "?").join(", ");
    db.prepare(`INSERT OR REPLACE INTO ${table} (${names.join(", ")}) VALUES (${places})`).run(
      ...Object.values(columns),
    );
  };

  function change(id: string, columns: Columns): void {
    const changes = Object.keys(columns).map((name) => `${name} = ?`);
    db.prepare(`UPDATE meetings SET ${changes.join(", ")} WHERE id = ?`).run(...Object.values(columns), id);
  }

  function moreOf(id: string): More {
    const [row] = all<{ more_json: string | null }>("SELECT more_json FROM meetings WHERE id = ?", id);
    return fieldsOf(parseJson(row?.more_json ?? "")) as More;
  }

  const changeMore = (id: string, more: More) =>
    change(id, { more_json: JSON.stringify({ ...moreOf(id), ...more }) });

  function insightsOf(id: string): MeetingInsights | null {
    const [row] = all<Record<string, string | null> & { edited_at: number | null }>(
      "SELECT * FROM notes WHERE meeting_id = ?",
      id,
    );
    if (!row) return null;
    const list = (column: string) => [...listOf(parseJson(row[column] ?? ""))] as never[];
    return {
      summary: row.summary ?? "",
      sections: list("sections_json"),
      decisions: list("decisions_json"),
      key_points: list("key_points_json"),
      next_steps: list("next_steps_json"),
      done: list("done_json"),
      edited_at: row.edited_at ?? 0,
    };
  }

  function participantsOf(id: string): MeetingParticipant[] {
    return all<{ label: string; display_name: string | null; source: string; evidence: string | null }>(
      "SELECT label, display_name, source, evidence FROM speakers WHERE meeting_id = ? ORDER BY label",
      id,
    ).map((row) => {
      const [heard] = all<{ earlier: number }>(
        "SELECT count(*) AS earlier FROM speakers WHERE label = ? AND meeting_id <> ?",
        row.label,
        id,
      );
      const named = Boolean(row.display_name) && row.source !== "inferred";
      return { ...row, named, earlier_meetings: heard?.earlier ?? 0 };
    });
  }

  return {
    file,
    folder: dirname(file),

    /** Adds a meeting, and returns its id. */
    begin(meeting: { title: string; startedAt?: number; status?: string }): string {
      const id = randomBytes(16).toString("hex");
      const { title, startedAt = Date.now(), status = "recording" } = meeting;
      put("meetings", { id, title, started_at: startedAt, duration_ms: 0, status });
      return id;
    },
    /**
     * Closes the meetings that were being recorded when the program ended. They are kept as far as they came.
     */
    closeInterrupted: () =>
      db.exec(`UPDATE meetings SET status = 'ready', duration_ms = max(duration_ms,
        (SELECT coalesce(max(t_end_ms), 0) FROM transcript_lines WHERE meeting_id = meetings.id))
        WHERE status IN ('recording', 'processing')`),
    change,
    changeMore,
    /** The user's own title is never replaced by an agent's. */
    giveTitle(id: string, title: string, by: "user" | "agent"): void {
      if (by === "agent" && moreOf(id).hasUsersTitle) return;
      change(id, { title });
      changeMore(id, { hasUsersTitle: by === "user" && title !== "" });
    },

    addLines(id: string, lines: readonly TranscriptLine[]): void {
      const add = db.prepare(
        "INSERT INTO transcript_lines (meeting_id, t_start_ms, t_end_ms, track, speaker, text, translation, is_final) VALUES (?, ?, ?, ?, ?, ?, ?, 1)",
      );
      const hear = db.prepare("INSERT OR IGNORE INTO speakers (meeting_id, label, source) VALUES (?, ?, '')");
      db.exec("BEGIN");
      for (const { t_start_ms, t_end_ms = t_start_ms, track, speaker, text, translation } of lines) {
        add.run(id, t_start_ms, t_end_ms, track, speaker ?? "", text, translation ?? null);
        if (speaker && track !== "mic") hear.run(id, speaker);
      }
      db.exec("COMMIT");
    },

    /** `source` is "inferred" for a name that the user has not confirmed. */
    nameSpeaker(id: string, label: string, display_name: string, source: "user" | "inferred", evidence = "") {
      put("speakers", { meeting_id: id, label, display_name, source, evidence });
    },

    saveInsights(id: string, insights: MeetingInsights): void {
      put("notes", {
        meeting_id: id,
        summary: insights.summary ?? "",
        sections_json: JSON.stringify(insights.sections ?? []),
        key_points_json: JSON.stringify(insights.key_points ?? []),
        decisions_json: JSON.stringify(insights.decisions ?? []),
        next_steps_json: JSON.stringify(insights.next_steps ?? []),
        done_json: JSON.stringify(insights.done ?? []),
        generated_at: Date.now(),
        edited_at: insights.edited_at ?? 0,
      });
    },
    insightsOf,

    list: (): MeetingRow[] =>
      all<MeetingRow>(
        `SELECT m.id, m.title, n.summary, m.status, m.started_at, m.duration_ms,
          (SELECT count(*) + 1 FROM speakers s WHERE s.meeting_id = m.id) AS speaker_count
          FROM meetings m LEFT JOIN notes n ON n.meeting_id = m.id ORDER BY m.started_at DESC`,
      ).map((row) => ({ ...row })),

    read(id: string): Detail | null {
      const [meeting] = all<Detail["meeting"]>(
        "SELECT id, title, status, started_at, duration_ms, error, user_notes FROM meetings WHERE id = ?",
        id,
      );
      if (!meeting) return null;
      const participants = participantsOf(id);
      return {
        meeting: { ...meeting },
        transcript: all<TranscriptLine>(
          "SELECT t_start_ms, t_end_ms, track, speaker, text, translation FROM transcript_lines WHERE meeting_id = ? AND is_final = 1 ORDER BY t_start_ms, id",
          id,
        ),
        participants,
        speakers: Object.fromEntries(
          participants.flatMap(({ label, display_name }) => (display_name ? [[label, display_name]] : [])),
        ),
        insights: insightsOf(id),
        ...moreOf(id),
      };
    },

    remove(id: string): void {
      db.prepare("DELETE FROM meetings WHERE id = ?").run(id);
      for (const table of ["notes", "transcript_lines", "speakers"])
        db.prepare(`DELETE FROM ${table} WHERE meeting_id = ?`).run(id);
    },

    close: () => db.isOpen && db.close(),
  };
}
