/**
 * What this computer did in each UTC hour, for each account: counts only. An hour that changes after it was sent goes
 * again whole, and the cloud replaces the one it has.
 */

import { type Fields, fieldsOf, isFields, numberOf, textOf } from "../../common/rules/loose-json.ts";
import type { CancelTimer, Clock } from "../base/clock.ts";
import { readJsonFile, writeWhole } from "../base/files/whole-file.ts";

const HOUR_MS = 3_600_000;
const KEPT_MS = 48 * HOUR_MS;
const SAVE_MS = 1000;
const MOST_KEYS = 40;
const KEY = /^[a-z\d][a-z\d_-]{0,39}$/;

/** For each event its group, and for each field 1 or the property that holds the amount. */
const EVENT_COUNTS: Record<string, [group: string, fields: Record<string, 1 | string>]> = {
  app_session_started: ["app", { sessions: 1 }],
  app_session_summary: ["app", { activeMs: "active_ms" }],
  app_error: ["app", { errors: 1 }],
  dictation_completed: ["dictation", { dictations: 1, words: "words", durationSec: "durationSec" }],
  dictation_correction_detected: ["dictation", { edits: 1, editedWords: "edited_word_count" }],
  dictation_empty_or_failed: ["dictation", { failed: 1 }],
  dictation_cancelled: ["dictation", { cancelled: 1 }],
  file_transcription_completed: ["dictation", { fileTranscriptions: 1 }],
  agent_turn_completed: [
    "agents",
    { turns: 1, inputTokens: "input_tokens", outputTokens: "output_tokens", turnSec: "duration_ms" },
  ],
  agent_turn_failed: ["agents", { failedTurns: 1 }],
  agent_turn_cancelled: ["agents", { cancelledTurns: 1 }],
  chat_created: ["agents", { chatsCreated: 1 }],
  agent_review_completed: ["agents", { reviews: 1 }],
  job_completed: ["agents", { jobs: 1 }],
  agent_skill_used: ["agents", { skillsUsed: 1 }],
  preview_opened: ["agents", { previewsOpened: 1 }],
  meeting_recording_completed: ["meetings", { recorded: 1, recordedSec: "durationSec" }],
  meeting_recording_failed: ["meetings", { failed: 1 }],
  meeting_insights_completed: ["meetings", { insights: 1 }],
  remote_session_connected: ["remote", { sessions: 1 }],
  remote_action_completed: ["remote", { actions: 1 }],
  local_memory_searched: ["memory", { searches: 1 }],
  local_memory_question_completed: ["memory", { questions: 1 }],
};

/** For each event, the property whose value names the count that gains one. */
const EVENT_MAPS: Record<string, [group: string, field: string, property: string]> = {
  screen_viewed: ["app", "screensViewed", "screen"],
  agent_turn_completed: ["agents", "turnsByCli", "cli"],
};

type Group = Record<string, unknown>;

interface Hour {
  data: Record<string, Group>;
  /** Rises with every change. */
  rev: number;
  /** The highest revision that the cloud has taken. */
  sent: number;
}

interface Owner {
  hours: Record<string, Hour>;
  snapshots: Group;
}

export interface PendingHour {
  hour: string;
  rev: number;
  record: Fields;
}

/** Asking who is signed in may open the secret store, which an event that counts nothing should not cause. */
export function isCounted(event: string): boolean {
  return Object.hasOwn(EVENT_COUNTS, event) || Object.hasOwn(EVENT_MAPS, event);
}

/** An empty owner is nobody, and counts nothing. The file is read on first use. */
export class HourlyUsage {
  readonly #file: string;
  readonly #clock: Clock;
  #loaded: Map<string, Owner> | undefined;
  #cancelSave: CancelTimer | undefined;
  #isUnsaved = false;

  constructor(file: string, clock: Clock) {
    this.#file = file;
    this.#clock = clock;
  }

  record(owner: string, event: string, props: Fields): void {
    const [group = "", fields = {}] = Object.hasOwn(EVENT_COUNTS, event) ? EVENT_COUNTS[event]! : [];
    for (const [field, from] of Object.entries(fields)) {
      const amount = from === 1 ? 1 : numberOf(props[from]);
      this.add(owner, group, field, from === "duration_ms" ? amount / 1000 : amount);
    }
    const map = Object.hasOwn(EVENT_MAPS, event) && EVENT_MAPS[event]!;
    if (map) this.#addToMap(owner, map[0], map[1], textOf(props[map[2]]).toLowerCase());
  }

  add(owner: string, group: string, field: string, amount = 1): void {
    if (!owner || !Number.isFinite(amount) || amount <= 0) return;
    const counts = this.#change(owner, group);
    counts[field] = numberOf(counts[field]) + amount;
  }

  /** How many of something exist. Only a new number is written, so no hour is sent just to repeat it. */
  setSnapshot(owner: string, group: string, values: Record<string, number>): void {
    if (!owner) return;
    const whole = mapValues(values, (value) => Math.max(0, Math.trunc(numberOf(value))));
    const { snapshots } = this.#owner(owner);
    if (JSON.stringify(snapshots[group]) === JSON.stringify(whole)) return;
    snapshots[group] = whole;
    Object.assign(this.#change(owner, group), whole);
  }

  /** Oldest first. */
  pending(owner: string): PendingHour[] {
    this.#prune();
    return Object.entries(this.#owners().get(owner)?.hours ?? {})
      .filter(([, { rev, sent }]) => rev > sent)
      .sort(([one], [other]) => (one < other ? -1 : 1))
      .map(([hour, { rev, data }]) => ({ hour, rev, record: { hour, ...mapValues(data, publicGroup) } }));
  }

  /** Marks the revisions that were sent as taken. What was counted in the meantime goes next time. */
  accepted(owner: string, sent: PendingHour[], acceptedHours: unknown): void {
    if (!Array.isArray(acceptedHours)) return;
    for (const { hour, rev } of sent) {
      const entry = this.#owners().get(owner)?.hours[hour];
      if (!entry || !acceptedHours.includes(hour)) continue;
      entry.sent = Math.max(entry.sent, rev);
      this.#persistSoon();
    }
  }

  clearOwner(owner: string): void {
    if (this.#owners().delete(owner)) this.#isUnsaved = true;
    this.persist();
  }

  /** Counts that the disk refuses stay in memory for the next save. */
  persist(): void {
    this.#cancelSave?.();
    this.#cancelSave = undefined;
    if (!this.#isUnsaved) return;
    this.#prune();
    try {
      writeWhole(this.#file, JSON.stringify({ version: 1, owners: Object.fromEntries(this.#owners()) }), {
        ownerOnly: true,
      });
      this.#isUnsaved = false;
    } catch {
      // Counting must never get in the way of what is counted.
    }
  }

  #addToMap(owner: string, group: string, field: string, key: string): void {
    if (!owner || !KEY.test(key)) return;
    const held = fieldsOf(this.#owner(owner).hours[hourOf(this.#clock.now())]?.data[group]?.[field]);
    if (!Object.hasOwn(held, key) && Object.keys(held).length >= MOST_KEYS) return;
    this.#change(owner, group)[field] = { ...held, [key]: numberOf(held[key]) + 1 };
  }

  /** The group of the present hour, which counts as changed from now on. */
  #change(owner: string, group: string): Group {
    const { hours } = this.#owner(owner);
    const key = hourOf(this.#clock.now());
    const hour = hours[key] ?? { data: {}, rev: 0, sent: 0 };
    hours[key] = hour;
    hour.rev += 1;
    hour.data[group] ??= {};
    this.#persistSoon();
    return hour.data[group];
  }

  #persistSoon(): void {
    this.#isUnsaved = true;
    this.#cancelSave ??= this.#clock.after(SAVE_MS, () => this.persist());
  }

  #owner(owner: string): Owner {
    const record = this.#owners().get(owner) ?? { hours: {}, snapshots: {} };
    this.#owners().set(owner, record);
    return record;
  }

  #owners(): Map<string, Owner> {
    this.#loaded ??= readOwners(this.#file);
    return this.#loaded;
  }

  #prune(): void {
    const oldest = hourOf(this.#clock.now() - KEPT_MS);
    for (const { hours } of this.#owners().values())
      for (const key of Object.keys(hours)) if (key < oldest) delete hours[key];
  }
}

function hourOf(time: number): string {
  return `${new Date(time).toISOString().slice(0, 13)}:00:00Z`;
}

function publicGroup(group: Group): Group {
  const fields = Object.entries(group).flatMap(([field, value]): [string, unknown][] => {
    if (field === "activeMs") return [["activeMinutes", Math.round(numberOf(value) / 60_000)]];
    if (!isFields(value)) return [[field, Math.round(numberOf(value))]];
    const keys = Object.entries(mapValues(value, (count) => Math.round(numberOf(count)))).filter(
      ([, count]) => count > 0,
    );
    return keys.length > 0 ? [[field, Object.fromEntries(keys)]] : [];
  });
  return Object.fromEntries(fields);
}

/** Two days of counts are not worth keeping a damaged file for. */
function readOwners(file: string): Map<string, Owner> {
  const found = readJsonFile(file);
  const { version, owners } = fieldsOf(found.state === "read" && found.value);
  const readHour = (stored: unknown): Hour => {
    const { data, rev, sent } = fieldsOf(stored);
    return {
      data: mapValues(fieldsOf(data), (group) => ({ ...fieldsOf(group) })),
      rev: numberOf(rev),
      sent: numberOf(sent),
    };
  };
  const readOwner = (stored: unknown): Owner => {
    const { hours, snapshots } = fieldsOf(stored);
    return { hours: mapValues(fieldsOf(hours), readHour), snapshots: { ...fieldsOf(snapshots) } };
  };
  return new Map(Object.entries(mapValues(fieldsOf(version === 1 && owners), readOwner)));
}

function mapValues<From, To>(
  record: Readonly<Record<string, From>>,
  change: (value: From) => To,
): Record<string, To> {
  return Object.fromEntries(Object.entries(record).map(([key, value]) => [key, change(value)]));
}
