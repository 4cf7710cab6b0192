/** What `tamsel-transcribe` does: it runs the backend program on one sound file, and reads the texts made before. */
import { spawnSync } from "node:child_process";
import { randomUUID } from "node:crypto";
import { existsSync, statSync } from "node:fs";
import { dirname, isAbsolute, join, resolve } from "node:path";
import { errorCode, fileType, sizeBucket } from "../../../common/rules/analytics/values.ts";
import { numberOf } from "../../../common/rules/loose-json.ts";
import { oneLine } from "../../../common/rules/one-line.ts";
import type { Environment } from "../../base/system.ts";
import { countFromTool } from "../../base/tool-analytics.ts";
import { userHome } from "../../base/tool-scripts.ts";
import { type Arguments, limitOf, type Printed, printed, Refusal, readArguments } from "./arguments.ts";
import { beginningWith, readDatabase } from "./read-database.ts";

const LIST_LIMIT = 20;
const LONGEST_PREVIEW = 60;
const MOST_OUTPUT = 64 * 1024 * 1024;
const FROZEN_BACKEND = "zenpod-backend";
/** The app's data folder under its present name and two earlier ones. */
const DATA_FOLDERS = ["Tamsel", "ZenPod", "Quenbar"];

const USAGE = `tamsel-transcribe: transcribe audio files into raw text

  tamsel-transcribe <file-path>       transcribe an audio file to text
  tamsel-transcribe list [--limit N]  list past transcriptions
  tamsel-transcribe show <id|latest>  show full text of a past transcription

Audio files are streamed in chunks to prevent RAM spikes, using pure STT.`;

const HELP = `${USAGE}

How to transcribe well:
  Pass the file path as one quoted shell argument: tamsel-transcribe "<file-path>".
  Run short audio files and voice notes directly; it returns raw text in seconds.
  Do not inspect application source, search model caches or install packages before running it.
  For long recordings (>5 mins) that may exceed a tool timeout, run through the Tamsel job runner
  with a stable key and a check that the output holds transcript text:
    tamsel-job start --key transcribe-<name> --label 'Transcribe <file>' --command 'tamsel-transcribe "<path>" > <proof-file>' --verify 'test -s <proof-file>'
  After starting a job, return a short progress message. When it settles, read the output and return the transcript.
  Reuse a finished result for the same request.
  If the command is unavailable or fails, read that error and ask the user before retrying or
  choosing another engine.
  Do not transcribe a file only because its path appears in unrelated work.
  A nonempty transcript does not prove every word is correct.`;

const TRY_ONE = 'Run "tamsel-transcribe <file-path>" to transcribe an audio file.';

interface Transcription {
  id: string | number;
  filename: string | null;
  audio_path: string | null;
  text: string | null;
  duration_sec: number | null;
  created_at: number | null;
}

const NEWEST = "ORDER BY created_at DESC LIMIT ?";
const TRANSCRIPTION = "SELECT id, filename, audio_path, text, duration_sec, created_at FROM transcriptions";

export interface TranscribePlace {
  env: Environment;
  cwd: string;
  /** The folder that holds the command's own script. */
  toolsDir: string;
}

export function runTranscribeCommand(args: readonly string[], place: TranscribePlace): Promise<Printed> {
  return printed("tamsel-transcribe", () => {
    const [only = "help"] = args;
    if (args.length <= 1 && ["help", "--help", "-h"].includes(only.trim())) return HELP;
    const read = readArguments(args, [], USAGE);
    const file = databaseFile(place.env);
    const [first = "", second = ""] = read.words.map((word) => word.trim());
    if (first === "list") return list(file, read);
    if (first === "show") return show(file, second);
    return transcribe(first === "transcribe" ? (read.words[1] ?? "") : (read.words[0] ?? ""), file, place);
  });
}

function list(file: string, args: Arguments): string {
  const limit = limitOf(args, LIST_LIMIT, "--limit needs a positive whole number.");
  if (!existsSync(file)) return `No transcriptions database yet. ${TRY_ONE}`;
  const rows = readDatabase(file, "transcriptions", (query) =>
    query<Transcription>(`${TRANSCRIPTION} ${NEWEST}`, limit),
  );
  if (rows.length === 0) return `No transcriptions found. ${TRY_ONE}`;
  return [
    "Past audio transcriptions (newest first):",
    "",
    ...rows.flatMap((row) => [
      `• [${row.id}] ${dateOf(row)} (${lengthOf(row)}) ${row.filename || "audio"}`,
      `  "${previewOf(row)}"`,
      "",
    ]),
    'Read a full transcript with "tamsel-transcribe show <id>".',
  ].join("\n");
}

function show(file: string, wanted: string): string {
  if (!existsSync(file)) throw new Refusal("No transcriptions recorded yet.");
  if (!wanted)
    throw new Refusal('Say which transcription: an id from "tamsel-transcribe list", or "latest".');
  const [row, other] = readDatabase(file, "transcriptions", (query) =>
    wanted === "latest"
      ? query<Transcription>(`${TRANSCRIPTION} ${NEWEST}`, 1)
      : query<Transcription>(
          `${TRANSCRIPTION} WHERE id LIKE ? ESCAPE '\\' ORDER BY id = ? DESC, created_at DESC LIMIT ?`,
          beginningWith(wanted),
          wanted,
          2,
        ),
  );
  if (!row)
    throw new Refusal(
      wanted === "latest"
        ? "No transcriptions recorded yet."
        : `No transcription found matching "${wanted}". Run "tamsel-transcribe list".`,
    );
  if (other && String(row.id) !== wanted)
    throw new Refusal(`"${wanted}" matches multiple transcriptions. Specify more characters of the id.`);
  return [
    `File: ${row.filename ?? ""}`,
    `ID: ${row.id}`,
    `Duration: ${lengthOf(row)} (${(Math.round((row.duration_sec ?? 0) * 10) / 10).toFixed(1)}s)`,
    `Recorded: ${dateOf(row)}`,
    `Audio path: ${row.audio_path ?? ""}`,
    "",
    "--- Raw Transcript ---",
    row.text?.trim() || "(empty)",
  ].join("\n");
}

/**
 * Runs without a time limit: a long recording runs as a job, which has its own. The engine's progress goes
 * straight to the command's error output.
 */
function transcribe(typed: string, database: string, place: TranscribePlace): string {
  if (!typed.trim()) throw new Refusal("Specify an audio file path to transcribe.");
  const file = resolve(place.cwd, typed);
  if (!existsSync(file)) throw new Refusal(`Audio file not found: ${typed}`);
  const engine = findEngine(place);
  if (!engine)
    throw new Refusal(
      "Tamsel could not find its transcription engine. Reinstall Tamsel, or run this from a source checkout that has backend/venv.",
    );
  const counted = { operation_id: randomUUID(), file_type: fileType(file) };
  const size_bucket = sizeBucket(statSync(file, { throwIfNoEntry: false })?.size ?? 0);
  countFromTool(place.env, "file_transcription_started", { ...counted, size_bucket, entry_point: "cli" });
  const startedAt = Date.now();
  const { status, signal, stdout, error } = spawnSync(
    engine.command,
    [...engine.args, file, "--db", database],
    {
      env: place.env,
      stdio: ["ignore", "pipe", "inherit"],
      maxBuffer: MOST_OUTPUT,
      encoding: "utf8",
    },
  );
  const duration_ms = Date.now() - startedAt;
  if (status === 0 && !error) {
    const words = stdout.match(/\S+/g)?.length ?? 0;
    // Silence, or a file that the engine can make nothing of.
    const event = words > 0 ? "file_transcription_completed" : "file_transcription_failed";
    countFromTool(place.env, event, { ...counted, duration_ms, words });
    return stdout.trim();
  }
  countFromTool(
    place.env,
    signal === "SIGINT" ? "file_transcription_cancelled" : "file_transcription_failed",
    { ...counted, duration_ms, stage: "transcription", error_code: error ? errorCode(error) : "provider" },
  );
  const end = signal ? `was ended by ${signal}` : `ended with code ${status}`;
  throw new Refusal(`Transcription failed: ${error?.message ?? `the engine ${end}`}`);
}

/** A working copy that has the backend's source runs that. Without its flag the built program would start as a second backend. */
function findEngine({ env, toolsDir }: TranscribePlace): { command: string; args: string[] } | undefined {
  const resources = dirname(toolsDir);
  const fromSource = [resources, dirname(resources)].map((folder) => {
    const backend = join(folder, "backend");
    const interpreter = env.TAMSEL_PYTHON_BIN?.trim() || join(backend, "venv", "bin", "python");
    return { command: interpreter, args: ["-u", join(backend, "transcribe_cli.py")] };
  });
  const built = { command: join(resources, "backend", FROZEN_BACKEND), args: ["--transcribe"] };
  return [...fromSource, built].find(({ command, args }) =>
    [command, ...args.filter(isAbsolute)].every((file) => existsSync(file)),
  );
}

function databaseFile(env: Environment): string {
  const inFolder = (folder: string) => join(folder, "transcriptions-data", "transcriptions.db");
  const named = env.TAMSEL_TRANSCRIBE_DB?.trim();
  if (named) return named;
  if (env.ZP_DB_PATH) return inFolder(dirname(env.ZP_DB_PATH));
  const candidates = DATA_FOLDERS.map((name) =>
    inFolder(join(userHome(env), "Library", "Application Support", name)),
  );
  return candidates.find((file) => existsSync(file)) ?? candidates[0]!;
}

/** In UTC: "2026-09-09 13:30:00" */
function dateOf({ created_at }: Transcription): string {
  return new Date(numberOf(created_at)).toISOString().slice(0, 19).replace("T", " ");
}

/** The minutes go on past 60: "75:03" */
function lengthOf({ duration_sec }: Transcription): string {
  const seconds = Math.round(numberOf(duration_sec));
  return [Math.floor(seconds / 60), seconds % 60].map((part) => String(part).padStart(2, "0")).join(":");
}

function previewOf({ text }: Transcription): string {
  const line = oneLine(text ?? "");
  return line.length > LONGEST_PREVIEW ? `${line.slice(0, LONGEST_PREVIEW - 3)}...` : line || "(empty)";
}
