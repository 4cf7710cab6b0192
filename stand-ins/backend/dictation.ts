/**
 * The dictation half of the backend's stand-in: History, the user's words and transcriptions, and played dictations.
 */

import { execFile } from "node:child_process";
import { randomUUID } from "node:crypto";
import { rmSync } from "node:fs";
import { dirname } from "node:path";
import type { DictationRow } from "../../src/common/contract/records/backend.ts";
import { textOf } from "../../src/common/rules/loose-json.ts";
import { type Half, keptSwitch, type Program, Refusal, type Route } from "./half.ts";
import type { KeptList } from "./lists.ts";
import { countWords, createDictationPlayer, type PlayedDictation } from "./played-dictation.ts";
import type { BackendScenario } from "./scenario.ts";
import { openTranscriptions, type Transcription, transcriptionsFile } from "./transcriptions.ts";

interface Word {
  id: number;
  phrase: string;
  replacement: string;
  enabled: 0 | 1;
  created_at: string;
  pronunciation_aliases: string[];
}

interface Expansion {
  id: number;
  trigger: string;
  expanded_text: string;
  enabled: 0 | 1;
  created_at: string;
  source: string;
}

/** How fast every user is taken to type. */
const TYPING_WORDS_A_MINUTE = 40;

const DEVELOPER_PACK = {
  "git status please": "git status --short --branch",
  "new branch command": "git switch --create ",
  "arrow function snippet": "const name = () => {\n  \n};",
  "to do comment": "// TODO: ",
};
const PACK_SOURCE = "devpack:v1";

const ACKNOWLEDGED = [
  "dictionary/global",
  "hotkey/capture",
  "hotkey/start",
  "hotkey/trigger",
  "model/download",
];

export function createDictationHalf({ emit, scenario, lists }: Program): Half {
  const history = lists.list<DictationRow>("history");
  const words = lists.list<Word>("dictionary");
  const expansions = lists.list<Expansion>("expansions");
  const transcriptions = openTranscriptions(transcriptionsFile(dirname(process.env.ZP_DB_PATH ?? ".")));
  const key = { active: false };
  const ownField = { focused: false };
  const engine = { selected: "apple", preferred: "apple", checking: false, agyAvailable: false };
  let waiting: PlayedDictation[] = [];

  const player = createDictationPlayer({ emit, pasted, ended: () => void setTimeout(pressNext, 1000) });

  /** Plays the user's next press of the dictation key. A key that is switched off hears none. */
  function pressNext(): void {
    const [next, ...later] = waiting;
    if (next && key.active && player.start(next)) waiting = later;
  }

  function pasted({ text, heard = text, learned = [] }: PlayedDictation, seconds: number): void {
    // The words are typed only into a field of the app itself. In another program that would be an accident:
    // the user who plays a scene is in a terminal.
    if (ownField.focused) typeIntoApp(text);
    const row = history.add({
      id: lists.nextId(),
      created_at: now(),
      raw: heard,
      formatted: text,
      duration_sec: seconds,
      words: countWords(text),
      used_llm: false,
      formatter_route: heard === text ? "none" : "fast",
      route_reason: "scenario",
      format_ms: heard === text ? 0 : 12,
      fast_candidate: "",
      llm_output: "",
      total_ms: null,
      release_to_paste_ms: 700,
      screen_context_status: "",
      screen_context_candidates: 0,
    });
    emit({ type: "dictation", ...row });
    const { words } = row;
    count("dictation_paste_completed", { words, release_to_paste_ms: row.release_to_paste_ms });
    count("dictation_completed", { words, durationSec: seconds });
    if (learned.length === 0) return;
    const ids = learned.map((phrase) => addWord(phrase, "").id);
    emit({ type: "dictionary_learned", terms: learned, ids });
  }

  function count(name: string, props: Record<string, unknown>): void {
    emit({ type: "product_analytics", name, props, insert_id: randomUUID(), occurred_at: Date.now() });
  }

  function addWord(phrase: string, replacement: string): Word {
    const id = lists.nextId();
    return words.add({ id, phrase, replacement, enabled: 1, created_at: now(), pronunciation_aliases: [] });
  }

  function addExpansion(trigger: string, expanded_text: string, source = "manual"): Expansion {
    return expansions.add({
      id: lists.nextId(),
      trigger,
      expanded_text,
      enabled: 1,
      created_at: now(),
      source,
    });
  }

  function summary() {
    const total = history.all().reduce((sum, row) => sum + row.words, 0);
    const spoken = history.all().reduce((sum, row) => sum + row.duration_sec, 0) / 60;
    return {
      total_words: total,
      total_dictations: history.all().length,
      est_minutes_saved: Math.max(0, total / TYPING_WORDS_A_MINUTE - spoken),
    };
  }

  /** The last days, also those on which nobody spoke. */
  function days(count: number) {
    const rows = Map.groupBy(history.all(), ({ created_at }) => dateOf(new Date(created_at)));
    const sum = (values: number[]) => values.reduce((total, value) => total + value, 0);
    return Array.from({ length: count }, (_, index) => {
      const day = new Date();
      day.setDate(day.getDate() - (count - 1 - index));
      const spoken = rows.get(dateOf(day)) ?? [];
      return {
        date: dateOf(day),
        words: sum(spoken.map(({ words }) => words)),
        dictations: spoken.length,
        durationSec: sum(spoken.map(({ duration_sec }) => duration_sec)),
      };
    });
  }

  function transcribe(path: string): Transcription {
    const row = transcriptions.transcribe(path, scenario());
    setTimeout(emit, 0, { type: "transcription_complete" });
    return row;
  }

  const routes: Record<string, Route> = {
    ...Object.fromEntries(ACKNOWLEDGED.map((name) => [`POST /api/${name}`, () => ({ ok: true })])),
    ...keptSwitch("/api/active", key, { changed: pressNext }),
    ...keptSwitch("/api/own-text-field", ownField),
    ...keptSwitch("/api/focus-follow", { enabled: false }),
    ...keptSwitch("/api/continuous", { enabled: false }),
    ...keptSwitch("/api/auto-enter", { enabled: false }),
    ...keptSwitch("/api/mic-auto-level", { enabled: true }, { also: { volume: 75 } }),
    ...keptSwitch("/api/noise-reduction", { enabled: false }),

    "GET /api/model/status": () => ({
      ready: true,
      present: true,
      onboardingPresent: true,
      gpu: true,
      progress: { active: false },
      speechEngine: { fallback: false },
      appleSpeech: { macos_ok: true, available: true, locale: "en-US" },
    }),
    "GET /api/speech-engine/options": () => ({ ...engine, busy: !player.isIdle() }),
    "POST /api/speech-engine"(_query, body) {
      if (body.engine !== "apple") throw new Refusal(400, "agy can't be used on this computer.");
      return { ...engine, busy: !player.isIdle() };
    },

    "POST /api/dictation/start"() {
      const { spoken } = scenario();
      return { started: spoken !== undefined && player.start(spoken) };
    },
    "POST /api/dictation/stop"(query) {
      player.stop(query.get("cancel") === "true");
      return { ok: true };
    },
    "GET /api/context/selection": () => ({ text: "", truncated: false, ...scenario().selection }),

    "GET /api/history": (query) => history.all().slice(0, Number(query.get("limit")) || undefined),
    "GET /api/stats/summary": summary,
    "GET /api/stats/daily": (query) => days(Number(query.get("days")) || 30),

    "GET /api/dictionary": words.all,
    "POST /api/dictionary"(_query, body) {
      const { phrase, replacement } = wordFrom(body);
      refuseSecond(
        words,
        (word) => sameWords(word.phrase, phrase),
        `'${phrase}' is already in your dictionary`,
      );
      return addWord(phrase, replacement);
    },
    "PUT /api/dictionary/:id"(_query, body, id) {
      const changes = wordFrom(body);
      const isClash = (word: Word) => String(word.id) !== id && sameWords(word.phrase, changes.phrase);
      refuseSecond(words, isClash, `'${changes.phrase}' is already in your dictionary`);
      return found(words.change(id, changes));
    },
    "DELETE /api/dictionary/:id": (_query, _body, id) => found(words.remove(id)),

    "GET /api/expansions": expansions.all,
    "POST /api/expansions"(_query, body) {
      const { trigger, expanded_text } = expansionFrom(body);
      refuseSecond(
        expansions,
        (row) => sameWords(row.trigger, trigger),
        `'${trigger}' is already an expansion`,
      );
      return addExpansion(trigger, expanded_text);
    },
    "PUT /api/expansions/:id"(_query, body, id) {
      if (typeof body.enabled === "boolean")
        return found(expansions.change(id, { enabled: body.enabled ? 1 : 0 }));
      const changes = expansionFrom(body);
      const isClash = (row: Expansion) => String(row.id) !== id && sameWords(row.trigger, changes.trigger);
      refuseSecond(expansions, isClash, `'${changes.trigger}' is already an expansion`);
      return found(expansions.change(id, { ...changes, source: "manual" }));
    },
    "DELETE /api/expansions/:id": (_query, _body, id) => found(expansions.remove(id)),
    "GET /api/expansions/developer-pack": () => ({
      version: "v1",
      total: Object.keys(DEVELOPER_PACK).length,
      installed: packRows().length,
      entries: Object.entries(DEVELOPER_PACK).map(([trigger, text]) => ({ trigger, expanded_text: text })),
    }),
    "POST /api/expansions/developer-pack"() {
      const isNew = ([trigger]: [string, string]) =>
        !expansions.all().some((row) => sameWords(row.trigger, trigger));
      const pack = Object.entries(DEVELOPER_PACK);
      const added = pack.filter(isNew).map(([trigger, text]) => addExpansion(trigger, text, PACK_SOURCE));
      return { added, skipped: pack.length - added.length };
    },
    "DELETE /api/expansions/developer-pack"() {
      const rows = packRows();
      for (const { id } of rows) expansions.remove(String(id));
      return { deleted: rows.length };
    },

    "GET /api/transcriptions": transcriptions.all,
    "POST /api/transcribe": (_query, { path }) => transcribe(textOf(path)),
    "DELETE /api/transcriptions/:id"(_query, _body, id) {
      const row = found(transcriptions.remove(id));
      rmSync(row.audio_path, { force: true });
      return row;
    },
  };

  function packRows(): Expansion[] {
    return expansions.all().filter((row) => row.source === PACK_SOURCE);
  }

  return {
    routes,
    play({ dictations = [] }: BackendScenario) {
      waiting = [...dictations];
      pressNext();
    },
  };
}

/**
 * The real backend types on every desktop by itself. This one needs `xdotool`. Without it the words are only
 * listed in History.
 */
function typeIntoApp(text: string): void {
  if (process.env.DISPLAY) execFile("xdotool", ["type", "--delay", "1", text], () => {});
}

function wordFrom(body: Record<string, unknown>) {
  const phrase = textOf(body.phrase).trim();
  if (!phrase) throw new Refusal(400, "Enter a word or phrase.");
  return { phrase, replacement: textOf(body.replacement).trim() };
}

function expansionFrom(body: Record<string, unknown>) {
  const [trigger, expanded_text] = [textOf(body.trigger).trim(), textOf(body.expanded_text).trim()];
  if (!trigger || !expanded_text) throw new Refusal(400, "An expansion needs a phrase and a text.");
  return { trigger, expanded_text };
}

function refuseSecond<Row extends { id: number }>(
  list: KeptList<Row>,
  isClash: (row: Row) => boolean,
  detail: string,
): void {
  if (list.all().some(isClash)) throw new Refusal(400, detail);
}

function found<Row>(row: Row | null): Row {
  if (!row) throw new Refusal(404, "That entry is not there any more.");
  return row;
}

function sameWords(one: string, other: string): boolean {
  return one.toLowerCase() === other.toLowerCase();
}

/** The Swedish way of writing a date is the international one. */
function dateOf(time: Date): string {
  return time.toLocaleDateString("sv-SE");
}

function now(): string {
  return new Date().toISOString();
}
