/** The words that the user has looked up, by video, and the switch. Every change is written at once. */

import type {
  DictionarySense,
  EnglishSettings,
  WordEntry,
  WordGroup,
} from "../../common/contract/records/english.ts";
import { type Fields, fieldsOf, isFields, numberOf, textOf } from "../../common/rules/loose-json.ts";
import { oneLine } from "../../common/rules/one-line.ts";
import { wordKey } from "../../common/rules/videos/words.ts";
import type { Clock } from "../base/clock.ts";
import { codeOf, readJsonFile, setAside, writeWhole } from "../base/files/whole-file.ts";
import type { ReportError } from "../base/reporting.ts";

const VERSION = 2;
const MAX_WORDS = 3000;
const MAX_VIDEOS = 500;
const CHARS = { word: 80, type: 40, meaning: 220, example: 220, line: 300, title: 160 } as const;

interface Video {
  title: string;
  at: number;
}

export interface WordsStore {
  settings(): EnglishSettings;
  setEnabled(enabled: boolean | undefined): EnglishSettings;
  /** A word's meaning belongs to its line, so in another line it isn't known. */
  find(videoId: string, word: string, line: string): WordEntry | null;
  /** Null when it is no word, or when an AI has explained the word and this is only the dictionary's meaning. */
  save(entry: unknown, title: string): WordEntry | null;
  remove(videoId: string, word: string): boolean;
  history(): WordGroup[];
}

export interface WordsStoreParts {
  file: string;
  clock: Clock;
  report: ReportError;
}

export function openWordsStore({ file, clock, report }: WordsStoreParts): WordsStore {
  const videos = new Map<string, Video>();
  /** The saved words by `keyOf`, the latest last. */
  const words = new Map<string, WordEntry>();
  let enabled = false;
  /** The file holds what this version can't read, and moves aside before the first write. */
  let holdsUnread = false;
  /** A file that the disk refuses to show may be whole, so it is left alone. */
  let isRefused = false;

  read();

  function read(): void {
    const found = readJsonFile(file);
    if (found.state === "missing") return;
    const content = fieldsOf(found.state === "read" && found.value);
    enabled = content.enabled === true;
    if (content.version === 1) return;
    if (content.version !== VERSION) {
      isRefused = found.state === "damaged" && codeOf(found.error) !== "";
      holdsUnread = !isRefused;
      report("english-words", new Error("The saved English words could not be read."));
      return;
    }
    for (const [id, video] of Object.entries(fieldsOf(content.videos))) {
      const { title, at } = fieldsOf(video);
      if (videoKey(id)) videos.set(id, { title: clean(title, CHARS.title), at: numberOf(at) });
    }
    for (const stored of Object.values(fieldsOf(content.words))) {
      const entry = entryFrom(stored, numberOf(fieldsOf(stored).at));
      if (entry) words.set(keyOf(entry), entry);
    }
  }

  function write(): void {
    dropOldest();
    if (isRefused) return;
    const content = {
      version: VERSION,
      enabled,
      videos: Object.fromEntries(videos),
      words: Object.fromEntries(words),
    };
    try {
      if (holdsUnread) setAside(file, clock.now());
      holdsUnread = false;
      writeWhole(file, JSON.stringify(content), { ownerOnly: true });
    } catch (error) {
      report("english-words", error);
    }
  }

  function dropOldest(): void {
    for (const [key] of oldest(words, MAX_WORDS)) words.delete(key);
    const used = new Set([...words.values()].map(({ videoId }) => videoId));
    for (const id of videos.keys()) if (!used.has(id)) videos.delete(id);
    const gone = new Set(oldest(videos, MAX_VIDEOS).map(([id]) => id));
    for (const id of gone) videos.delete(id);
    for (const [key, { videoId }] of words) if (gone.has(videoId)) words.delete(key);
  }

  return {
    settings: () => ({ enabled }),
    setEnabled(next) {
      enabled = next ?? enabled;
      write();
      return { enabled };
    },
    find(videoId, word, line) {
      const entry = words.get(keyOf({ videoId, word }));
      return entry?.line === clean(line, CHARS.line) ? entry : null;
    },
    save(given, title) {
      const entry = entryFrom(given, clock.now());
      if (!entry) return null;
      const key = keyOf(entry);
      if (words.get(key)?.ai && !entry.ai) return null;
      words.delete(key);
      words.set(key, entry);
      const { videoId, at } = entry;
      videos.set(videoId, { title: clean(title, CHARS.title) || (videos.get(videoId)?.title ?? ""), at });
      write();
      return entry;
    },
    remove(videoId, word) {
      const isGone = words.delete(keyOf({ videoId, word }));
      if (isGone) write();
      return isGone;
    },
    history() {
      const groups = Map.groupBy(words.values(), ({ videoId }) => videoId);
      return [...groups]
        .map(([videoId, found]) => ({
          videoId,
          title: videos.get(videoId)?.title ?? "",
          at: Math.max(videos.get(videoId)?.at ?? 0, ...found.map(({ at }) => at)),
          words: found.sort((a, b) => a.start - b.start),
        }))
        .sort((a, b) => b.at - a.at);
    },
  };
}

/** One line without needless space. */
export function clean(value: unknown, maxChars: number): string {
  return oneLine(textOf(value)).slice(0, maxChars);
}

/** Empty for what names no video. */
export function videoKey(value: unknown): string {
  const id = textOf(value).trim();
  return /^[\w-]{1,40}$/.test(id) ? id : "";
}

export function senseFrom(value: unknown): DictionarySense | null {
  const sense = senseFields(fieldsOf(value));
  return sense.meaning && wordKey(sense.word) ? sense : null;
}

function senseFields({ word, type, meaning, example }: Fields): DictionarySense {
  return {
    word: clean(word, CHARS.word),
    type: clean(type, CHARS.type),
    meaning: clean(meaning, CHARS.meaning),
    example: clean(example, CHARS.example),
  };
}

function entryFrom(value: unknown, at: number): WordEntry | null {
  if (!isFields(value)) return null;
  const sense = senseFrom(value);
  const videoId = videoKey(value.videoId);
  if (!sense || !videoId) return null;
  return {
    ...sense,
    line: clean(value.line, CHARS.line),
    videoId,
    start: Math.max(0, numberOf(value.start)),
    at,
    ai: value.ai !== false,
    dict: senseFrom(value.dict),
  };
}

function keyOf({ videoId, word }: Pick<WordEntry, "videoId" | "word">): string {
  return `${videoId} ${wordKey(word)}`;
}

function oldest<Kept extends { at: number }>(kept: Map<string, Kept>, max: number): [string, Kept][] {
  if (kept.size <= max) return [];
  return [...kept].sort(([, a], [, b]) => a.at - b.at).slice(0, kept.size - max);
}
