/** Reminders that the user asked Wren for. Each shows a card when it is due, and is said aloud, then or at the next talk. */

import { randomUUID } from "node:crypto";
import { join } from "node:path";
import type { ReminderAnswers, ReminderCall } from "../../../common/contract/records/voice.ts";
import { numberOf, recordsOf, textOf } from "../../../common/rules/loose-json.ts";
import { oneLine } from "../../../common/rules/one-line.ts";
import { PlainError } from "../../../common/rules/plain-error.ts";
import { bestLinesAbout, topicWords } from "../../../common/rules/voice/topic.ts";
import type { CancelTimer, Clock } from "../../base/clock.ts";
import { regionTime } from "../../base/region-time.ts";
import type { ReportError } from "../../base/reporting.ts";
import type { Notifications } from "../../notifications/index.ts";
import { clockTime } from "../clock-time.ts";
import { openStateFile } from "../state-file.ts";
import { timeOf, whenText } from "./reminder-time.ts";

const TICK_MS = 30_000;
const LATE_MS = 2 * 60_000;
/** How long a reminder is kept after it was due, to be said at the next talk. */
const KEPT_MS = 12 * 60 * 60_000;
const TEXT_CHARS = 300;
const LISTED = 10;

type NoticeOptions = Parameters<Notifications["showCard"]>[0];

export interface Reminder {
  id: string;
  text: string;
  dueAt: number;
  /** When its card was shown, or 0 before that. */
  firedAt: number;
  /** Whether Wren has said it. */
  heard: boolean;
}

export interface WrenReminders {
  /** Throws a sentence for what can't be done. */
  call(asked: ReminderCall): ReminderAnswers[keyof ReminderAnswers];
  start(): void;
  stop(): void;
}

export interface RemindersParts {
  userDataDir: string;
  clock: Clock;
  report: ReportError;
  isAvailable(): boolean;
  showCard(options: NoticeOptions): unknown;
  /** False when no talk is on. */
  sayNow(reminder: { text: string; late: boolean }): boolean;
}

export function createWrenReminders(parts: RemindersParts): WrenReminders {
  const { clock, report, isAvailable, showCard, sayNow } = parts;
  const file = openStateFile(join(parts.userDataDir, "voice-agent-reminders.json"), report);
  let cancel: CancelTimer | undefined;
  let isRunning = false;
  /** The reminders whose card was shown, which a full disk may not know, and whether Wren has said them. */
  const shown = new Map<string, boolean>();
  /** The reminders that a talk was told last. */
  let told: string[] = [];

  function read(): Reminder[] {
    return recordsOf(file.read().reminders).map(({ id, text, dueAt, firedAt, heard }) => ({
      id: textOf(id),
      text: textOf(text),
      dueAt: numberOf(dueAt),
      firedAt: numberOf(firedAt),
      heard: heard === true,
    }));
  }

  const save = (reminders: Reminder[]) => file.write({ reminders });
  const coming = () =>
    read()
      .filter(({ firedAt }) => !firedAt)
      .sort((a, b) => a.dueAt - b.dueAt);

  function fireDue(): void {
    const now = clock.now();
    const kept = read().filter(({ firedAt }) => !firedAt || now - firedAt < KEPT_MS);
    const due = kept.filter(({ firedAt, dueAt }) => !firedAt && dueAt <= now);
    if (due.length === 0) return;
    // Saved as fired before the card is shown, so that a crash doesn't show it twice. If the disk is full,
    // the card is shown all the same.
    for (const reminder of due) reminder.firedAt = now;
    let refusal: unknown;
    try {
      save(kept);
    } catch (error) {
      refusal = error;
    }
    for (const reminder of due) {
      const { id, text, dueAt } = reminder;
      if (!shown.has(id)) {
        const late = now - dueAt > LATE_MS;
        showCard(cardOptions(reminder, { late }));
        shown.set(id, sayNow({ text, late }));
      }
      reminder.heard = shown.get(id)!;
    }
    if (refusal) throw refusal;
    if (due.some(({ heard }) => heard)) save(kept);
  }

  /** Without reminders no timer runs. */
  function tick(): void {
    cancel?.();
    let wait = TICK_MS;
    try {
      if (isAvailable()) {
        fireDue();
        const [next] = coming();
        if (!next) return;
        wait = Math.min(next.dueAt - clock.now(), TICK_MS);
      }
    } catch (error) {
      report("reminders", error);
    }
    cancel = clock.after(wait, tick);
  }

  const actions: { [Action in keyof ReminderAnswers]: (asked: ReminderCall) => ReminderAnswers[Action] } = {
    add(asked) {
      const text = oneLine(textOf(asked.text)).slice(0, TEXT_CHARS);
      if (!text) throw new PlainError("Ask the user what to remind them of.");
      const now = clock.now();
      const dueAt = timeOf(asked, now);
      save([...read(), { id: randomUUID(), text, dueAt, firedAt: 0, heard: false }]);
      if (isRunning) tick();
      const when = whenText(dueAt, now);
      return { ok: true, when, say: `I will remind you ${when}.` };
    },
    list() {
      const all = coming();
      const now = clock.now();
      const reminders = all.slice(0, LISTED).map(({ text, dueAt }) => ({ text, when: whenText(dueAt, now) }));
      return { ok: true, count: all.length, reminders };
    },
    cancel({ about }) {
      const all = coming();
      if (all.length === 0) throw new PlainError("There are no reminders.");
      if (topicWords(about).length === 0) throw new PlainError("Which one?");
      const texts = all.map(({ text }) => text);
      const [best, ...others] = bestLinesAbout(texts, about);
      if (!best) throw new PlainError("No reminder matches that.");
      if (others.length > 0) {
        const matches = [best, ...others].map(({ line }) => line);
        return { ok: false, error: "More than one reminder matches. Ask which one.", matches };
      }
      save(read().filter(({ id }) => id !== all[best.at]!.id));
      return { ok: true, cancelled: best.line };
    },
    unheard() {
      const all = read();
      const now = clock.now();
      const unheard = all
        .filter(({ firedAt, heard }) => firedAt && !heard && now - firedAt < KEPT_MS)
        .sort((a, b) => a.dueAt - b.dueAt);
      for (const reminder of unheard) reminder.heard = true;
      if (unheard.length > 0) {
        save(all);
        told = unheard.map(({ id }) => id);
      }
      return { ok: true, reminders: unheard.map(({ text, dueAt }) => ({ text, dueAt: clockTime(dueAt) })) };
    },
    unsaid() {
      save(read().map((each) => (told.includes(each.id) ? { ...each, heard: false } : each)));
      told = [];
      return { ok: true };
    },
  };

  return {
    call(asked) {
      if (!Object.hasOwn(actions, textOf(asked.action)))
        throw new PlainError(`Unknown reminders action ${textOf(asked.action)}.`);
      return actions[asked.action](asked);
    },
    start() {
      isRunning = true;
      tick();
    },
    stop() {
      isRunning = false;
      cancel?.();
    },
  };
}

function cardOptions(
  { text, dueAt }: Pick<Reminder, "text" | "dueAt">,
  { late }: { late: boolean },
): NoticeOptions {
  return {
    title: late ? `Reminder from ${regionTime(dueAt)}` : "Reminder",
    body: text,
    tone: "attention",
    action: "Done",
    lifeMs: 0,
  };
}
