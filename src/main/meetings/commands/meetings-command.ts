/** What `tamsel-meetings` prints. It changes nothing. */
import { existsSync } from "node:fs";
import type { Environment } from "../../base/system.ts";
import { countFromTool } from "../../base/tool-analytics.ts";
import { type Arguments, limitOf, type Printed, printed, Refusal, readArguments } from "./arguments.ts";
import {
  dateOf,
  factsLine,
  type LineColumns,
  lineOf,
  type MeetingFacts,
  meetingText,
  type NotesColumns,
  shortId,
  titleOf,
  transcriptLine,
} from "./meeting-text.ts";
import { anywhere, beginningWith, type Query, readDatabase } from "./read-database.ts";

const LIST_LIMIT = 20;
const MOST_CANDIDATES = 5;
const SEARCH_MEETINGS = 10;
const SEARCH_LINES_PER_MEETING = 6;
const ID_PATTERN = /^[\da-f]{2,32}$/;

const USAGE = `tamsel-meetings: the meetings the user recorded with Tamsel, read-only

  tamsel-meetings list [--limit N]         newest first, with a one-line summary
  tamsel-meetings show <id|latest>         notes, then the transcript
  tamsel-meetings show <id> --notes        summary and action items only
  tamsel-meetings show <id> --full         the whole transcript, no line cap
  tamsel-meetings search <words>           where something was said, across meetings

Pick a meeting by its date or title from "list". Never guess an id.
Read a meeting only when the user asked about one, and say which one you used.`;

const HELP = `${USAGE}

How to read meetings well:
  For the most recent meeting, "tamsel-meetings show latest" works without an id.
  A fresh recording may have no notes yet, so drop --notes to read the transcript instead.
  This command is the only supported way to reach meetings. Do not open the meetings database,
  call a local backend port, or read the repository for them. If it is missing or errors, say so
  and ask; do not look for another route.`;

const NOT_AVAILABLE =
  'Meetings are not available in this chat. Tell the user so. Only if they have a Meetings page in Tamsel: "Agents can read meetings" in Settings > Agents must be on, and a chat started before it was turned on needs a new chat.';

const MEETING = `SELECT m.id, m.title, m.started_at, m.duration_ms, m.status, m.error, m.user_notes, n.summary,
  (SELECT count(*) FROM speakers s WHERE s.meeting_id = m.id) AS far_speakers
  FROM meetings m LEFT JOIN notes n ON n.meeting_id = m.id`;
const NEWEST = "ORDER BY m.started_at DESC";
const NOTES =
  "SELECT summary, sections_json, key_points_json, decisions_json, next_steps_json, done_json FROM notes";
const LINE = "SELECT t_start_ms, track, speaker, text, translation FROM transcript_lines";
/** No word is searched that holds a line break, so nothing is found across two columns. */
const LINE_HIT = "is_final = 1 AND concat_ws(char(10), text, translation) LIKE ? ESCAPE '\\'";
const NOTES_HIT = `concat_ws(char(10), m.title, m.user_notes, n.summary, n.sections_json, n.next_steps_json,
  n.decisions_json, n.key_points_json) LIKE ? ESCAPE '\\'`;

type Command = (query: Query, args: Arguments) => string;

const COMMANDS: Record<string, Command> = { list, show, read: show, search, find: search };
const COUNTED_AS = new Map<Command, string>([
  [list, "list"],
  [show, "open"],
  [search, "search"],
]);

export function runMeetingsCommand([typed = "help", ...rest]: string[], env: Environment): Promise<Printed> {
  return printed("tamsel-meetings", () => {
    const name = typed.trim().toLowerCase();
    if (["", "help", "--help", "-h"].includes(name)) return HELP;
    const args = readArguments(rest, ["--notes", "--notes-only", "--full"], USAGE);
    const file = env.TAMSEL_MEETINGS_DB?.trim();
    if (!file) throw new Refusal(NOT_AVAILABLE);
    if (!existsSync(file))
      throw new Refusal(
        `No meetings database at ${file}. The user has not recorded a meeting on this account yet, or Tamsel is signed out.`,
      );
    const command = Object.hasOwn(COMMANDS, name) && COMMANDS[name];
    if (!command) throw new Refusal(`Unknown command "${name}".\n\n${USAGE}`);
    const answer = readDatabase(file, "meetings", (query) => command(query, args));
    if (!/^no /i.test(answer))
      countFromTool(env, "meeting_agent_read_completed", { operation: COUNTED_AS.get(command) });
    return answer;
  });
}

function list(query: Query, args: Arguments): string {
  const limit = limitOf(args, LIST_LIMIT, "--limit needs a whole number, for example --limit 5.");
  const [counted] = query<{ total: number }>("SELECT count(*) AS total FROM meetings");
  const meetings = query<MeetingFacts>(`${MEETING} ${NEWEST} LIMIT ?`, limit);
  if (meetings.length === 0) return "No meetings have been recorded with Tamsel yet.";
  const total = counted?.total ?? 0;
  return [
    total > meetings.length
      ? `${meetings.length} of ${total} meetings recorded with Tamsel, newest first. Use --limit to see more.`
      : `${meetings.length} ${meetings.length === 1 ? "meeting" : "meetings"} recorded with Tamsel, newest first.`,
    "",
    ...meetings.flatMap((meeting, index) => [
      `${index + 1}. ${titleOf(meeting)} · id ${shortId(meeting)}`,
      `   ${factsLine(meeting)}`,
      ...(lineOf(meeting.summary) ? [`   ${lineOf(meeting.summary)}`] : []),
    ]),
    "",
    'Read one with "tamsel-meetings show <id> --notes" (notes only) or "tamsel-meetings show <id>" (notes and transcript).',
  ].join("\n");
}

function show(query: Query, { words, options }: Arguments): string {
  const meeting = resolve(query, words);
  const { id } = meeting;
  const notesOnly = options.has("notes") || options.has("notes-only");
  const [notes] = query<NotesColumns>(`${NOTES} WHERE meeting_id = ?`, id);
  const transcript = notesOnly
    ? null
    : {
        lines: query<LineColumns>(
          `${LINE} WHERE meeting_id = ? AND is_final = 1 ORDER BY t_start_ms, id`,
          id,
        ),
        speakers: speakersOf(query, id),
      };
  return meetingText(meeting, notes ?? null, transcript, { full: options.has("full") });
}

function resolve(query: Query, words: string[]): MeetingFacts {
  if (words.length > 1) throw new Refusal('show takes one meeting: an id or "latest".');
  const [typed = ""] = words;
  const wanted = typed.trim().toLowerCase();
  if (!wanted) throw new Refusal('Say which meeting: an id from "tamsel-meetings list", or "latest".');
  if (wanted === "latest") {
    const [newest] = query<MeetingFacts>(`${MEETING} ${NEWEST} LIMIT 1`);
    if (!newest) throw new Refusal("No meetings have been recorded yet.");
    return newest;
  }
  if (!ID_PATTERN.test(wanted))
    throw new Refusal(
      `"${typed}" is not a meeting id. Use the id shown by "tamsel-meetings list", or "latest".`,
    );
  const found = query<MeetingFacts>(
    `${MEETING} WHERE m.id LIKE ? ESCAPE '\\' ${NEWEST} LIMIT ?`,
    beginningWith(wanted),
    MOST_CANDIDATES,
  );
  if (found.length === 0)
    throw new Refusal(`No meeting has an id starting "${typed}". Run "tamsel-meetings list".`);
  if (found.length > 1) {
    const candidates = found.map((meeting) => `\n  ${meeting.id}  ${titleOf(meeting)}`).join("");
    throw new Refusal(`"${typed}" matches ${found.length} meetings. Use more of the id:${candidates}`);
  }
  return found[0]!;
}

function search(query: Query, args: Arguments): string {
  const words = lineOf(args.words.join(" "));
  if (!words)
    throw new Refusal(
      'search needs the words to look for, for example: tamsel-meetings search "error codes".',
    );
  const pattern = anywhere(words);
  const noted = new Set(
    query<{ id: string }>(
      `SELECT m.id FROM meetings m LEFT JOIN notes n ON n.meeting_id = m.id WHERE ${NOTES_HIT}`,
      pattern,
    ).map(({ id }) => id),
  );
  const said = new Map(
    query<{ id: string; hits: number }>(
      `SELECT meeting_id AS id, count(*) AS hits FROM transcript_lines WHERE ${LINE_HIT} GROUP BY meeting_id`,
      pattern,
    ).map(({ id, hits }) => [id, hits]),
  );
  const found = query<MeetingFacts>(`${MEETING} ${NEWEST}`).filter(({ id }) => noted.has(id) || said.has(id));
  if (found.length === 0) return `Nothing in any meeting mentions "${words}".`;

  const count = `${found.length} ${found.length === 1 ? "meeting" : "meetings"}`;
  const cut = found.length > SEARCH_MEETINGS ? `, newest ${SEARCH_MEETINGS} shown` : "";
  return [
    `"${words}" appears in ${count}${cut}.`,
    "",
    ...found.slice(0, SEARCH_MEETINGS).flatMap((meeting) => {
      const speakers = speakersOf(query, meeting.id);
      const lines = query<LineColumns>(
        `${LINE} WHERE ${LINE_HIT} AND meeting_id = ? ORDER BY t_start_ms, id LIMIT ?`,
        pattern,
        meeting.id,
        SEARCH_LINES_PER_MEETING,
      );
      const rest = (said.get(meeting.id) ?? 0) - lines.length;
      return [
        `## ${titleOf(meeting)} · ${dateOf(meeting)} · id ${shortId(meeting)}`,
        ...(noted.has(meeting.id) ? ["Mentioned in the notes."] : []),
        ...lines.map((line) => transcriptLine(line, speakers)),
        ...(rest > 0 ? [`[${rest} more matching lines in this meeting]`] : []),
        "",
      ];
    }),
  ]
    .join("\n")
    .trimEnd();
}

function speakersOf(query: Query, meetingId: string): Map<string, string> {
  const rows = query<{ label: string | null; display_name: string | null }>(
    "SELECT label, display_name FROM speakers WHERE meeting_id = ?",
    meetingId,
  );
  return new Map(
    rows
      .map(({ label, display_name }) => [(label ?? "").trim(), lineOf(display_name)] as const)
      .filter(([label, name]) => label && name),
  );
}
